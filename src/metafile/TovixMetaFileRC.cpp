/*
 * Turns drawing calls into records of a metafile. Records go to the innermost open group, the last
 * in the list of groups; pushing a transform or a mesh opens a group inside it, and popping closes
 * that again. Pushed clip areas wait together in one outline until Add() or a change of group
 * writes them. Bounds are worked out late, when a group closes or the metafile is asked for. Once
 * the metafile is detached, records are dropped.
 */
#include "src/metafile/TovixMetaFileRC.h"

#include "src/attributes/FineLine.h"
#include "src/bitmaps/Bitmap.h"
#include "src/fills/pictures/FrameParams.h"
#include "src/metafile/AttributeCopies.h"
#include "src/metafile/DrawingRecords.h"
#include "src/metafile/StateRecords.h"
#include "src/render/DrawingSessions.h"

#include <algorithm>

namespace TovixGDI {

TovixMetaFileRC::TovixMetaFileRC(bool hostFlag) : CRenderContext(RC_ColourOrder::Bgr) {
    SetRasterDpi(96);
    SetDrawMode(RC_DrawMode::Preview);
    Create(std::make_unique<TovixMetaFileDevice>(*this));
    Init(); // what it pushes is not recorded: there is no metafile yet

    metafile = std::make_unique<TMetaFile>(hostFlag);
    copies   = std::make_unique<AttributeCopies>(*metafile);
    // The root is the first group and stays open. The list only points into the tree, which the
    // metafile owns.
    groups   = {&metafile->GetRecords()};
}

TovixMetaFileRC::~TovixMetaFileRC() = default;

// ---- The document

const TMetaFile* TovixMetaFileRC::GetMetaFile() const {
    // Only open groups are visited, as closed ones got their bounds when they were popped. The
    // innermost goes first, because the bounds of a group depend on those of the groups in it.
    if (std::exchange(boundsAreStale, false))
        for (auto group = groups.rbegin(); group != groups.rend(); ++group)
            (*group)->CalculateBounds();
    return metafile.get();
}

TMetaFile* TovixMetaFileRC::GetMetaFile() {
    std::as_const(*this).GetMetaFile();
    return metafile.get();
}

std::unique_ptr<TMetaFile> TovixMetaFileRC::DetachMetaFile() {
    // Called for its effect: the bounds must be current before the groups are forgotten. The
    // pointers and the copies belong to this metafile, so they go before it is handed over.
    GetMetaFile();
    groups.clear();
    copies = nullptr;
    return std::move(metafile);
}

void TovixMetaFileRC::SetDPI(int x, int y) {
    if (metafile)
        metafile->SetDPI(x, y);
    SetRasterDpi(x);
}

void TovixMetaFileRC::SetColourOrder(Kernel::ColourOrder::Type order) {
    if (metafile)
        metafile->SetColourOrder(order);
}

CRect TovixMetaFileRC::GetBBox() const { return metafile ? GetMetaFile()->GetBBox() : CRect(); }
CRect TovixMetaFileRC::GetBBox(int dpi) const { return metafile ? GetMetaFile()->GetBBox(dpi) : CRect(); }

void TovixMetaFileRC::Render(CRenderer* renderer) {
    CRenderContext::Render(renderer);
    // Called only to bring the bounds up to date after rendering.
    GetMetaFile();
}

void TovixMetaFileRC::Reset() {
    CRenderContext::Reset();
    regionAreas = 0;
    if (!metafile)
        return;
    metafile->Reset();
    // The inner groups went with the records, so their pointers must be dropped; the root remains.
    groups.resize(1);
}

T2DLtGeneral TovixMetaFileRC::GetRasterTransform() const {
    // Records use 1/72000 inch, so at 96 dpi one pixel is 750 units.
    return T2DLtScale(GetRasterDpi() / 72000.) + GetCurrentTransform();
}

// ---- Records

void TovixMetaFileRC::DoAddRecord(std::unique_ptr<TMetafileRecord> record) {
    if (!metafile)
        return;
    // What is current now is stored with the record, which is played when the context has long
    // moved on.
    if (record->HasBrushPen()) {
        record->brush                  = copies->Get(*CurrentBrush());
        record->pen                    = copies->Get(*CurrentPen());
        record->edge                   = copies->Get(*CurrentEdge());
        record->transparencyAttributes = copies->Get(CurrentTransparencyAttributes());
        record->fillMode               = GetPolyFillMode();
        record->fillUnclosedCurves     = IsFillUnclosedCurves();
    }
    groups.back()->AddRecord(std::move(record));
    boundsAreStale = true;
}

template <class Record, class... Arguments>
void TovixMetaFileRC::Add(const Arguments&... arguments) {
    // Waiting areas must come before the record that they clip. DoAddRecord() cannot see to this
    // itself, as CommitClipArea() calls it.
    CommitClipArea();
    DoAddRecord(std::make_unique<Record>(arguments...));
}

// What is pushed may be popped by a destructor, where lack of memory can only be noted.
template <class Step>
void TovixMetaFileRC::End(Step step) try {
    step();
} catch (const std::bad_alloc&) {
    OnError(RcError::DrawingFailed);
}

void TovixMetaFileRC::DoCurve(const T2DCurve& curve) {
    if (IsValidBrushOrPen())
        Add<TMRCurve>(curve);
}

void TovixMetaFileRC::DoPolyCurve(const T2DPolyCurve& curves) {
    if (IsValidBrushOrPen() && !curves.IsEmpty())
        Add<TMRPolyCurve>(curves);
}

void TovixMetaFileRC::DoPolygon(const T2DArrayPoint& points) {
    if (IsValidBrushOrPen())
        Add<TMRPolygon>(points);
}

void TovixMetaFileRC::DoPolyLine(const T2DArrayPoint& points) {
    if (IsValidBrushOrPen())
        Add<TMRPolyline>(points);
}

// Where a pen shows its overlaps, several lines stay one object. Only curves hold those open.
void TovixMetaFileRC::DoPolyPolyline(const T2DArrayPoint& points, const CArray<int>& counts) {
    if (counts.size() < 2 || !ShowsOverlaps(*CurrentPen())) {
        CRenderContext::DoPolyPolyline(points, counts);
        return;
    }
    T2DPolyCurve lines;
    // Each line becomes a curve of its own within one object, so the pen meets all of them at
    // once.
    T2DPolyPolygon(points, counts).ForEachPolygon([&](std::span<const CPoint> line) {
        lines.curves.emplace_back().AddPolyline(line.data(), int(line.size()));
    });
    // The pen alone is to draw. With a brush in force, the open lines could be filled as well;
    // both sessions last until the curves are recorded.
    const CBrushSession noBrush(this, *CGDIBrush::GetNull());
    const CEdgeSession  noEdge(this, *CGDIPen::GetNull());
    DoPolyCurve(lines);
}

void TovixMetaFileRC::DoPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    if (IsValidBrushOrPen())
        Add<TMRPolyPolygon>(points, counts);
}

