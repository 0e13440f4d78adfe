/*
 * Draws a recorded tree, or one node of it, onto a target. Large areas of a bitmap are cut into
 * stripes that threads claim from one counter, each thread with its own render target attached to
 * the same bitmap; other areas are replayed once, on the target itself. Both ways end in Replay,
 * which clips the target and hands the visitor the same area in recorded pixels.
 */
#include "src/rendertree/TiledReplay.h"

#include "platform/common/Bands.h"
#include "platform/geometry/Line.h"
#include "src/colour/GDIColourTransform.h"
#include "src/rendertarget/BitmapRenderTarget.h"
#include "src/rendertree/RenderTargetRenderTreeVisitor.h"
#include "src/rendertree/RenderTree.h"

#include <algorithm>
#include <atomic>
#include <mutex>

namespace TovixGDI {
namespace {

constexpr int64_t leastPixelsToShare = 4096;
constexpr int     leastStripeHeight  = 32;

// What a replay is to draw. withBelow counts only together with a node, since without one the
// whole tree is visited.
struct Wanted {
    const RenderTree& tree;
    const TreeNode*   node      = nullptr; // null: all
    bool              withBelow = false, hiddenLayers = true;
};

void Replay(IRenderTarget& target, CRect area, const Wanted& wanted, AbortFlag* flag) {
    const RenderTree& tree = wanted.tree;
    // The clip is set from the exact area before the area may grow, so the extra pixel widens only
    // what the visitor considers and not what a stripe may paint.
    target.SetDeviceClipRect(area);
    const T2DLtGeneral view = target.GetViewTransform();
    if (view != tree.GetViewTransform())
        area.InflateRect(1, 1); // the margin of the boxes may be less than one of these pixels
    RenderTargetRenderTreeVisitor visitor(target, tree.ToRecordedPixels(area, view), flag);
    visitor.SetShowHiddenLayers(wanted.hiddenLayers);
    visitor.SetKeepColours(wanted.node);
    if (!wanted.node)
        visitor.VisitTree(&tree);
    else if (wanted.withBelow)
        visitor.VisitWithBelow(wanted.node);
    else
        visitor.VisitWithParents(wanted.node);
}

// What a replay changes is put back at the end of the scope.
class KeptState {
public:
    // The members have read the target before this body runs, so they hold its state from before
    // the push. The view is set again after the push, so that the replay starts from the caller's
    // view.
    explicit KeptState(IRenderTarget& target)
        : target(target), bitmapTarget(dynamic_cast<BitmapRenderTarget*>(&target)) {
        if (bitmapTarget) {
            const T2DLtGeneral view = target.GetViewTransform();
            bitmapTarget->PushTransformStack();
            target.SetViewTransform(view);
        }
    }

    // Runs on every way out of the scope, an exception included. A bitmap target gets its
    // transforms back from its stack, another target from the saved world transform.
    ~KeptState() {
        if (bitmapTarget)
            bitmapTarget->PopTransformStack();
        else
            target.SetWorldTransform(world);
        target.SetDeviceClipRect(clip);
        target.SetPolygonFillMode(fillMode);
        target.SetIntensityGamma(gamma);
        target.SetTextOutputQuality(quality);
        target.SetDrawTextAsVector(asVector);
        target.SetFillUnclosedCurves(fillUnclosed);
        target.SetSupressBrush(noBrush);
        target.SetSupressPen(noPen);
        target.SetColourTransform(colours.get());
    }

private:
    IRenderTarget&            target;
    BitmapRenderTarget* const bitmapTarget;

