#pragma once

#include "platform/geometry/Curve.h"
#include "platform/objects/FieldsFwd.h"
#include "src/lines/LineEnd.h"

#include <array>
#include <concepts>
#include <memory>
#include <optional>

class TCInterpolater;

namespace TovixGDI {

class CColourVisitor;
class CLineStyleVisitor;
class CPressureProfile;

namespace LineStyle {
// The kinds, as scripts name them
enum Style : int { Style_Undefined, Style_Solid, Style_Calligraphic, Style_Dashed, Style_Stroke, Style_None };
} // namespace LineStyle

double GetMeanScale(const T2DLtGeneral&); // by which widths and spacings follow a transform

// How the outline of a shape is drawn. A style never draws: Generate turns a path into geometry for a
// CLineStyleVisitor. Widths and points are in the caller's logical units. Seen along the path, the inner
// side is the right-hand one: the inside of a figure traced clockwise.
class CLineStyle : public TCObject, public Kernel::CRefCount {
    TOVIX_CLASS(CLineStyle)
public:
    enum LineCap : int { Flat, Extended, Round, Projecting }; // Projecting is drawn as Round
    enum JoinStyle : int { Join_Direct, Join_Rounded, Join_Beveled };
    enum MultiStyle : int {
        Multi_None,
        Multi_ThickInner,
        Multi_ThickOuter,
        Multi_ThickInnerOuter,
        Multi_ThinInnerOuter
    };

    // The attributes that SetMasked copies and IsEqualMasked compares
    enum Mask : DWORD {
        Mask_Kind            = 0x1,
        Mask_Width           = 0x2,
        Mask_MultiStyle      = 0x4,
        Mask_Join            = 0x8, // copies the miter limit too
        Mask_StartLineEnd    = 0x10,
        Mask_FinishLineEnd   = 0x20,
        Mask_DrawnBeforeFill = 0x40,
        Mask_Scalable        = 0x80,
        Mask_InternalEnds    = 0x100,
        Mask_LineCap         = 0x200,
        Mask_KindData        = 0x400, // the pressure profile of a solid line
        Mask_MiterLimit      = 0x800,
        Mask_EndScale        = 0x1000,
        Mask_WidthScalars    = 0x2000,
        Mask_Offset          = 0x4000, // copied, never compared
        Mask_Pattern         = 0x10000 // dashes, nib angle, chain, CAD segments
    };

    // How far the corners of each segment are pulled back: inner start, inner end, outer start, outer end
    using Taper = std::array<double, 4>;

    static constexpr double defaultMiterLimit = 4;
    static constexpr double epsilon           = 1e-6; // widths and offsets closer than this are equal

    // Keys in property trees
    static constexpr const char* g_attWidth             = "width";
    static constexpr const char* g_attInnerWidthScalar  = "innerWidthScalar";
    static constexpr const char* g_attOuterWidthScalar  = "outerWidthScalar";
    static constexpr const char* g_attJoin              = "join";
    static constexpr const char* g_attStartLineEnd      = "startLineEnd";
    static constexpr const char* g_attFinishLineEnd     = "finishLineEnd";
    static constexpr const char* g_attIsDrawnBeforeFill = "isDrawnBeforeFill";
    static constexpr const char* g_attIsScalable        = "isScalable";
    static constexpr const char* g_attIsInternalEnds    = "isInternalEnds";
    static constexpr const char* g_attLineCap           = "lineCap";
    static constexpr const char* g_attMiterLimit        = "miterLimit";
    static constexpr const char* g_attEndScale          = "endScale";
    static constexpr const char* g_attTaper             = "Taper";

    explicit CLineStyle(double width = 0);
    CLineStyle(const CLineStyle&);
    CLineStyle& operator=(const CLineStyle&) = delete;
    ~CLineStyle() override;

    static const CLineStyle* GetNull(); // the shared style that draws nothing

    virtual Kernel::CPtr<CLineStyle> Clone() const;
    virtual Kernel::CPtr<CLineStyle> CloneGDI() const { return Clone(); } // the copy that drawing code takes
    virtual Kernel::CPtr<CLineStyle> MakeTween(const CLineStyle& other, const TCInterpolater&) const;