void TovixMetaFileRC::PolyPolygon(const T2DArrayPoint& points, const CArray<int>* counts) {
    counts ? PolyPolygon(points, *counts) : Polygon(points);
}

void TovixMetaFileRC::DoDrawBitmap(const CBitmap* bitmap, const CRect& rect, const CString& name) {
    // After detaching there are no copies to ask, and Add() then drops the record.
    Add<TMRBitmap>(rect, metafile ? copies->GetPicture(bitmap) : nullptr, name);
}

// Borders and frames are recorded as pictures. On a page of coarser units than the recorder's own, these
// would have few pixels or none, so there they get up to one for each unit.
template <class Drawing>
void TovixMetaFileRC::DrawFineEnough(const CRect& rect, double thinnest, Drawing draw) {
    constexpr double thinnestBand = 8, ampleBand = 64, longestSide = 2048; // in pixels
    const int        dpi = GetRasterDpi();
    const AtScopeEnd restore([&] { SetRasterDpi(dpi); });

    const T2DLtScale scale = GetRasterTransform().GetScale();
    // The larger scale counts, so that a squeezed direction does not drive the resolution up.
    const double perUnit   = std::max(std::abs(scale.GetX()), std::abs(scale.GetY())); // one may be squeezed
    const double band      = perUnit * thinnest;
    const double side      = perUnit * std::max(std::abs(double(rect.right) - rect.left),
                                                std::abs(double(rect.bottom) - rect.top));
    // At 96 dpi and scale 1, a band of 1500 units is 2 pixels and a side of 72000 units is 96. The
    // limits are 32, 21.33 and 750; the least wins and gives 2048 dpi. A band or side of zero
    // divides to infinity and leaves the choice to the other limits.
    const double finer     = std::min({ampleBand / band, longestSide / side, 72000. / dpi});
    // Resolution is only ever raised, and only for bands under 8 pixels; ampler ones are drawn as
    // they are.
    if (band < thinnestBand && finer > 1)
        SetRasterDpi(RoundHalfUp(dpi * finer));
    draw();
}

