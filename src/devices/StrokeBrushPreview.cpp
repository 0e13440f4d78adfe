// The sample stroke of a brush
#include "src/devices/BitmapRC.h"
#include "src/fills/FillSolid.h"
#include "src/lines/PressureProfile.h"
#include "src/render/Sessions.h"
#include "src/strokes/LineStyleStroke.h"
#include "src/strokes/StrokeSprayBrush.h"

namespace TovixGDI {
namespace {

// The sample is drawn three times as large, at 630 by 120 pixels, on an area of 630000 by 120000
// units.
constexpr CSize    previewSize(210, 40);
constexpr int      oversampling = 3, unitsPerPixel = 1000;
constexpr COLORREF inkColour = RGB(0, 30, 70);

// One swing up and one down, `margin` inside the area
T2DCurve MakeWave(const CRect& area, int margin, bool sprayed) {
    CRect inner = area;
    inner.InflateRect(-(sprayed ? RoundHalfUp(margin * 2.5) : margin), -margin, -margin, -margin);
    const CPoint centre = inner.CenterPoint(), start(inner.left, centre.y), end(inner.right, centre.y);
    // Both handles of a half lie dy away from the centre line, so the curve itself swings out by
    // three quarters of that. With an inner height of 60000 and no spray, dy is 36000 and the peak
    // 27000, inside the 30000 available.
    const int    dx     = RoundHalfUp(inner.Width() / 6.0),
              dy        = RoundHalfUp(inner.Height() * (sprayed ? 0.9 : 1.2) / 2);

    T2DCurve wave;
    wave.StartCurve(start);
    wave.AddCubic(start + CSize(dx, -dy), centre + CSize(-dx, -dy), centre);
    wave.AddCubic(centre + CSize(dx, dy), end + CSize(-dx, dy), end);
    return wave;
}

// Full for the first half, then dying away
std::unique_ptr<CPressureProfile> MakeSprayPressure(const CStrokeBrushParams* params) {
    auto curve = std::make_unique<T2DDblCurve>();
    curve->StartCurve({0, 1});
    curve->AddCubic({0, 1}, {0.1, 1}, {0.5, 1});
    curve->AddCubic({0.7, 1}, {1, 0.25}, {1, 0});
    auto profile = std::make_unique<CPressureProfile>(std::move(curve), CString());
    if (params)
        params->ApplyTo(*profile);
    return profile;
}

} // namespace

void CStroke_Brush::DrawPreviewToRC(CRenderContext* context) const {
    if (!context)
        return;
    const bool           sprayed = dynamic_cast<const CStroke_SprayBrush*>(this);
    const CBitmap* const texture = GetTexture(-1, -1);
    // Without a texture the vector description has to be there before the brush is cloned and
    // drawn below.
    if (!texture)
        GenerateDefaultVectorDesc();

    // The clip rectangle is in device units and goes back through the view transform, which may
    // turn it over; hence the normalizing.
    CRect area = context->GetViewTransform().GetInverse().ApplyTo(context->GetDeviceClipRect(), false);
    area.NormalizeRect();
    const auto thickness = [&](int length) { return ToInt(std::ceil((sprayed ? 0.333 : 0.5) * length)); };

    // With a copy, since nobody may be counting this brush
    CLineStyleStroke line(double(thickness(area.Height())));
    // A fixed seed gives the same sample each time.
    line.SetSeed(0);
    line.GetStroke().SetBrush(CloneGDI().get());
    if (sprayed)
        line.AssignPressureProfile(MakeSprayPressure(GetParams()));

    const CFillSolid  ink(inkColour);
    // Textures of up to 8 bits a pixel are drawn in the ink colour; deeper ones and brushes
    // without a texture get the null fill.
    const CFill*      fill = texture && texture->GetBitsPerPixel() <= 8 ? &ink : CFill::GetNull();
    const CPenSession pen(context, fill, &line);
    context->Curve(MakeWave(area, std::min(thickness(area.Height()), thickness(area.Width())) / 2, sprayed));
}

// Draws the sample large on white and shrinks it, so that nine drawn pixels go into each one kept.
// If the bitmap cannot be made or detached, nothing is kept and a later call tries again.
void CStroke_Brush::GeneratePreview() const {
    if (HasPreview())
        return;
    const CSize drawn(previewSize.cx * oversampling, previewSize.cy * oversampling);
    CBitmapRC   context;
    if (!context.Create(drawn, CBitmapRC::Depth32,
                        CRect(0, 0, drawn.cx * unitsPerPixel, drawn.cy * unitsPerPixel)))
        return;
    context.SetDeviceSmoothDraw(true);
    context.SetBitmapSmoothing(RC_BitmapSmoothing::Smooth);
    context.SetAllowFastBitmapBlend(true);
    context.Clear(0xFFFFFFFF);
    DrawPreviewToRC(&context);

    const Kernel::CPtr<CBitmap> picture = context.DetachBitmap();
    if (!picture)
        return;
    // Makes the picture opaque before it is shrunk, whatever the drawing left in its alpha.
    picture->SetAlphaToValue(255);
    KeepPreview(picture->CreateResizedClone(previewSize.cx, previewSize.cy, ResampleOption::Smooth));
}

} // namespace TovixGDI
