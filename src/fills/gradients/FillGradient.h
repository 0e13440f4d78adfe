// The base of the fills that have a list of colour stops.
#pragma once

#include "src/fills/Fill.h"
#include "src/fills/gradients/ColourIntPairs.h"

namespace TovixGDI {

class CFillGradient : public CFill {
    TOVIX_CLASS(CFillGradient)
public:
    // Stops. A new gradient runs from black to white. Keep the first at 0 and the last at GradientEnd, and
    // hold a colour by one more stop: the last of two colours always comes at the end of the axis, wherever
    // its stop lies, and recorded pages have the first at the start. Of two stops at one place the second is
    // dropped: a hard edge takes 5000 and 5001.

    const ColourIntPairs& GetColourIntPairs() const { return stops; }
    ColourIntPairs&       GetColourIntPairs() { return stops; }
    void                  SetColourIntPairs(const ColourIntPairs& list) { stops = list; }
    virtual void ReSetColourIntPairs(const ColourIntPairs& list) { stops = list; } // fitted to the kind
    virtual void ReInitGradient();

    void Clear() { stops.clear(); }

    // Beside the black and the white of a new gradient, until it is cleared
    void Add(const CColour& colour, int value) { stops.Add({colour, value}); }
    void Add(const CColourIntPair& stop) { stops.Add(stop); }
    void Delete(ColourIntPairs::const_iterator stop) { stops.erase(stop); }
    void Sort() { stops.Sort(); }
    void Reverse() { stops.Reverse(); }

    const CColour* GetFirstColour() const; // null: no stops
    const CColour* GetLastColour() const override;
    CColour*       GetLastColour() override;

    Kernel::CPtr<CFill> CloneGDI() const override;
    void                SetFrom(const CFill*) override;

    Fill::Type GetType() const override { return Fill::Gradient; }
    CString    GetTypeAsString() const override;

    bool HasAdjustments() const; // of its own, that change its colours

    // A linear or conical gradient then runs along the x axis of the device. The others have no shape, nor
    // have they one with their handles in one line: they are blank.
    bool HandlesCoincide() const;
    bool IsBlank() const override;

    // The stops with what the fill and the drawing change about their colours
    ColourIntPairs GetProcessedStops(const FillDrawing&) const;

    using CFill::HasAlphaChannel;
    bool HasAlphaChannel(const FillDrawing&) const override;
    void SetAlpha(BYTE) override; // of every stop
    void Accept(CColourVisitor* visitor) override { stops.Accept(visitor); }
    void Accept(CColourReplaceVisitor* visitor) override { stops.Accept(visitor); }

    void       SetSmoothDraw(bool on) override { smooth = on; }
    bool       GetSmoothDraw() const override { return smooth; }
    void       SetFilterType(FilterType type) override { filter = type; }
    FilterType GetFilterType() const { return filter; }

    Kernel::CPtr<CFill> MakeTween(const CFill*, const TCInterpolater*) const override;
    Kernel::CPtr<CFill> MakeTweenSolid(const CFillSolid*, const TCInterpolater*) const override;

    bool  IsEqual(const CFill&, TCIsEqualFlag::Type) const override;
    DWORD GetHash() const override;

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

    std::unique_ptr<CColour> GetStandInColour() const override; // the one in the middle

protected:
    CFillGradient();

    virtual void InitGradient(); // adds the kind's first stops to an empty list
    void         AddGreyStop(BYTE level, int value);

    bool IsSmooth(const FillDrawing& drawing) const { return drawing.smooth.value_or(smooth); }

    ColourIntPairs stops;

private:
    bool       smooth = false;
    FilterType filter = FilterType::Nearest;
};

// In doubles, or as old archives have it
void SerializeControlPoint(CArchive&, T2DDblPoint&, bool inIntegers);

// Equal within 1e-6 in both coordinates
bool PointsNearlyEqual(T2DDblPoint, T2DDblPoint);

} // namespace TovixGDI