void TovixMetaFileRC::DoDrawTiledBorder(const IPictureTube& tube, const CRect& rect, const float* sides,
                                        unsigned size, Texture::CTextureBase* texturer,
                                        RC_BorderFlags border) {
    DrawFineEnough(rect, size,
                   [&] { CRenderContext::DoDrawTiledBorder(tube, rect, sides, size, texturer, border); });
}

void TovixMetaFileRC::DoDrawTiledFrame(const CBitmap* picture, const CRect& rect, const CString& name,
                                       const CFrameParams& frame) {
    const double units = std::min(std::abs(frame.logicalUnits.GetX()), std::abs(frame.logicalUnits.GetY()));
    const double band = std::min(picture->Width(), picture->Height()) / 3. * units; // as of nine equal pieces
    DrawFineEnough(rect, band, [&] { CRenderContext::DoDrawTiledFrame(picture, rect, name, frame); });
}

void TovixMetaFileRC::PlayMetaFileFromHandle(const MetafileHandle& file, const CRect& rect,
                                             const CString& name, int leastLineWidth) {
    PlayToRecord(file, rect, name, leastLineWidth, GetRasterDpi());
}

bool TovixMetaFileRC::NeedVectorText(const CString&, const CWordArray* glyphs) const {
    // Given glyphs ask for vector text whatever the flag says.
    return (glyphs && !glyphs->empty()) || GetRCFlag(RC_Flags::VectorText);
}

bool TovixMetaFileRC::IsCoarse(const CRect& box) const { return HasFewUnits(box, 1000); }

void TovixMetaFileRC::ProcessTextOut(CPoint point, const CString& text, const CWordArray* glyphs,
                                     const CDWordArray* advances, const CRect& box, bool ansi) {
    Add<TMRText>(point, text, glyphs, advances, box, ansi, CurrentFont());
}

// ---- Groups. Clip areas that wait are in the units of the group that they were pushed in.

void TovixMetaFileRC::OpenGroup(std::unique_ptr<TMRTransform> group) {
    if (!metafile)
        return;
    CommitClipArea();
    // The pointer is taken before the tree becomes the owner. The group is added to its parent
    // first and only then becomes the one that receives records.
    TMRTransform* const opened = group.get();
    DoAddRecord(std::move(group));
    groups.push_back(opened);
}

void TovixMetaFileRC::PopTransformStack() {
    // Areas that still wait belong to the group about to close, so they are written before it
    // goes.
    End([&] { CommitClipArea(); });
    // The root is never closed, even by a pop too many.
    if (groups.size() < 2)
        return;
    // This is the last chance for its bounds, as GetMetaFile() visits only groups that are open.
    End([&] { groups.back()->CalculateBounds(); });
    groups.pop_back();
    boundsAreStale = true;
}

void TovixMetaFileRC::PushWorldTransform(const T2DLtGeneral& transform) {
    OpenGroup(std::make_unique<TMRTransform>(transform));
    CRenderContext::PushWorldTransform(transform);
}

// It takes the place of all that were pushed since the last mesh, and of their groups.
void TovixMetaFileRC::SetWorldTransform(const T2DLtGeneral& transform) {
    // With root, mesh, A and B open, B and A are closed and the mesh stays.
    while (groups.size() > 1 && !dynamic_cast<TMRMesh*>(groups.back()))
        PopTransformStack();
    CRenderContext::SetWorldTransform(transform);
}

T2DLtGeneral TovixMetaFileRC::PopWorldTransform() {
    if (GetWorldTransformStackSize() > 1) // the last one stays
        PopTransformStack();
    return CRenderContext::PopWorldTransform();
}

void TovixMetaFileRC::PushMesh(const T2DMesh_Net* mesh) {
    OpenGroup(std::make_unique<TMRMesh>(mesh));
    CRenderContext::PushMesh(mesh);
}

const T2DMesh_Net* TovixMetaFileRC::PopMesh() {
    PopTransformStack();
    return CRenderContext::PopMesh();
}

void TovixMetaFileRC::PushLayer(const RenderContextLayer& layer) {
    CRenderContext::PushLayer(layer);
    DoAddRecord(std::make_unique<TMRPushLayer>(layer, GetInverseTransform()));
}

void TovixMetaFileRC::PopLayer() {
    End([&] { DoAddRecord(std::make_unique<TMRPopLayer>()); });
    CRenderContext::PopLayer();
}