    virtual bool IsNone() const { return false; }
    virtual bool IsSolid() const { return false; }
    virtual bool IsStroke() const { return false; }
    virtual bool IsEdge() const { return false; }

    // Width and alignment. The inner side is on the right as one goes along the path: outside a rectangle or
    // an ellipse if one pair of its sides is swapped, so call NormalizeRect first.
    double       GetWidth() const { return width; }
    virtual void SetWidth(double value) { width = value; }
    double       GetEffectiveWidth() const;
    double       GetInnerWidthScalar() const { return innerWidthScalar; }
    double       GetOuterWidthScalar() const { return outerWidthScalar; }
    void         SetInnerWidthScalar(double value) { innerWidthScalar = value; }
    void         SetOuterWidthScalar(double value) { outerWidthScalar = value; }
    void         SetAlignCentre();
    void         SetAlignInner();
    void         SetAlignOuter();
    bool         IsAlignCentre() const;
    bool         IsAlignInner() const;
    bool         IsAlignOuter() const;
    bool         IsScalable() const { return scalable; }
    void         SetScalable(bool value) { scalable = value; }
    virtual void Transform(const T2DLtGeneral&); // scales the width of a scalable style

    // Corners and caps
    JoinStyle GetJoinStyle() const { return join; }
    void      SetJoinStyle(JoinStyle value) { join = value; }
    void      SetJoinStyle(JoinStyle, double miterLimit);
    double    GetMiter() const { return miterLimit; }
    void      SetMiter(double value) { miterLimit = value; }
    LineCap   GetLineCap() const { return lineCap; }
    void      SetLineCap(LineCap value) { lineCap = value; }

    // Double lines
    MultiStyle GetMultiStyle() const { return multiStyle; }
    void       SetMultiStyle(MultiStyle value) { multiStyle = value; }
    bool       IsMultiStyleNone() const { return multiStyle == Multi_None; }
    bool       IsMultiStyleThickInner() const { return multiStyle == Multi_ThickInner; }
    bool       IsMultiStyleThickOuter() const { return multiStyle == Multi_ThickOuter; }
    bool       IsMultiStyleThickInnerOuter() const { return multiStyle == Multi_ThickInnerOuter; }
    bool       IsMultiStyleThinInnerOuter() const { return multiStyle == Multi_ThinInnerOuter; }

    // Line ends. Internal ones lie within the path's length; the scale is in percent.
    LineEnd::Type GetStartLineEnd() const { return startLineEnd; }
    LineEnd::Type GetFinishLineEnd() const { return finishLineEnd; }
    LineEnd::Type GetLineEnd(DWORD mask) const;
    void          SetStartLineEnd(LineEnd::Type value) { startLineEnd = value; }
    void          SetFinishLineEnd(LineEnd::Type value) { finishLineEnd = value; }
    void          SetLineEnd(DWORD mask, LineEnd::Type);
    double        GetEndScale() const { return endScale; }
    void          SetEndScale(double value) { endScale = value; }
    bool          IsInternalEnds() const { return internalEnds; }
    void          SetIsInternalEnds(bool value) { internalEnds = value; }

    // Kept for the pen's users; the geometry does not depend on it.
    int  IsDrawnBeforeFill() const { return drawnBeforeFill; }
    void SetDrawnBeforeFill(int value) { drawnBeforeFill = value; }

    const std::optional<Taper>& GetTaper() const { return taper; }
    virtual void                SetTaper(const double* fourOrNull);
    bool                        HasTaper() const { return taper && IsSolid(); } // which open paths show

    const CPressureProfile* GetPressureProfile() const { return pressure.get(); }
    CPressureProfile*       GetPressureProfile() { return pressure.get(); }
    void                    SetPressureProfile(const CPressureProfile*); // keeps a copy
    void                    AssignPressureProfile(std::unique_ptr<CPressureProfile>);
    bool                    HasValidPressureProfile() const;

    // The path is moved this far to its outer side before it is drawn.
    double        GetOffset() const { return offset; }
    void          SetOffset(double);
    bool          IsOnPath() const; // with as much of the line on either side of it, and no offset
    bool          ApplyOffset(const CPoint*, int count, bool closed, T2DArrayPoint& out) const; // false: none
    T2DArrayPoint ApplyOffset(const T2DArrayPoint&, bool closed) const;
    T2DOutline    ApplyOffset(const T2DOutline&) const;

