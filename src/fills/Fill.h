// The base of all fills and transparencies. A fill says how the inside of a shape is coloured; a transparency
// is a fill of the same shape whose grey levels are opacities.
#pragma once

#include "platform/geometry/Polygon.h"
#include "platform/objects/FieldsFwd.h"
#include "src/fills/FillDrawing.h"
#include "src/fills/SpanSource.h"
#include "src/pixelops/BlendMode.h"

#include <memory>

class TCInterpolater;

namespace TovixGDI {

class CBitmap;
class CColourReplaceVisitor;
class CColourVisitor;
class CFillSolid;
class CGDIArchive;

namespace Fill {

enum Type : int { Invalid = 0, None = 1, Solid = 2, Gradient = 3, Other = 4 };

enum FillType : int {
    Shapeless   = 0,
    Linear      = 1,
    Radial      = 2,
    ThreeColour = 3,
    FourColour  = 4,
    Plasma      = 5,
    Square      = 6,
    Ellipse     = 7,
    Conical     = 8,
    Bitmap      = 9,
    Mesh        = 10
};

} // namespace Fill

// One colour for each polygon of an outline
using BandColours = std::vector<std::unique_ptr<CColour>>;

class CFill : public TCObject, public Kernel::CRefCount {
    TOVIX_CLASS(CFill)
public:
    ~CFill() override;
    CFill& operator=(const CFill&) = delete;

    static const CFill* GetNull(); // a shared CFillNone
    static const CRect& GetDefaultControlRect();

    virtual Kernel::CPtr<CFill> Clone() const    = 0;
    virtual Kernel::CPtr<CFill> CloneGDI() const = 0; // with process colours only

    // A clone that draws the same: with recolour, draw mode and attributes, which Clone leaves out
    Kernel::CPtr<CFill> CloneWithAdjustments() const;

    // Takes what this kind can use of another fill: shade, blend mode, controls, colours.
    virtual void SetFrom(const CFill*);

    // What it is

    virtual Fill::Type     GetType() const         = 0;
    virtual Fill::FillType GetFillType() const     = 0;
    virtual CString        GetTypeAsString() const = 0;
    virtual bool           IsTransparency() const { return false; }
    virtual bool           IsValid() const { return true; }
    bool                   IsNone() const { return GetType() == Fill::None; }
    bool                   IsSolid() const { return GetType() == Fill::Solid; }
    virtual bool           IsBlank() const { return false; } // it has colours, but leaves none

    // Drawing

    // A source for any spans within the area. It holds all that it needs and may outlive the fill.
    // Null: the fill cannot be drawn.
    virtual std::unique_ptr<SpanSource> Prepare(const FillDrawing&, SpanFormat, const CRect& area) const = 0;

    // Into a map, in the map's own byte order: colours into 32 or 40 bits (and into its alpha plane), levels
    // into 8 bits. Draw_LPF works in parallel bands and gives the same bytes. Only the gradient shapes keep
    // to a rectangle; the other kinds fill the whole map.
    bool Draw(CBitmap*, const T2DLtGeneral&, const CRect&, const CGDIColourTransform*) const;
    bool Draw(CBitmap*, const T2DLtGeneral&, const CGDIColourTransform*) const;
    bool Draw_LPF(CBitmap*, const T2DLtGeneral&, const CGDIColourTransform*) const;
    bool Draw_LPF(CBitmap*, const FillDrawing&) const;

    virtual bool Preview(CBitmap*) const { return false; }

    // For devices without gradients: appends bands of one colour each that cover the area. Other kinds than
    // linear, elliptical, conical and square add nothing. Of the drawing only the colour rules count.
    void GetPolyPolygons(T2DOutline*, BandColours&, const CRect& area, int steps, bool cmyk,
                         const CGDIColourTransform*) const;
    void GetPolyPolygons(T2DOutline*, BandColours&, const T2DPolyPolygon* area, int steps, bool cmyk,
                         const CGDIColourTransform*) const;

    struct BandRequest {
        const T2DPolyPolygon* clipPolygon = nullptr; // null: the rectangle is the area
        CRect                 clipRect;
        int                   steps = 2;
        bool                  cmyk  = false;
    };
    virtual void GetPolyPolygons(T2DOutline*, BandColours&, const BandRequest&, const FillDrawing&) const {}

    // Colours

