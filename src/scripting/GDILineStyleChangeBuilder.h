#pragma once

#include "platform/regression/Regression.h"
#include "src/lines/LineStyle.h"

namespace TovixGDI {

// A change to a line style, as a script makes it: a style, and the mask of the attributes that are meant.
// Give both to CLineStyle::SetMasked. Copies share it; an empty handle does nothing.
class GDILineStyleChangeBuilder {
public:
    using Resource = TovixRegression::Resource;

    GDILineStyleChangeBuilder() = default;

    static GDILineStyleChangeBuilder Create(LineStyle::Style); // an unknown kind: solid, but not as a change

    GDILineStyleChangeBuilder Clone() const;
    bool                      IsValid() const { return body != nullptr; }
    const CLineStyle*         GetLineStyle(DWORD& mask) const;

    // Appends the lines of Lua that make this change on the builder of that name. What cannot be written is
    // left out, and the answer is always true. A sprayed brush plays back as a plain one.
    static bool GenerateScript(TovixRegression::RecordTarget&, const char* name, const CLineStyle&,
                               DWORD mask, int indent, std::string& out);

    // Each sets its attribute's bit in the mask.
    void SetLineStyle(LineStyle::Style); // another kind keeps the attributes that were set
    void SetWidth(double value) { Change(CLineStyle::Mask_Width).SetWidth(value); }
    void SetJoinStyle(CLineStyle::JoinStyle value) { Change(CLineStyle::Mask_Join).SetJoinStyle(value); }
    void SetMiter(double value) { Change(CLineStyle::Mask_MiterLimit).SetMiter(value); }
    void SetDrawnBeforeFill(bool value) {
        Change(CLineStyle::Mask_DrawnBeforeFill).SetDrawnBeforeFill(value);
    }
    void SetScalable(bool value) { Change(CLineStyle::Mask_Scalable).SetScalable(value); }
    void SetMultiStyle(CLineStyle::MultiStyle value) {
        Change(CLineStyle::Mask_MultiStyle).SetMultiStyle(value);
    }
    void SetIsInternalEnds(bool value) { Change(CLineStyle::Mask_InternalEnds).SetIsInternalEnds(value); }
    void SetLineCap(CLineStyle::LineCap value) { Change(CLineStyle::Mask_LineCap).SetLineCap(value); }
    void SetEndScale(double value) { Change(CLineStyle::Mask_EndScale).SetEndScale(value); }
    void SetStartLineEnd(LineEnd::Type value) {
        Change(CLineStyle::Mask_StartLineEnd).SetStartLineEnd(value);
    }
    void SetFinishLineEnd(LineEnd::Type value) {
        Change(CLineStyle::Mask_FinishLineEnd).SetFinishLineEnd(value);
    }
    void SetOffset(double value) { Change(CLineStyle::Mask_Offset).SetOffset(value); }
    void SetInnerOuterWidth(double inner, double outer);

    // Only for dashed, calligraphic, solid and stroke styles, in that order. False: fewer than two lengths,
    // or one that is not from 1 to 65535. Resources are property trees, "PressureProfile" and "StrokeBrush".
    bool SetDashSpacings(int count, const int* values);
    void SetNibAngle(const TCAngle&);
    void SetPressureProfile(const Resource&);
    void SetStroke(int seed, double flow, bool outer, bool inner, const Resource& profile,
                   const Resource& brush);

    void ClearLineStyle() { Clear(CLineStyle::Mask_Kind); }
    void ClearWidth() { Clear(CLineStyle::Mask_Width); }
    void ClearJoinStyle() { Clear(CLineStyle::Mask_Join); }
    void ClearMiter() { Clear(CLineStyle::Mask_MiterLimit); }
    void ClearDrawnBeforeFill() { Clear(CLineStyle::Mask_DrawnBeforeFill); }
    void ClearScalable() { Clear(CLineStyle::Mask_Scalable); }
    void ClearMultiStyle() { Clear(CLineStyle::Mask_MultiStyle); }
    void ClearIsInternalEnds() { Clear(CLineStyle::Mask_InternalEnds); }
    void ClearLineCap() { Clear(CLineStyle::Mask_LineCap); }
    void ClearEndScale() { Clear(CLineStyle::Mask_EndScale); }
    void ClearStartLineEnd() { Clear(CLineStyle::Mask_StartLineEnd); }
    void ClearFinishLineEnd() { Clear(CLineStyle::Mask_FinishLineEnd); }
    void ClearOffset() { Clear(CLineStyle::Mask_Offset); }
    void ClearInnerOuterWidth() { Clear(CLineStyle::Mask_WidthScalars); }
    void ClearDashSpacings() { Clear(Is(LineStyle::Style_Dashed) * CLineStyle::Mask_Pattern); }
    void ClearNibAngle() { Clear(Is(LineStyle::Style_Calligraphic) * CLineStyle::Mask_Pattern); }
    void ClearPressureProfile() { Clear(Is(LineStyle::Style_Solid) * CLineStyle::Mask_KindData); }
    void ClearStroke() { Clear(Is(LineStyle::Style_Stroke) * CLineStyle::Mask_KindData); }

private:
    struct GDILineStyleChangeBuilderImpl : Kernel::CRefCount {
        LineStyle::Style         kind = LineStyle::Style_Solid;
        Kernel::CPtr<CLineStyle> style;
        DWORD                    mask = 0;
    };

    static constexpr const char *profileRoot = "PressureProfile", *brushRoot = "StrokeBrush";

    bool        Is(LineStyle::Style kind) const { return body && body->kind == kind; }
    CLineStyle& Change(DWORD bits); // for an empty handle, a style that nobody looks at
    void        Clear(DWORD bits);

    Kernel::CPtr<GDILineStyleChangeBuilderImpl> body;
};

// Gives scripts the builder, as "_GDILineStyleChangeBuilder(kind)", "_TCAngleDeg100", and the tables "Fill",
// "LineStyle" and "LineEnd". The host gives them "app:GetResource".
void TGDIRegisterRegressionBindings(TovixRegression::LuaManager&);

// For the host's own Lua functions: the builder at that place of the stack. Empty: there is none.
GDILineStyleChangeBuilder GetLineStyleChangeBuilder(lua_State*, int index);

} // namespace TovixGDI