    // A closed path may repeat its first point at the end. The resolution is the wanted flatness; 0: unknown.
    virtual void Generate(const CPoint*, int count, bool closed, CLineStyleVisitor*, double resolution) const;
    void         Generate(const T2DArrayPoint&, bool closed, CLineStyleVisitor*, double resolution) const;
    virtual void Generate(const T2DArrayPoint&, const std::vector<int>& counts, bool closed,
                          CLineStyleVisitor*, double resolution) const;

    // The box of what Generate gives
    virtual TCRect GetBBox(const CPoint*, int count, bool closed) const;
    TCRect         GetBBox(const CRect&) const;
    TCRect         GetBBox(const T2DArrayPoint&, bool closed) const;
    TCRect         GetBBox(const CPoint*, const int* counts, int subPaths, bool closed) const;
    TCRect         GetBBox(const T2DArrayPoint&, const std::vector<int>& counts, bool closed) const;
    TCRect         GetBBox(const T2DCurve&) const;
    TCRect         GetBBox(const T2DPolyCurve&) const;
    TCRect         GetBBox(const T2DPolyPolyCurve&) const;
    TCRect         GetBBox(const T2DOutline&) const;

    // A quick, generous guess from the box of the path
    virtual TCRect GetApproxBBox(const CRect&, bool noEnds = false) const;
    virtual double GetReach() const; // how far from its path it may draw, but for offset and line ends

    virtual DWORD GetHash() const;
    virtual bool  IsStyleEqual(const CLineStyle&) const; // leaves out width, offset and taper
    virtual bool  IsEqualMasked(const CLineStyle&, DWORD mask) const;
    bool          operator==(const CLineStyle&) const;

    virtual void SetMasked(const CLineStyle& source, DWORD mask);

    // The style to use afterwards: the target, changed, or a style of the source's kind in its place
    static Kernel::CPtr<CLineStyle> SetMasked(Kernel::CPtr<CLineStyle> target, const CLineStyle& source,
                                              DWORD mask);

    virtual void Accept(CColourVisitor*) {}

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    virtual void OnOffsetChanged() {}

private:
    static const TovixFields::List<CLineStyle>& Fields();

    void SerializeWidth(CArchive&, int schema);
    void SerializeLineEnds(CArchive&, int schema);

    double                            width            = 0;
    double                            innerWidthScalar = 0.5;
    double                            outerWidthScalar = 0.5;
    JoinStyle                         join             = Join_Direct;
    MultiStyle                        multiStyle       = Multi_None;
    double                            miterLimit       = defaultMiterLimit;
    LineCap                           lineCap          = Flat;
    LineEnd::Type                     startLineEnd     = LineEnd::None;
    LineEnd::Type                     finishLineEnd    = LineEnd::None;
    double                            endScale         = 100;
    bool                              scalable         = false;
    bool                              internalEnds     = false;
    int                               drawnBeforeFill  = 0;
    double                            offset           = 0;
    std::optional<Taper>              taper;
    std::unique_ptr<CPressureProfile> pressure;
};

// For hosts. Throws at an object of another class. The style lasts as long as the archive, unless it is held.
template <std::derived_from<CArchive> Archive, std::derived_from<CLineStyle> Kind>
Archive& operator>>(Archive& archive, Kind*& style) {
    style = dynamic_cast<Kind*>(archive.ReadObject(Kind::GetThisClass()));
    return archive;
}

} // namespace TovixGDI

template <>
struct Kernel::EnumTraits<TovixGDI::CLineStyle::LineCap> {
    static constexpr const char* c_names[] = {"Flat", "Extended", "Round", "Projecting", ""};
};

template <>
struct Kernel::EnumTraits<TovixGDI::CLineStyle::JoinStyle> {
    static constexpr const char* c_names[] = {"Direct", "Rounded", "Beveled", ""};
};

template <>
struct Kernel::EnumTraits<TovixGDI::CLineStyle::MultiStyle> {
    static constexpr const char* c_names[] = {
        "None", "ThickInner", "ThickOuter", "ThickInnerOuter", "ThinInnerOuter", ""};
};