    virtual const CColour* GetLastColour() const = 0; // null: none
    virtual CColour*       GetLastColour()       = 0;
    virtual bool           IsCMYKPreferred() const;
    virtual BYTE           GetAlpha() const;
    virtual void           SetAlpha(BYTE);
    virtual void           Accept(CColourVisitor*) {}
    virtual void           Accept(CColourReplaceVisitor*) {}

    // May a pixel of the fill be less than opaque? A drawing's recolour or key colour can make it so.
    bool         HasAlphaChannel() const { return HasAlphaChannel(FillDrawing()); }
    virtual bool HasAlphaChannel(const FillDrawing&) const { return false; }

    // The fill's own adjustments. A device gives its own in a FillDrawing.

    virtual void SetReColour(const CColour*); // copied
    virtual void SetShade(int);               // -100 black to 100 white
    virtual void SetHSLForBitmaps(bool hsl) { hslForBitmaps = hsl; }
    virtual void SetDrawMode(const CDrawMode*);                             // borrowed
    virtual void SetColourAttributes(const CColourAttributes*);             // copied
    virtual void SetTransparencyAttributes(const CTransparencyAttributes*); // copied
    virtual void SetSmoothDraw(bool) {}
    virtual void SetFilterType(FilterType) {}
    virtual void SetBlendMode(Fill::BlendMode mode) { blendMode = mode; } // a transparency's does not count
    void         SetRealBBox(const CRect& box) { realBBox = box; }

    virtual const CColour*  GetReColour() const { return recolour.get(); }
    virtual int             GetShade() const { return shade; }
    virtual bool            GetHSLForBitmaps() const { return hslForBitmaps; }
    virtual bool            GetSmoothDraw() const { return false; }
    virtual Fill::BlendMode GetBlendMode() const { return blendMode; }
    const CRect&            GetRealBBox() const { return realBBox; }

    // Position. Controls are the points by which a kind is placed; too few of them change nothing.

    virtual void SetControls(const T2DArrayPoint&) {}
    virtual void SetControls(const CFill*) {} // from a fill of the same kind
    virtual void SetDefaultControls(const CRect&) {}
    virtual void GetControls(T2DArrayPoint* controls) const { controls->clear(); }

    virtual void        Transform(const T2DLtGeneral&);
    void                Transform(const CRect& from, const CRect& to);
    const T2DLtGeneral& GetAccumulatedTransform() const { return accumulated; }
    virtual void        ResetAccumulatedTransform() { accumulated = {}; }

    // Tweens: a fill between this one and the other

    virtual Kernel::CPtr<CFill> MakeTween(const CFill* other, const TCInterpolater*) const;
    virtual Kernel::CPtr<CFill> MakeTweenSolid(const CFillSolid* other, const TCInterpolater*) const;

    // Comparison

    virtual bool  IsEqual(const CFill&, TCIsEqualFlag::Type) const;
    virtual bool  IsUntransformedEqual(const CFill*) const;
    virtual DWORD GetHash() const = 0;
    bool          operator==(const CFill& other) const { return IsEqual(other, TCIsEqualFlag::Normal); }

    // Persistence

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

    // Always exactly one record. A kind without a record of its own writes a solid or flat stand-in.
    virtual void                     SerializeMetaFile(CGDIArchive*);
    virtual std::unique_ptr<CColour> GetStandInColour() const;

protected:
    CFill();
    CFill(const CFill&); // without recolour, draw mode and attributes

    CFillAttributes CollectFillAttributes(const FillDrawing&) const;

    virtual bool DrawMap(CBitmap&, const FillDrawing&, const CRect& area, bool inBands) const;
    virtual bool KeepsToRectangle() const { return false; }

private:
    static const TovixFields::List<CFill>& Fields();

    std::unique_ptr<CColour>                 recolour;
    const CDrawMode*                         drawMode = nullptr;
    int                                      shade    = 0;
    std::unique_ptr<CColourAttributes>       colourAttributes;
    std::unique_ptr<CTransparencyAttributes> transparencyAttributes;
    T2DLtGeneral                             accumulated;
    CRect                                    realBBox;
    bool                                     hslForBitmaps = false;
    Fill::BlendMode                          blendMode     = Fill::Normal;
};

// For hosts. Throws at an object of another class. The fill lasts as long as the archive, unless it is held.
template <std::derived_from<CArchive> Archive, std::derived_from<CFill> Kind>
Archive& operator>>(Archive& archive, Kind*& fill) {
    fill = dynamic_cast<Kind*>(archive.ReadObject(Kind::GetThisClass()));
    return archive;
}

} // namespace TovixGDI
