// A value of a gradient lookup, its position, and the curve that leads from it to the next one.
#pragma once

#include "platform/common/Spline.h"
#include "platform/geometry/Point.h"

#include <memory>

namespace TovixGDI {

// Only value and position are saved, compared and copied: the curved kinds come back plain.
class CGradientColPos : public TCObject {
    TOVIX_CLASS(CGradientColPos)
public:
    CGradientColPos() = default;
    CGradientColPos(DWORD fourBytes, int position) : value(fourBytes), pos(position) {}

    DWORD GetDwordValue() const { return value; }
    void  SetDwordValue(DWORD fourBytes) { value = fourBytes; }
    BYTE  GetByteValue() const { return BYTE(value); }
    void  SetByteValue(BYTE lowest) { value = (value & ~0xFFu) | lowest; }

    int    GetPos() const { return pos; }           // 0 to 10000
    double GetdPos() const { return pos * 0.0001; } // 0 to 1
    void   SetdPos(double);

    // The share of the next value at t, which lies between this position and the next
    double GetRangePos(double t, int nextPos) const;

    bool operator==(const CGradientColPos& other) const { return value == other.value && pos == other.pos; }
    void swap(CGradientColPos&) noexcept;

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    virtual double _GetRangePos(double fraction) const { return fraction; }

    void SetPos(int position) { pos = position; }

private:
    DWORD value = 0xFF000000;
    int   pos   = 0;
};

// Along the cubic from (0, 0) by p1 and p2 to (1, 1)
class CGradientColPosBezier : public CGradientColPos {
public:
    CGradientColPosBezier(DWORD fourBytes, int position, T2DDblPoint first, T2DDblPoint second)
        : CGradientColPos(fourBytes, position), p1(first), p2(second) {}

    static bool   IsStraight(T2DDblPoint p1, T2DDblPoint p2) { return p1.x == p1.y && p2.x == p2.y; }
    static double Evaluate(T2DDblPoint p1, T2DDblPoint p2, double x);

protected:
    double _GetRangePos(double fraction) const override;

private:
    T2DDblPoint p1, p2;
};

class CGradientColPosSpline : public CGradientColPos {
public:
    CGradientColPosSpline(DWORD fourBytes, int position, Kernel::CSpline curve)
        : CGradientColPos(fourBytes, position), spline(std::move(curve)) {}

protected:
    double _GetRangePos(double fraction) const override;

private:
    Kernel::CSpline spline;
};

class CGradientColPosList : public CObject, public std::vector<std::unique_ptr<CGradientColPos>> {
public:
    void Serialize(CArchive&) override; // as gradients were stored before schema 11
};

} // namespace TovixGDI
