// The records that draw
#pragma once

#include "src/attributes/Pictures.h"
#include "src/metafile/MetafileRecord.h"
#include "src/text/Font.h"

namespace TovixGDI {

class TMRPolyCurve : public RecordKind<TMRPolyCurve> {
    TOVIX_RECORD(TMRPolyCurve)
    explicit TMRPolyCurve(const T2DPolyCurve& shape) : curve(Kernel::MakePtr<T2DPolyCurve>(shape)) {}

    CRect GetBBox() const override { return curve->GetBBox(); }

    Kernel::CPtr<const T2DPolyCurve> curve = Kernel::MakePtr<T2DPolyCurve>(); // never null
};

class TMRCurve : public RecordKind<TMRCurve> {
    TOVIX_RECORD(TMRCurve)
    explicit TMRCurve(const T2DCurve& shape) : curve(shape) {}

    CRect GetBBox() const override { return curve.GetBBox(); }

    T2DCurve curve;
};

class TMRPolygon : public RecordKind<TMRPolygon> {
    TOVIX_RECORD(TMRPolygon)
    explicit TMRPolygon(const T2DArrayPoint& corners) : points(corners) {}

    CRect GetBBox() const override { return points.GetBBox(); }

    T2DArrayPoint points;
};

class TMRPolyline : public RecordKind<TMRPolyline> {
    TOVIX_RECORD(TMRPolyline)
    explicit TMRPolyline(const T2DArrayPoint& corners) : points(corners) {}

    CRect GetBBox() const override { return points.GetBBox(); }

    T2DArrayPoint points;
};

class TMRPolyPolygon : public RecordKind<TMRPolyPolygon> {
    TOVIX_RECORD(TMRPolyPolygon)
    TMRPolyPolygon(const T2DArrayPoint& corners, const CArray<int>& ofEach)
        : points(corners), counts(ofEach) {}

    CRect GetBBox() const override { return points.GetBBox(); }

    T2DArrayPoint points;
    CArray<int>   counts;
};

class TMRText : public RecordKind<TMRText> {
    TOVIX_RECORD(TMRText)
    TMRText(CPoint, const CString&, const CWordArray* glyphs, const CDWordArray* widths, const CRect& box,
            bool ansi, const CGDIFont*);

    std::unique_ptr<TMetafileRecord> CloneRecord() const override;

    CRect GetBBox() const override { return box; } // its cells
    CRect GetShownBox() const override;            // with the ink and the bars

    // If its whole text is `from`. The new one starts where that did, however it was aligned; an empty one
    // brings that back, and a blank leaves nothing to be seen.
    void SubstituteText(const CString& from, const CString& to) override;

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

    CPoint                       point; // the start of the baseline
    CString                      text;
    CString                      substitute; // drawn in its place; neither stored nor cloned
    CWordArray                   glyphs;
    CDWordArray                  widths; // of the glyphs if there are any, else of the characters
    CRect                        box;
    bool                         ansi = false;
    Kernel::CPtr<const CGDIFont> font;
};

// Without a bitmap it draws the box of a missing picture.
class TMRBitmap : public RecordKind<TMRBitmap> {
    TOVIX_RECORD(TMRBitmap)
    TMRBitmap(const CRect&, Kernel::CPtr<const CBitmap>, const CString& filename); // which must not change

    CRect GetBBox() const override { return rect; }

    // A copy of it, stretched as the first picture was and centred in the rectangle that the record had when
    // it was made or read. So a place holder needs the proportions of its rectangle: others distort what
    // comes.
    void SubstituteBitmap(const CLtBitmap*) override;

    bool SetProperties(IClassProperty*) override;

    Kernel::CPtr<const CBitmap> bitmap;
    CString                     filename;
    CRect                       rect;

private:
    void TakeReference();

    CRect referenceRect;
    CSize referenceSize;
};

// These two come only from stored files, and draw only on render contexts.

template <class Kind, class Handle>
class EmbeddedMetafileRecord : public RecordKind<Kind> {
public:
    CRect GetBBox() const override { return bounds; }

    Handle  handle;
    CRect   bounds;
    CString filename;
};

class TMRHMETAFILE : public EmbeddedMetafileRecord<TMRHMETAFILE, HMETAFILE> {
    TOVIX_RECORD(TMRHMETAFILE)
};

class TMRHENHMETAFILE : public EmbeddedMetafileRecord<TMRHENHMETAFILE, HENHMETAFILE> {
    TOVIX_RECORD(TMRHENHMETAFILE)
};

} // namespace TovixGDI
