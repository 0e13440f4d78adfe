#pragma once

#include "platform/geometry/Polygon.h"
#include "src/lines/LineEnd.h"

namespace TovixDC {
struct Op;
}

namespace TovixGDI {

class CLineStyle;
class CLineStyleVisitor;

// The shape of one line end. In its own units the line is 3000 wide, ends at the origin, and x points away
// from it.
class CMetaFileLineEnds {
public:
    // A resource of type "WMF" with the type's number takes the place of the built-in shape. For lines to
    // show it, the host adds it before the first line end is drawn.
    explicit CMetaFileLineEnds(LineEnd::Type);

    static void EnumProc(const TovixDC::Op& record, T2DOutline&); // adds its polygons, if it has any

    LineEnd::Type     GetType() const { return type; }
    const T2DOutline& GetOutline() const { return outline; }
    CRect             GetBBox(const CLineStyle&) const;   // at the size that the style gives it
    double            GetRadius(const CLineStyle&) const; // of its furthest point

    // Both take an open path of two points or more. External ends lie beyond the path. Internal ones shorten
    // it; false: it is too short for them, nothing was sent, and the path is not to be used.
    static void ProcessExternal(CLineStyleVisitor*, const CPoint*, int count, const CLineStyle&);
    static bool ProcessInternal(CLineStyleVisitor*, T2DArrayPoint*, const CLineStyle&);

private:
    bool IsEmpty() const;
    int  GetHeadLength(const CLineStyle&) const;
    bool ShortenFinish(T2DArrayPoint&, const CLineStyle&) const;
    void AddOutlineToVisitor(CLineStyleVisitor*, CPoint at, T2DDblSize direction, const CLineStyle&) const;

    LineEnd::Type type;
    T2DOutline    outline;
    CRect         box;
    double        radius = 0;
};

// All shapes, made once and never changed: any thread may ask.
class CLineEndFactory {
public:
    static const CLineEndFactory& Instance();

    const CMetaFileLineEnds* GetMetaFileLineEnd(LineEnd::Type) const; // never null; unknown ones are empty

private:
    CLineEndFactory();

    std::vector<CMetaFileLineEnds> shapes; // by type
};

} // namespace TovixGDI