    const T2DLtGeneral                  world    = target.GetWorldTransform();
    const CRect                         clip     = target.GetDeviceClipRect();
    const RenderTargetFillMode::Type    fillMode = target.GetPolygonFillMode();
    const double                        gamma    = target.GetIntensityGamma();
    const RenderTargetTextQuality::Type quality  = target.GetTextOutputQuality();
    const bool asVector = target.IsDrawTextAsVector(), fillUnclosed = target.IsFillUnclosedCurves();
    const bool noBrush = target.HasSupressedBrush(), noPen = target.HasSupressedPen();
    const Kernel::CPtr<const CGDIColourTransform> colours = target.GetColourTransform();
};

// Two stripes for each thread, handed out one by one: who has had a cheap one takes the next.
void ReplayInStripes(BitmapRenderTarget& destination, const CRect& area, const Wanted& wanted,
                     AbortFlag* flag) {
    const int          threads = bands::GetMostThreads();
    std::vector<CRect> stripes;
    // With 4 threads, 200 rows ask for 200 / 32 = 6 stripes, and 1000 rows stop at 8. Fewer than
    // 32 rows divide to 0, which the lower bound lifts to 1.
    T2DGeometry::GetTilesByCount(
        &stripes, area, 1, threads == 1 ? 1 : std::clamp(area.Height() / leastStripeHeight, 1, 2 * threads));

    std::atomic<size_t> next = 0;
    std::mutex          mutex;
    ParallelFor(std::min(threads, int(stripes.size())), [&](int) {
        // A stripe is claimed before the worker is built, so a thread that comes too late leaves
        // without setting one up.
        size_t stripe = next++;
        if (stripe >= stripes.size())
            return;
        // The worker must draw as the destination would. A setting that affects pixels has to be
        // carried over here too, or large areas will look different from small ones.
        BitmapRenderTarget worker;
        worker.SetBackdropMode(destination.GetBackdropBlendMode());
        worker.Attach(destination.GetBitmap(), destination.GetAlphaFormat());
        worker.SetClipRectsFrom(&destination);
        worker.SetMultithreadedDrawHint(false);
        worker.SetColourTransform(destination.GetColourTransform());
        worker.SetAllowSubsampled(destination.AllowSubsampled());
        worker.SetDrawMode(destination.GetDrawMode());
        worker.SetGlyphRunsEnabled(destination.GetGlyphRunsEnabled());
        worker.SetViewTransform(destination.GetViewTransform());
        for (; stripe < stripes.size(); stripe = next++)
            Replay(worker, stripes[stripe], wanted, flag);
        // The stripes are drawn without a lock; it is needed only here, where all workers write to
        // the one destination.
        const std::lock_guard lock(mutex);
        destination.TakeFaults(worker);
    });
}

} // namespace

void DrawRenderTreeInArea(IRenderTarget* target, const CRect& area, const RenderTree* tree, AbortFlag* flag) {
    if (!target || !tree || area.IsRectEmpty())
        return;
    auto* const bitmapTarget = dynamic_cast<BitmapRenderTarget*>(target);
    if (bitmapTarget && bitmapTarget->GetBitmap()) {
        // Only the part inside the bitmap counts for the choice: 64 by 64 visible pixels make 4096
        // and are just enough for stripes.
        const CRect shown = Intersection(area, CRect(CPoint(), bitmapTarget->GetBitmap()->Size()));
        if (int64_t(shown.Width()) * shown.Height() >= leastPixelsToShare)
            return ReplayInStripes(*bitmapTarget, shown, {*tree}, flag);
    }
    const KeptState kept(*target);
    Replay(*target, area, {*tree}, flag);
}

void DrawTreeNode(BitmapRenderTarget& target, const TreeNode& node, bool withBelow, bool hiddenLayers,
                  AbortFlag* flag) {
    const CRect  whole(CPoint(), target.GetBitmap()->Size());
    // The node must already hang from the root of a tree, because the answer of GetTree is used
    // without a test.
    const Wanted wanted{*node.GetTree(), &node, withBelow, hiddenLayers};
    // The limit is 65536 pixels, such as 256 by 256.
    if (int64_t(whole.Width()) * whole.Height() >= 16 * leastPixelsToShare) // each stripe walks the page
        ReplayInStripes(target, whole, wanted, flag);
    else
        Replay(target, whole, wanted, flag);
}

} // namespace TovixGDI
