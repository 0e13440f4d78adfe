// The page, its clips, lines, fills and shadings
#include "src/eps/EPSDriver.h"

#include "src/colour/CMYKColour.h"
#include "src/colour/ColourProfile.h"
#include "src/colour/ColourSpaceTransform.h"
#include "src/colour/RGBColour.h"
#include "src/colour/RegistrationColour.h"
#include "src/fills/FillSolid.h"
#include "src/fills/gradients/FillConical.h"
#include "src/fills/gradients/FillEllipse.h"
#include "src/fills/gradients/FillLinear.h"
#include "src/lines/LineStyleDashed.h"
#include "src/lines/LineStyleSolid.h"
#include "src/render/BorrowingSessions.h"

#include <algorithm>

namespace TovixGDI {
namespace {

// Turns parallel lists of points and operators into figures, one for each stretch between moves
// and closes. Where the lists differ in length, the surplus of the longer one is ignored.
T2DPolyCurve BuildPath(const PSDVPATH& path) {
    T2DPolyCurve            figures;
    std::optional<T2DCurve> open;
    std::optional<CPoint>   start;
    const auto              finish = [&] {
        // A figure that ends where it began is closed if it has three points or more. With fewer
        // it is dropped, which removes a move that nothing follows.
        const bool returns = open && open->points.back() == *start;
        if (returns && open->points.size() >= 3)
            open->AddClose();
        if (open && (!returns || open->IsClosed()))
            figures.Add(std::move(*open));
        open.reset();
    };

    const size_t count = std::min(path.points.size(), path.operators.size());
    for (size_t i = 0; i < count; ++i) {
        const BYTE kind = path.operators[i];
        if (kind > TovixPostScript::ClosePath)
            continue;
        // A path that does not begin with a move starts at its first point.
        if (kind == TovixPostScript::MoveTo || !start) {
            finish();
            start = path.points[i];
        }
        // As in PostScript, drawing after a close goes on from the start of the figure just
        // closed.
        if (!open) { // also after a close
            open.emplace().points.reserve(std::min<size_t>(count - i, 16));
            open->kinds.reserve(open->points.capacity());
            open->StartCurve(*start);
        }

        if (kind == TovixPostScript::CurveTo) {
            // A curve takes three entries. One that is cut short at the end is left out, and the
            // index still moves past it.
            if (i + 2 < count)
                open->AddCubic(path.points[i], path.points[i + 1], path.points[i + 2]);
            // A move or a close adds a line only if its point differs from the current one, so a
            // close may first draw to its own point. A LineTo is added even when it has no length.
            i += 2;
        } else if (kind == TovixPostScript::LineTo || open->points.back() != path.points[i]) {
            open->AddLine(path.points[i]);
        }
        if (kind == TovixPostScript::ClosePath) {
            open->AddClose();
            // Takes the figure out of `open`, so that finish() cannot add it a second time.
            figures.Add(*std::exchange(open, {}));
        }
    }
    finish();
    return figures;
}

int ToFillMode(int evenOdd) { return evenOdd ? ALTERNATE : WINDING; }

// Maps the control points through the transform and picks the kind of gradient; types other than
// axial and radial give null.
Kernel::CPtr<CFillGradient> MakeGradient(const PSDVSHADE::Shading& shading, const T2DLtGeneral& transform) {
    const auto at = [&](double x, double y) { return transform.ApplyTo(T2DDblPoint(x, y)); };
    if (shading.type == PSDVSHADE::Shading::Axial) {
        const auto linear = Kernel::MakePtr<CFillLinear>();
        linear->SetControls(at(shading.coords[0], shading.coords[1]),
                            at(shading.coords[2], shading.coords[3]));
        return linear;
    }
    if (shading.type != PSDVSHADE::Shading::Radial)
        return nullptr;

    const auto [x0, y0, unused, x1, y1, radius] = shading.coords;
    // Circles about one centre become an ellipse, others a cone. The centres are compared after
    // the transform, as the gradient will see them.
    if (at(x0, y0) == at(x1, y1)) {
        const auto ellipse = Kernel::MakePtr<CFillEllipse>();
        // The points one radius away along x and y are mapped separately, so a transform that
        // stretches or slants the circle is followed.
        ellipse->SetControls(at(x0, y0), at(x1 + radius, y1), at(x1, y1 + radius));
        return ellipse;
    }
    const auto cone = Kernel::MakePtr<CFillConical>();
    cone->SetControls(at(x0, y0), at(x1 + radius, y1));
    return cone;
}

// Older programs write names in code page 1252.
CString ReadName(const std::string& name) {
    // Text that turns back into the very same bytes was UTF-8. A lone byte E9 does not, and is
    // read as é from code page 1252.
    const CString text = FromUtf8(name);
    return ToUtf8(text) == name ? text : FromCodePage(name, 1252);
}

// Takes parts from 0 to 1; what lies outside is clamped.
CRGBColour ToColour(const std::array<double, 3>& rgb) {
    return CRGBColour(RGB(Clamp<BYTE>(rgb[0] * 255), Clamp<BYTE>(rgb[1] * 255), Clamp<BYTE>(rgb[2] * 255)));
}

} // namespace

// Takes over settings, fonts and colour transform, but not the recording: context, image and
// cached brush are emptied, so paths record nothing until doOpen makes a new context.
EPSDriver& EPSDriver::operator=(const EPSDriver& other) {
    resolution      = other.resolution;
    cmyk            = other.cmyk;
    colourTransform = other.colourTransform;
    fonts           = other.fonts;
    textTransform   = other.textTransform;
    hasFont         = other.hasFont;
    currentFont.SetFont(&other.currentFont);
    context   = nullptr;
    image     = nullptr;
    lastBrush = nullptr;
    return *this;
}

// config->driver must point to the EPSDriver that is to get the command.
int EPSDriver::Callback(int command, void* parameter, stPS_CONFIG* config) {
    return static_cast<EPSDriver*>(config->driver)->doCommand(command, parameter, config);
}

int EPSDriver::doCommand(int command, void* block, stPS_CONFIG*) {
    // Polygons may be held back as strips of a gradient. Any other command draws them first, so
    // that the order of painting stays right and they still meet the clip they were made under.
    if (command != TovixPostScript::Poly)
        strips.Flush();
    switch (command) {
    case TovixPostScript::Open:
        return doOpen(*static_cast<stPSDEVCAP**>(block));
    case TovixPostScript::Page:
        return doPage(static_cast<PSDVPAGE*>(block));
    case TovixPostScript::Close:
        return doClose();
    case TovixPostScript::Clip:
        return doClip(static_cast<stPSDVCLIP*>(block));
    case TovixPostScript::Line:
        return doLine(static_cast<stPSDVLINE*>(block));
    case TovixPostScript::Poly:
        return doPoly(static_cast<stPSDVPOLY*>(block));
    case TovixPostScript::Font:
        return doFont(static_cast<PSDVFONT*>(block));
    case TovixPostScript::Text:
        return doText(static_cast<PSDVTEXT*>(block));
    case TovixPostScript::Char:
        return doChar(static_cast<PSDVCHAR*>(block));
    case TovixPostScript::ImageStart:
        return doImgStr(static_cast<PSDVIMGS*>(block));
    case TovixPostScript::ImageEnd:
        return doImgEnd();
    case TovixPostScript::ImageRow:
        return doImgRow(static_cast<PSDVIMGR*>(block));
    case TovixPostScript::Glyph:
        return doGlyph(static_cast<PSDVGLYPH*>(block));
    case TovixPostScript::Shade:
        return doShade(static_cast<PSDVSHADE*>(block));
    default: // these four need nothing done
        return command != 10 && command != 11 && command != 19 && command != 21;
    }
}

// ---- The page

int EPSDriver::doOpen(stPSDEVCAP* caps) {
    // Starts a new recording and drops whatever an earlier one had left in context, clip, image
    // and brush.
    context = std::make_unique<TovixMetaFileRC>(true);
    context->SetDPI(resolution.cx, resolution.cy);
    context->SetColourOrder(cmyk ? Kernel::ColourOrder::Cmyk : Kernel::ColourOrder::Bgr);
    // PostScript counts y upwards, the recording downwards. doClose pops this transform again.
    context->PushWorldTransform(T2DLtScale(1, -1));
    clip.SetSize(0);
    image     = nullptr;
    lastBrush = nullptr;
    *caps     = {resolution.cx, resolution.cy, cmyk ? 4 : 3};
    return 0;
}

// Ends the recording and throws it away if nothing was painted or its box has no width;
// GetMetaFile then returns null.
int EPSDriver::doClose() {
    if (!context)
        return 0;
    context->CleanClip();
    context->PopWorldTransform();

    // Bounds alone would not tell: a page of nothing but clips has theirs.
    bool drawn = false;
    context->GetMetaFile()->GetRecords().ForEachRecord(
        [&](TMetafileRecord& record) { drawn |= record.HasBrushPen() && !record.IsClip(); });
    if (!drawn || context->GetMetaFile()->GetRecords().GetBBox().Width() == 0)
        context = nullptr;
    return 0;
}

std::unique_ptr<TMetaFile> EPSDriver::GetMetaFile() {
    // Moves the recorder out, so a second call returns null, as does a recording that had an
    // error.
    const std::unique_ptr<TovixMetaFileRC> recorder = std::move(context);
    return recorder && !recorder->HadError() ? recorder->DetachMetaFile() : nullptr;
}

// ---- Colours and transforms

void EPSDriver::CreateTransform(const Kernel::CPtr<Kernel::RefRawData>& profile,
                                const HPROFILE&                         destination) {
    // If the profile or the destination is missing, the previous transform stays in force.
    if (const HPROFILE source = profile ? CColourProfile::OpenProfile(profile) : nullptr;
        source && destination)
        colourTransform = TovixICM::Make(source, destination, nullptr, LCS_GM_IMAGES,
                                         NORMAL_MODE | USE_RELATIVE_COLORIMETRIC);
    // The cached brush holds a colour that went through the former transform.
    lastBrush = nullptr;
}

// Reorders the six numbers of a PostScript matrix, dividing the x column by one divisor and the y
// column by the other; without a target it sets imageTransform. {200, 0, 0, 100, 10, 20} with
// divisors 100 and 50 becomes {2, 0, 10, 0, 2, 20}.
void EPSDriver::CreateTransform(const float* m, float xDivisor, float yDivisor, T2DLtGeneral* target) {
    (target ? *target : imageTransform) = {double(m[0]) / xDivisor, double(m[2]) / yDivisor, m[4],
                                           double(m[1]) / xDivisor, double(m[3]) / yDivisor, m[5]};
}

std::unique_ptr<CColour> EPSDriver::GetColour(const PSDVCOLOUR& slots, bool inks) const {
    // Registration colour goes on every plate, so it needs no parts and returns before the colour
    // transform.
    if (slots.ink && slots.ink->everyPlate) {
        auto registration = std::make_unique<CRegistrationColour>();
        registration->SetTint(short(100 - slots.percent));
        return registration;
    }
    // A spot ink is described by its colour at full strength; how much of it is laid down goes
    // into the tint below.
    const PSDVPARTS&         from    = slots.ink ? slots.ink->full : slots;
    const BYTE               parts[] = {BYTE(from[0]), BYTE(from[1]), BYTE(from[2]), BYTE(from[3])};
    std::unique_ptr<CColour> colour;
    // The first part is shifted as a DWORD because 128 << 24 would not fit an int.
    if (inks)
        colour =
            std::make_unique<CCMYKColour>(DWORD(parts[0]) << 24 | parts[1] << 16 | parts[2] << 8 | parts[3]);
    else
        colour = std::make_unique<CRGBColour>(RGB(parts[0], parts[1], parts[2]));
    if (colourTransform)
        colour = CColourSpaceTransform::TransformColour(colourTransform, *colour);
    // Set after the transform, on the colour it returned. The tint counts the other way round from
    // percent: 30 becomes 70.
    if (slots.ink) {
        colour->SetName(ReadName(slots.ink->name));
        colour->SetTint(short(100 - slots.percent));
        colour->SetIsSpotColour(true);
    }
    return colour;
}

// Keeps one brush and makes a new one only when the colour changes. The pointer belongs to
// lastBrush and is good until the next call with other slots; whoever needs it longer must hold
// lastBrush itself, as doPoly does.
const CGDIBrush* EPSDriver::GetBrush(const PSDVCOLOUR& slots) {
    if (!lastBrush || slots != lastColour) {
        const auto fill = Kernel::MakePtr<CFillSolid>(*GetColour(slots, cmyk));
        // Stands in for overprinting: what lies beneath shows through the paint instead of being
        // knocked out.
        if (slots.overprints)
            fill->SetBlendMode(Fill::Multiply);
        lastBrush = Kernel::MakePtr<CGDIBrush>(fill.get(), nullptr);
    }
    lastColour = slots;
    return lastBrush.get();
}

// ---- Paths

int EPSDriver::doClip(const stPSDVCLIP* block) {
    if (!context)
        return 0;
    // The clip is kept here as well as in the context, because doShade fills it when a shading
    // brings no path.
    clip.SetSize(0);
    if (block->subPaths.empty() || block->subPaths[0].kind == stPSDVCLIP::SubPath::Rectangle) {
        context->SetLogicalClipRect(block->subPaths.empty() ? CRect() : block->subPaths[0].rect);
        if (!block->subPaths.empty())
            clip.AddRect(block->subPaths[0].rect);
        return 0;
    }

    CArray<int>  fillModes;
    const size_t points = std::min(block->points.size(), block->operators.size());
    for (size_t i = 0; i < block->subPaths.size() && i < block->fillRules.size(); ++i) {
        const size_t first = block->subPaths[i].firstPoint, count = block->subPaths[i].pointCount;
        // Compared by subtraction, since first + count could overflow.
        if (first > points || count > points - first)
            continue;
        const T2DPolyCurve path =
            BuildPath({block->points.subspan(first, count), block->operators.subspan(first, count)});
        if (path.curves.empty())
            continue;
        T2DPolyPolygon polygons;
        path.ExpandAdaptive(&polygons, 1);
        clip.Add(std::move(polygons), path.IsClosed());
        // Added together with its polygons, so that modes and clip items keep the same indices.
        fillModes.push_back(ToFillMode(block->fillRules[i]));
    }
    if (!fillModes.empty())
        context->SetClipRegion(clip, fillModes, CArray<int>(fillModes.size()));
    return 0;
}

Kernel::CPtr<CLineStyle> EPSDriver::GetLineStyle(const stPSDVLINE* line) const {
    Kernel::CPtr<CLineStyle> style;
    // Dashes are given in percent of the width, so a line without width has to be solid.
    if (line->dashes.empty() || line->width <= 0) {
        style = Kernel::MakePtr<CLineStyleSolid>(line->width);
    } else {
        std::vector<double> dashes(line->dashes.begin(), line->dashes.end());
        std::ranges::rotate(dashes,
                            dashes.begin() + Clamp<DWORD>(std::ceil(line->dashPhase)) % dashes.size());
        const auto dashed = Kernel::MakePtr<CLineStyleDashed>(line->width);
        // With a width of 2 the factor is 50, and a dash of 6 becomes 300 percent.
        dashed->SetSegmentSpacing(CLineStyleDashed::GetPercents(dashes, 100. / line->width));
        style = dashed;
    }
    // The codes are those of PostScript: 0 is a flat end, 1 a round one, 2 one that juts out by
    // half the width.
    style->SetLineCap(line->cap == 1   ? CLineStyle::Round
                      : line->cap == 2 ? CLineStyle::Extended
                                       : CLineStyle::Flat);
    style->SetJoinStyle(line->join == 1   ? CLineStyle::Join_Rounded
                        : line->join == 2 ? CLineStyle::Join_Beveled
                                          : CLineStyle::Join_Direct);
    style->SetMiter(line->miterLimit);
    style->SetScalable(true);
    return style;
}

int EPSDriver::doLine(const stPSDVLINE* line) {
    if (const T2DPolyCurve path = BuildPath(*line); context && !path.curves.empty()) {
        const CPenSession pen(context.get(), GetBrush(line->colour)->GetFill(), GetLineStyle(line).get());
        context->PolyCurve(path);
    }
    return 0;
}

void EPSDriver::DrawShape(const T2DPolyCurve& shape, const CGDIBrush& brush, int fillMode) {
    const BorrowedBrush filled(context.get(), &brush);
    context->SetPolyFillMode(fillMode);
    context->PolyCurve(shape);
}

int EPSDriver::doPoly(const stPSDVPOLY* block) {
    if (!context)
        return 0;
    const T2DPolyCurve shape = BuildPath(*block);
    const int          mode  = ToFillMode(block->evenOdd);
    // Adjoining strips, each in a plain colour, are how many programs write a gradient. Such a
    // shape is handed to the collector; any other is drawn at once.
    const auto         strip = GradientStrips::Find(shape);
    // Called for its effect on lastBrush, which both branches use.
    GetBrush(block->colour);
    if (strip && !block->colour.ink) {
        // The callback can draw the shape as it stands. It holds copies of shape and brush,
        // because it may run after lastBrush has moved on to another colour.
        strips.Add(*strip, *lastBrush->GetFill()->GetLastColour(),
                   [this, shape, brush = lastBrush, mode] { DrawShape(shape, *brush, mode); });
    } else {
        // Strips collected earlier lie beneath this shape and have to be drawn first.
        strips.Flush();
        DrawShape(shape, *lastBrush, mode);
    }
    return 0;
}

int EPSDriver::doShade(const PSDVSHADE* shade) {
    T2DLtGeneral transform;
    CreateTransform(shade->matrix.data(), 1, 1, &transform);
    const Kernel::CPtr<CFillGradient> gradient = MakeGradient(shade->shading, transform);
    // Returns 1 without a context, for a type MakeGradient does not handle, or when neither a path
    // nor a clip gives an area to fill.
    if (!context || !gradient || (shade->points.empty() && clip.items.empty()))
        return 1;
    // The gradient's own stops go first, leaving just the two colours of the shading at its ends.
    gradient->Clear();
    gradient->Add(ToColour(shade->shading.from), 0);
    gradient->Add(ToColour(shade->shading.to), GradientEnd);

    const CBrushSession brush(context.get(), gradient.get(), nullptr);
    // As with PostScript's shfill, a shading without a path covers the current clip.
    if (shade->points.empty()) {
        for (const T2DOutline::Item& area : clip.items)
            context->PolyPolygon(area.polygons);
    } else {
        context->SetPolyFillMode(ToFillMode(shade->evenOdd));
        context->PolyCurve(BuildPath(*shade));
    }
    return 0;
}

} // namespace TovixGDI