void TovixMetaFileRC::PushBlendBackground(const CRect& rect) {
    // The rectangle is taken back through the current transform, into the units of the open group.
    DoAddRecord(std::make_unique<TMRPushBlendBackground>(GetInverseTransform().ApplyTo(rect, false)));
}

void TovixMetaFileRC::PopBlendBackground(bool keep) {
    End([&] { DoAddRecord(std::make_unique<TMRPopBlendBackground>(keep)); });
}

void TovixMetaFileRC::PushReColour(const CColour* colour) {
    Add<TMRReColour>(colour);
    CRenderContext::PushReColour(colour);
}

const CColour* TovixMetaFileRC::PopReColour() {
    End([&] { Add<TMRReColour>(); });
    return CRenderContext::PopReColour();
}

// ---- Clips

void TovixMetaFileRC::PushClipArea(const T2DArrayPoint* points, const CArray<int>* counts,
                                   const ClipParameters* parameters) {
    if (!pendingClip)
        pendingClip = std::make_unique<TMRClipOutline>();

    // No points, and counts that cannot be trusted, hide everything, as on the other render contexts. An
    // outline without points would be read as a pop.
    T2DPolyPolygon area(CRect{});
    if (points && !points->empty() && (!counts || CountsFit(*points, *counts)))
        area = counts ? T2DPolyPolygon(*points, *counts) : T2DPolyPolygon(*points);
    // Asked before the area is moved from; as arguments of one call, the two would have no fixed
    // order.
    const bool closed = area.IsClosed();
    pendingClip->outline.Add(std::move(area), closed);
    // The lists of modes and feathers grow with the items, so that each index means the same area
    // in all three.
    pendingClip->fillModes.push_back(parameters ? parameters->fillMode : ALTERNATE);
    pendingClip->feathers.push_back(parameters ? parameters->feather : 0);
    ++pushedAreas;
}

// A record of clip areas holds polygons, and nobody knows yet how large it will be played. So curves are as
// fine as the area needs when it is shown across so many pixels, whatever its units are.
void TovixMetaFileRC::PushClipCurveArea(const T2DPolyCurve& curves, const ClipParameters* parameters) {
    constexpr double pixelsAcross = 2000, flatness = 0.25, coarsest = 10;
    const T2DDblRect box(curves.GetApproxBBox());
    const double     side  = std::max(box.right - box.left, box.bottom - box.top);
    // A side of 20000 units gives a pixel of 10 and a tolerance of 2.5; one of 200000 gives 100,
    // and the tolerance of 25 is cut to 10. The lower limit keeps curves without extent from
    // dividing by zero.
    const double     pixel = std::max(side / pixelsAcross, 1. / FineLine::perUnit);
    PushFlatClipArea(curves, T2DLtScale(1 / pixel), std::min(flatness * pixel, coarsest), parameters);
}

void TovixMetaFileRC::CommitClipArea() {
    // The move leaves nothing waiting, so a second call adds no record.
    if (pendingClip)
        DoAddRecord(std::move(pendingClip));
}

void TovixMetaFileRC::PopClipArea() {
    // Add() first writes the areas that wait, so a pop comes after the push that it undoes.
    End([&] { Add<TMRClipOutline>(); });
    // Pushed areas are counted off before those of the region. With one pushed over a region of
    // two, the first pop ends the pushed one and the second leaves one of the region. Neither
    // count falls below zero.
    int& open = pushedAreas > 0 ? pushedAreas : regionAreas;
    open      = std::max(open - 1, 0);
}

void TovixMetaFileRC::CleanClip() {
    // A record without items pops a single area, so a region of three takes three of them.
    for (; regionAreas > 0; --regionAreas)
        Add<TMRClipOutline>();
}

bool TovixMetaFileRC::SetClipRegion(const T2DOutline& outline, const CArray<int>& fillModes,
                                    const CArray<int>& feathers) {
    // The old region ends first; otherwise the new one would be pushed on top of it.
    CleanClip();
    if (!outline.items.empty()) // its record would be a pop
        Add<TMRClipOutline>(outline, fillModes, feathers);
    // Each item was pushed as an area, and CleanClip() must later pop just as many. An empty
    // outline leaves none.
    regionAreas = outline.GetSize();
    return true;
}

void TovixMetaFileRC::SetLogicalClipRect(const CRect& rect) {
    // Needed here because neither of the next steps need add a record: there may be no region, and
    // the rectangle may be empty.
    CommitClipArea();
    CleanClip();
    // An empty rectangle ends the region and sets no new limit.
    if (!rect.IsRectEmpty())
        Add<TMRClipRect>(rect);
}

} // namespace TovixGDI
