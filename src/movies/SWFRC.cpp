/*
 * Turns drawing calls into a Flash movie through a writer and a device that Create sets up, so
 * Create has to succeed before anything is drawn. What is drawn ends up in sprites, which the
 * placements name together with their motion. EndAnimationFrame walks through the frames, works
 * out a pose for the placements and writes what differs from the record of the stage, which
 * outlasts the call. WriteFile comes last and closes the movie. Drawing also has to choose between
 * blending in the player and flattening beforehand, which depends on whether the page or a
 * separate object is being drawn.
 */
#include "src/movies/SWFRC.h"

#include "platform/base/Host.h"
#include "platform/base/Text.h"
#include "platform/base/TextIds.h"
#include "platform/base/Verify.h"
#include "platform/common/Progress.h"
#include "platform/gdi/DeviceContext.h"
#include "src/attributes/Brush.h"
#include "src/attributes/Pen.h"
#include "src/lines/LineStyleChain.h"
#include "src/lines/LineStyleDashed.h"
#include "src/lines/LineStyleSolid.h"
#include "src/movies/ExportSteps.h"
#include "src/render/DrawingSessions.h"
#include "src/strokes/LineStyleStroke.h"

#include <algorithm>
#include <optional>

namespace TovixGDI {

namespace {

// Rotations are hundredths of a degree; they are divided by 100 just before they go to the writer.
constexpr int fullTurn = 36000;

// The share runs from 0 at the first frame towards 1, so a motion from 1000 to 5000 is at 2000 for
// a share of 0.25.
double GetTime(const MotionTransform& motion, double share) {
    return Between(motion.startTime, motion.endTime, share);
}

// Where an animation ID stands in the host's list
struct Depths {
    int first, last;
};

// An ID may stand in the list several times: {7, 9, 7} gives 7 the depths 0 to 2 and 9 just depth
// 1. Morphs count up from the first depth, other objects take the last. A null list gives an empty
// map, and then no object is placed.
std::unordered_map<int, Depths> FindDepths(const CArray<int>* ids) {
    std::unordered_map<int, Depths> depths;
    for (int depth = 0; ids && depth < std::ssize(*ids); ++depth)
        depths.try_emplace((*ids)[depth], depth, depth).first->second.last = depth;
    return depths;
}

bool IsFlat(const CAttributeBundle& paint) {
    const CFill& transparency = *paint.GetTransparency();
    return paint.GetFill()->IsSolid() && (transparency.IsNone() || transparency.IsSolid());
}

// Of what is solid the device writes only the fill's own alpha.
template <class Paint>
const Paint* FoldOpacity(const Paint* paint, Kernel::CPtr<Paint>& folded) {
    // A gradient or a transparency that varies cannot be folded into one alpha, so such a paint
    // goes on as it is, without a copy.
    if (!IsFlat(*paint) || paint->GetTransparency()->IsNone())
        return paint;
    const Kernel::CPtr<CFill> fill = paint->GetFill()->Clone();
    // The two opacities multiply: an alpha of 200 under a level of 51 becomes 200 * 51 / 255 = 40.
    fill->SetAlpha(BYTE(MulDiv(fill->GetAlpha(), GetFlatLevel(*paint->GetTransparency()), 255)));
    // The copy is held by the caller's pointer, which keeps it alive after the return. Its
    // transparency is taken off below, or the opacity would count twice.
    folded = paint->Clone();
    folded->SetFill(fill.get());
    folded->SetTransparency(nullptr);
    return folded.get();
}

} // namespace

// The list of IDs is kept as a pointer and read again at each EndAnimationFrame, so it must live
// until the last of these calls.
CSWFRC::CSWFRC(CSWFExporter* writer, const CArray<int>* animationIDs, const CRect& rect,
               double framesPerSecond, COLORREF background, bool transparent, SWFVersion version,
               int imageSetting)
    : CMotionRC(rect), writer(writer), animationIDs(animationIDs), background(background),
      transparent(transparent), version(version), imageSetting(imageSetting),
      memoryDC(std::make_unique<CDC>()) {
    rate = framesPerSecond;
    CCompositeRC::SetPDFSettings(&settings);
}

CSWFRC::~CSWFRC() = default;

bool CSWFRC::Create() {
    if (!TC_VERIFY(writer))
        return false;
    constexpr int twip = CSWFDevice::unitsPerTwip, pixel = CSWFDevice::unitsPerPixel;
    const CRect   frame(0, 0, page.Width() / twip, page.Height() / twip);
    // Too small a page is reported but still exported. Someone who passes 800 as if it were pixels
    // gets a stage 1 pixel wide.
    if (!page.IsRectEmpty() && std::min(page.Width(), page.Height()) < 3 * pixel)
        TCTraceError(FormatA("A movie has only %d x %d pixels: its units are 740ths of one",
                             page.Width() / pixel, page.Height() / pixel));
    // The division above drops what is less than a twip, so the scale is taken from the two
    // rectangles and the page still fills the stage exactly.
    toTwips  = T2DLtGeneral(frame, page);
    toPixels = toTwips + T2DLtScale(double(twip) / pixel); // the stage's, or pictures would be blurred

    writer->BeginMovie(0, 0, frame.Width(), frame.Height(), 0, float(rate), version);
    writer->BackgroundMode(transparent);
    // A COLORREF holds red in its lowest byte, then green, then blue.
    if (!transparent)
        writer->SetBackgroundColor(BYTE(background), BYTE(background >> 8), BYTE(background >> 16));
    // Players read compressed movies from version 6 on, and other versions than this one are at
    // least 6.
    if (version != SWFVersion4)
        writer->Compressed(true);

    // The device takes both transforms and the version here, so these must be settled before it is
    // made.
    if (!Create(std::make_unique<CSWFDevice>(this, writer, toTwips, toPixels, version, imageSetting)))
        return false;
    GetMotionDevice()->SetPolyFillMode(GetPolyFillMode());
    AttachDeviceDC(memoryDC.get());
    SetDeviceClipRect({-INT32_MAX, -INT32_MAX, INT32_MAX, INT32_MAX});
    return true;
}

// The sound starts with the frame that is written next, so this belongs before the first
// EndAnimationFrame if it is to play from the beginning. A file that cannot be added costs a
// warning, not the movie.
void CSWFRC::PlayBackgroundSound(const CString& file) {
    if (const int sound = writer->AddSoundFromFileName(file); sound >= 0)
        writer->StartSound(sound);
    else
        OutputWarning(CannotInclude(file));
}

// The writer judges by what it has been given so far, so the answer counts only once everything is
// added. Each call that finds too much for version 4 shows the message again.
bool CSWFRC::HasFailed() {
    if (version != SWFVersion4 || writer->MinVersionSupported() < 5)
        return false;
    AfxMessageBox(LoadLocalisedString(TextId::TooNewForMovie));
    return true;
}

void CSWFRC::WriteFile(const TCFileName& file) {
    const auto isShape = [](const MotionPlacement& each) { return each.kind != MotionPlacement::Camera; };
    // A stopped export leaves its placements behind, as EndAnimationFrame returns before it clears
    // them, so they are no error then. A camera alone draws nothing and does not count either.
    if (!stopped &&
        ((GetDevice() && GetMotionDevice()->HasOpenObject()) || std::ranges::any_of(placements, isShape))) {
        TCTraceError("A movie lacks what was drawn after its last EndObject or EndAnimationFrame");
        KeepError(RcError::DrawingFailed);
    }
    // The file is written even after the error above, with the frames that were finished.
    writer->EndMovie();
    writer->SaveToFile(file);
}

// ---- Drawing

void CSWFRC::Render(CRenderer* renderer) {
    // The old value comes back at the end, so a render nested in an object's drawing does not
    // leave the object marked as page.
    const AtScopeEnd restore([&, outer = std::exchange(isPage, true)] { isPage = outer; });
    CMotionRC::Render(renderer);
}

// An object becomes a sprite that can move over other things, so what lies beneath it is not known
// and its blend modes are not flattened.
void CSWFRC::StartObject() {
    isPage = false;
    CMotionRC::StartObject();
}

// What a movie cannot blend, if all that lies beneath is known. The objects of a chain, which are one picture
// there, blend with each other.
bool CSWFRC::FlattensBlendMode(Fill::BlendMode mode) const {
    const bool chained =
        IsValidPen() && CurrentPen()->GetBlendMode() != Fill::Normal && IsLaidByPoints(*LineStyle());
    if (mode == Fill::Normal || !isPage || (writer->HasBlendMode(mode) && !chained))
        return false;
    // Nothing from before may lie beneath. Then the ground has to be whole, or the stage opaque
    // and white, so that gaps have a known colour too. A transparent or coloured stage with a
    // ground that is not whole leaves the blending to the writer.
    const Ground ground = GetGround();
    return !ground.isFromBefore && (ground.isWhole || (!transparent && background == RGB(255, 255, 255)));
}

// Of the stage. The device drops what is narrower than 2 pixels, and a thin dashed rule would be.
CRect CSWFRC::GetPixels(const CRect& onDevice) const {
    // Rounded outwards and widened to the right and downwards: 10.2 to 10.9 becomes 10 to 11, then
    // 10 to 12.
    CRect pixels  = toPixels.ApplyToDRect(onDevice).RoundOut();
    pixels.right  = std::max(pixels.right, pixels.left + 2);
    pixels.bottom = std::max(pixels.bottom, pixels.top + 2);
    return pixels;
}

// An empty rectangle has to be let through first, or GetPixels would make it 2 pixels wide and
// high.
CRect CSWFRC::AlignToPixels(const CRect& onDevice) const {
    return onDevice.IsRectEmpty() ? onDevice : toPixels.GetInverse().ApplyTo(GetPixels(onDevice), false);
}

// This rounds with GetPixels as AlignToPixels does, so that a bitmap of this size matches its
// aligned rectangle pixel for pixel and is not resampled.
CSize CSWFRC::GetTransparentBitmapSize(const CRect& rect, double) const {
    return GetPixels(GetCurrentTransform().ApplyToMaxRect(rect)).Size();
}

// The number counts for each side, so 3 gives an area 7 stages wide and 50 one of 101. The product
// is made in 64 bits and clamped, since 50 times a large page can exceed an int.
CRect CSWFRC::GetStageAnd(int stagesBeside) const {
    const auto beside = [&](int length) { return Clamp<int>(int64_t(stagesBeside) * length); };
    CRect      around = page;
    around.InflateRect(beside(page.Width()), beside(page.Height()));
    return around;
}

// An object may move onto the stage later, and the camera back from it: credits and panoramas come from far.
// But what runs far off in all directions would cost endless dashes, and a bitmap many times the stage.
CRect CSWFRC::GetDeviceClipRect() const { return GetStageAnd(50); }
CRect CSWFRC::GetShownArea() const { return GetStageAnd(3); }

PictureLimit CSWFRC::GetPictureLimit() const { return playersLimit; }

void CSWFRC::PushClipArea(const T2DArrayPoint* points, const CArray<int>* counts,
                          const ClipParameters* parameters) {
    if (!GetDevice())
        return;
    // Without points, or with counts that do not fit them, the outline stays empty but is pushed
    // all the same, so each call made with a device pushes one area.
    T2DPolyCurve outline;
    if (points && !points->empty() && TC_VERIFY(!counts || CountsFit(*points, *counts))) {
        const T2DPolyPolygon area = ProcessClipArea(points, counts);
        outline.AddCurves(area.points, &area.counts);
    }
    // ProcessClipArea has already warped the points; without this session the push would warp them
    // a second time.
    const UnwarpedSession bentAlready(*this);
    PushClipCurveArea(outline, parameters);
}

// A movie can number 65,535 shapes, of which each object of a chain would be one or more.
RoadRules CSWFRC::GetRoadRules(bool isCurve) const {
    RoadRules rules       = isCurve ? contextCurves : contextPolygons;
    rules.clearOutlines   = !HasPaperTexture();
    rules.chainsAsPicture = true;
    return rules;
}

// Brush and pen have holders of their own, so folding one leaves the other's copy in place while
// both are in use.
const CGDIBrush* CSWFRC::GetBrushForDevice(const CGDIBrush* brush) { return FoldOpacity(brush, foldedBrush); }
const CGDIPen*   CSWFRC::GetPenForDevice(const CGDIPen* pen) { return FoldOpacity(pen, foldedPen); }

void CSWFRC::DoPolyCurve(const T2DPolyCurve& curve) {
    AddCoverage(curve.GetBBox());
    if (curve.IsEmpty() || IsFlattened(*CurrentBrush()) || IsFlattened(*CurrentPen()))
        return CMotionRC::DoPolyCurve(curve);
    const CLineStyle& style = *CurrentPen()->GetLineStyle();
    const bool        blends =
        CurrentBrush()->GetBlendMode() != Fill::Normal || CurrentPen()->GetBlendMode() != Fill::Normal;
    // Fill and line may have different modes. Each inner call has a null pen or a null brush,
    // fails this test and so ends the recursion.
    if (blends && IsValidBrush() && IsValidPen()) { // each is blended as a shape of its own
        const auto fill = [&] {
            const CPenSession noPen(this, *CGDIPen::GetNull());
            DoPolyCurve(curve);
        };
        const auto line = [&] {
            const CBrushSession         noBrush(this, *CGDIBrush::GetNull());
            std::optional<CEdgeSession> noEdge; // with one, holes run the other way round, and their pictures
            if (!IsLaidByPoints(style) && !IsPaintedIntoBitmap(style))
                noEdge.emplace(this, *CGDIPen::GetNull());
            DoPolyCurve(curve);
        };
        // What is drawn later lies on top: with the pen first, the fill covers the inner half of
        // the line.
        IsDrawFirstPen() ? (line(), fill()) : (fill(), line());
    } else if ((!style.IsStroke() && !style.HasValidPressureProfile() && !IsLaidByPoints(style)) ||
               (blends && IsStrokeOfShapes(style))) {
        // Plain lines, and blended strokes made of shapes, can stay vectors. Other strokes,
        // pressure profiles and styles laid by points go through DrawAsAlpha instead.
        CMotionRC::DoPolyCurve(curve);
    } else {
        DrawAsAlpha(curve);
    }
}

void CSWFRC::DoDrawBitmapResource(const IPictureResource& resource, const CBitmap& bitmap,
                                  const CRect& rect) {
    const CPenSession     noPen(this, *CGDIPen::GetNull()); // which would have a say in what is flattened
    const Fill::BlendMode blend = CurrentBrush()->GetBlendMode();
    if (IsMeshApplied() || HasEdge() || rect.Width() == 0 || rect.Height() == 0)
        return CMotionRC::DoDrawBitmapResource(resource, bitmap, rect);
    AddCoverage(rect);
    const bool isThin = bitmap.Width() == 1 || bitmap.Height() == 1; // the device would drop it
    if (isThin || (!GetRCFlag(RC_Flags::IgnoreBlendModes) && FlattensBlendMode(blend)))
        DrawBitmapAsFill(bitmap, rect);
    else if (CCompositeDevice* const device = GetCompositeDevice()) {
        // The device blends the finished picture, so the flag keeps the mode from being applied
        // while the picture is being made. Both are put back afterwards, or the next picture would
        // inherit the mode.
        device->SetPictureBlendMode(blend);
        const bool       ignores = SetRCFlag(RC_Flags::IgnoreBlendModes, true); // until it is on the stage
        const AtScopeEnd restore([&] {
            SetRCFlag(RC_Flags::IgnoreBlendModes, ignores);
            device->SetPictureBlendMode(Fill::Normal);
        });
        DrawWithAlphaTransparency(&resource, rect);
    }
}

// ---- Where an object is

double CSWFRC::Tween(const MotionTransform& motion, double time, FlashTweenEnvelope envelope, double start,
                     double end) {
    // Equal ends skip the arithmetic, so a value that does not change stays exactly the same in
    // every frame and PositionPlacedSprite can recognise an unchanged pose.
    return start == end ? start : Between(start, end, GetTweenPosition(motion, time, envelope));
}

int CSWFRC::GetRotation(const MotionTransform& motion, double time, double pathAngle) {
    constexpr double     degreesPerRadian = 57.29582790879778;
    const CTweenOptions& options          = motion.tweenOptions;
    // The path's direction replaces the end rotation, which is ignored here. A quarter turn of the
    // path, about 1.5708 radians, adds 9000.
    if (options.GetPathRotate())
        return SaturatedSum(motion.startRotation, ToInt(pathAngle * degreesPerRadian * 100));

    // The remainder can be negative in C++, hence the added turn. From 1000 to 35000 it is 34000
    // ahead and 2000 back; with automatic rotation the shorter way back wins and ends at -1000,
    // the same angle as 35000. Equal angles give 0 both ways, so there is no turn even if
    // clockwise is set.
    const int ahead =
        int(((int64_t(motion.endRotation) - motion.startRotation) % fullTurn + fullTurn) % fullTurn);
    const int  back      = (fullTurn - ahead) % fullTurn;
    const bool clockwise = (options.GetAutoRotation() && back < ahead) || options.GetClockwise();
    return SaturatedSum(motion.startRotation, ToInt(Tween(motion, time, CTweenOptions::Envelope_Rotation, 0,
                                                          clockwise ? -back : ahead)));
}

auto CSWFRC::GetPose(const MotionTransform& motion, double share) -> Pose {
    using enum FlashTweenEnvelope;
    const double time = GetTime(motion, share);
    Pose         pose;
    // The placement adds to the colours the sprite was drawn with, so what counts is the distance
    // from the base colour. A base of 100 and an end of 40 give -60. Red, green and blue follow
    // from shifts of 0, 8 and 16 bits.
    for (int i = 0; i < 3; ++i) {
        const auto level = [&](const CRGBColour& colour) { return BYTE(colour.GetUntintedRGB() >> 8 * i); };
        const int  base  = level(motion.baseColour);
        pose.colour[i]   = ToInt(Tween(motion, time, Envelope_Colour, level(motion.startColour) - base,
                                       level(motion.endColour) - base));
    }
    pose.colour[3] =
        ToInt(Tween(motion, time, Envelope_Alpha, motion.startColour.GetAlpha() - CColour::opaque,
                    motion.endColour.GetAlpha() - CColour::opaque));

    double       angle    = 0;
    const CPoint location = GetMotionCurveLocation(motion, &angle, time);
    pose.scaleX           = Tween(motion, time, Envelope_Scale, motion.startScaleX, motion.endScaleX);
    pose.scaleY           = Tween(motion, time, Envelope_Scale, motion.startScaleY, motion.endScaleY);
    pose.skew             = Tween(motion, time, Envelope_Skew, motion.startSkew, motion.endSkew);
    pose.rotation         = GetRotation(motion, time, angle);

    // The order is that of the writer's matrix, without the move. The pose is captured by
    // reference, so the later call for the page's corner uses the scale and rotation as the camera
    // has left them.
    const auto deform = [&](CPoint point) {
        point = T2DLtShearX(pose.skew).ApplyTo(T2DLtScale(pose.scaleX, pose.scaleY).ApplyTo(point));
        return T2DLtRotate(pose.rotation).ApplyTo(point) - CPoint();
    };
    // The anchor has to land on the path. With an anchor at 100, a scale of 2 and a location of
    // 500, the move is 500 - 200 = 300.
    pose.move = location - deform({motion.anchorX, motion.anchorY});
    if (motion.tweenOptions.GetObeyCamera())
        LookThroughCamera(pose, share);

    // Shapes are stored relative to the page's corner already.
    pose.move = toTwips.ApplyTo(pose.move + deform(page.TopLeft()));
    // The shear above works on heights already scaled, the writer's on unscaled ones: a skew of
    // 0.5 at a scale of 2 becomes 1. This must follow the last use of deform, which needs the old
    // value.
    pose.skew *= pose.scaleY;
    return pose;
}

// Moves the object the opposite way to the camera, on a stage that itself stands still.
void CSWFRC::LookThroughCamera(Pose& pose, double share) {
    const double time = GetTime(camera, share);
    const auto   zoom = [&](double start, double end, double ofFrame) {
        const double factor = Tween(camera, time, CTweenOptions::Envelope_Scale, start, end) * ofFrame;
        // The zoom is a divisor below, so a camera frame without size counts as unscaled.
        return factor == 0 ? 1 : factor;
    };
    const double zoomX = zoom(camera.startScaleX, camera.endScaleX, cameraFrame.GetScale().GetX());
    const double zoomY = zoom(camera.startScaleY, camera.endScaleY, cameraFrame.GetScale().GetY());

    double       angle    = 0;
    const CPoint centre   = GetMotionCurveLocation(camera, &angle, time);
    const int    rotation = GetRotation(camera, time, angle);
    const CPoint turned = centre + T2DLtRotate(SaturatedDifference(0, rotation)).ApplyTo(pose.move - centre);

    // What lies at the camera's centre comes to the middle of the page. On a page from 0 to 1000
    // with a factor of 0.5 and the centre at 400, the corner is 150, and 400 is seen at 800 - 300
    // = 500.
    const auto seen = [](int place, int middle, int pageStart, int pageLength, double factor) {
        const int64_t corner = middle - (2 * int64_t(pageStart) + ToInt(pageLength * factor)) / 2;
        return SaturatedDifference(ToInt(place / factor), ToInt(double(corner) / factor));
    };
    pose.move = {seen(turned.x, centre.x, page.left, page.Width(), zoomX),
                 seen(turned.y, centre.y, page.top, page.Height(), zoomY)};
    // The factor is the size of the camera's frame, so half the size shows things twice as large.
    pose.scaleX /= zoomX;
    pose.scaleY /= zoomY;
    pose.rotation = SaturatedDifference(pose.rotation, rotation);
}

// ---- Frames

void CSWFRC::PositionPlacedSprite(const MotionPlacement& placement, int sprite, int depth, double share) {
    const bool    isMorph = placement.kind == MotionPlacement::Morph;
    const Pose    pose    = GetPose(placement.transform, share);
    // The new entry also marks the depth as used in this frame, so it must be stored even when
    // nothing is written, or the sprite would be removed.
    const OnStage before  = std::exchange(stage[depth], {sprite, pose});
    const bool    moves   = before.sprite == sprite;
    if (moves && before.pose == pose)
        return;

    // This makes the placement current, and the PLACE_ calls below act on it. An unchanged pose
    // needs none of them, since a player keeps what stands at a depth from frame to frame.
    writer->PlaceSprite(sprite, depth);
    if (!isMorph && !usedDepths.insert(depth).second)
        writer->PLACE_AutoRemoveDepth(true);
    writer->PLACE_TransformColor(0, pose.colour[0], pose.colour[1], pose.colour[2], true, pose.colour[3]);
    writer->PLACE_SetScale(float(pose.scaleX), float(pose.scaleY));
    writer->PLACE_SetSkew(float(pose.skew), 0);
    writer->PLACE_SetRotate(float(pose.rotation / 100.0));
    writer->PLACE_SetTranslate(pose.move.x, pose.move.y);
    // A moved instance keeps its name and mask, so these are written only when a sprite arrives at
    // the depth.
    if (moves)
        return;
    writer->PLACE_Name(placement.name);
    if (placement.maskDepth != -1)
        writer->PLACE_ClipDepth(placement.maskDepth);
}

// Record and movie change together here; a removal written elsewhere would leave a stale entry,
// and a later placement at that depth could be skipped as unchanged.
void CSWFRC::RemoveFromStage(bool (*leaves)(const OnStage&)) {
    std::erase_if(stage, [&](const auto& entry) {
        if (!leaves(entry.second))
            return false;
        writer->RemoveObject(entry.first);
        return true;
    });
}

void CSWFRC::EndAnimationFrame(TCProgress* progress, bool single, int frames, bool stopAtLast,
                               bool stopAtFirst) {
    constexpr int mostFrames = 65535; // that a movie counts
    const int     count      = single ? 1 : frames;
    if (count > mostFrames) {
        TCTraceError(FormatA("A movie cannot hold %d frames", count));
        return OnError(RcError::DrawingFailed);
    }
    const auto depths = FindDepths(animationIDs);

    std::unordered_map<int, int> stepDepths; // of morphs, by sprite
    if (progress)
        progress->SetRange(0, count, 1, false);

    for (int frame = 0; frame < count; ++frame) {
        if (stopped)
            return;
        if (progress)
            progress->SetPos(frame);
        // Cleared for everything first; whatever is placed again below gets a fresh entry, and the
        // rest is removed before the frame is shown.
        for (auto& entry : stage)
            entry.second.inThisFrame = false;

        for (const MotionPlacement& placement : placements) {
            if (stopped)
                return;
            const CArray<int>& sprites = placement.spriteIDs;
            const auto         found   = depths.find(placement.animationID);
            // The last frame of 4 has a share of 0.75: the end of the motion is not reached here
            // but left to the frame that follows.
            const double       share   = double(frame) / count;
            if (placement.kind == MotionPlacement::Camera) {
                // Objects that come earlier in the list are still seen through the previous
                // camera, so a camera has to precede what it films.
                camera = placement.transform;
            } else if (found == depths.end() || sprites.empty()) {
                if (frame == 0 && placement.animationID == 0)
                    TCTraceError("A movie lacks an object that got no ID from SetAnimationInfo");
                continue;
            } else if (placement.kind == MotionPlacement::Morph) {
                const int lastStep       = int(sprites.size()) - 1;
                // With 3 sprites and 5 frames the morph shows sprites 0, 1, 2, 2, 2, so the final
                // shape holds.
                const int sprite         = sprites[std::min(frame, lastStep)];
                const auto [step, isNew] = stepDepths.try_emplace(sprite);
                // A new sprite gets the next depth after those its animation ID has used, in
                // earlier calls too. If the first depth is 4, three steps take 4, 5 and 6, and a
                // later morph goes on at 7.
                if (isNew)
                    step->second = found->second.first + morphSteps[placement.animationID]++;
                PositionPlacedSprite(placement, sprite, step->second, share);
                // Set after the placing, which replaces the entry. The next step stands at another
                // depth, so this one must go after its frame; a final shape that holds goes after
                // the last frame.
                stage[step->second].isForOneFrame = frame < lastStep || frame == count - 1;
            } else {
                PositionPlacedSprite(placement, sprites[0], found->second.last, share);
            }
        }
        RemoveFromStage([](const OnStage& shown) { return !shown.inThisFrame; });

        CString script = (frame == count - 1 && stopAtLast) || (frame == 0 && stopAtFirst) ? u"stop();" : u"";
        // These actions still run in a frame that stops, since stop() halts the timeline and not
        // the script.
        if (frame == 0)
            script += ExpandSnippet(frameActions, *writer);
        if (!script.empty())
            writer->SetFrameActions(CompileScript(script, *writer, GetDevice()));
        // This closes the frame: its script and removals must be written before, while those for
        // one-frame shapes come after and so take effect in the next.
        writer->ShowFrame(1);
        RemoveFromStage([](const OnStage& shown) { return shown.isForOneFrame; });
    }
    // The stage is kept, so an object that goes on unchanged in the next call is not placed again.
    placements.clear();
}

} // namespace TovixGDI
