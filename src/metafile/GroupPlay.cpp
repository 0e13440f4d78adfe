// Groups: playing on both roads. Nothing here changes a record, so several threads may play one tree.
#include "src/colour/ColourMapper.h"
#include "src/fills/FillSolid.h"
#include "src/fills/meshes/WarpMesh.h"
#include "src/metafile/GroupRecord.h"
#include "src/metafile/Replacements.h"
#include "src/metafile/StateRecords.h"
#include "src/render/BorrowingSessions.h"
#include "src/rendertarget/IRenderTarget.h"
#include "src/rendertarget/WarpMeshDistortion.h"

#include <algorithm>

namespace TovixGDI {
namespace {

// The pens and brushes that the children of one group are drawn with
class WorkingAttributes {
public:
    // The transparency arrives in the parent's units, while the children's pens and brushes are
    // used in the group's own. So a clone is moved by the inverse of the group's transform, which
    // leaves the caller's fill as it was. A null or none fill leaves the member null, and Get then
    // has only the mapper to apply.
    WorkingAttributes(const CFill* given, const T2DLtGeneral& toParent, const CColourMapper* colours)
        : mapper(colours) {
        if (!given || given->IsNone())
            return;
        transparency = given->Clone();
        transparency->Transform(toParent.GetInverse());
    }

    const CFill* GetTransparency() const { return transparency.get(); }

    const CGDIPen*   Get(const Kernel::CPtr<const CGDIPen>& pen) { return Get(pen.get(), pens); }
    const CGDIBrush* Get(const Kernel::CPtr<const CGDIBrush>& brush) { return Get(brush.get(), brushes); }

    // For render targets, where the edge belongs to the brush
    Kernel::CPtr<const CGDIBrush> Get(const Kernel::CPtr<const CGDIBrush>& brush,
                                      const Kernel::CPtr<const CGDIPen>&   edge) {
        // The line style goes onto a copy, so that neither the child's brush nor a replacement
        // shared by several children changes. Without a brush there is nothing to carry an edge,
        // and null is returned. The copy lives only as long as the returned pointer, which the
        // caller must hold while the brush is in use.
        const CGDIBrush* const plain = Get(brush);
        if (!plain || !edge || edge->IsNone())
            return plain;
        const auto edged = Kernel::MakePtr<CGDIBrush>(*plain);
        edged->SetLineStyle(edge->GetLineStyle());
        return edged;
    }

private:
    template <class Bundle>
    const Bundle* Get(const Bundle* own, Replacements<Bundle>& known) {
        static const auto plain = Kernel::MakePtr<Bundle>();
        // Null stays null under a mapper alone, as there are no colours to map. With a
        // transparency a missing pen or brush becomes a plain one that carries it.
        if (!transparency && (!mapper || !own))
            return own;
        const auto make = [&](const Bundle& old) {
            return WithPaint(old, mapper ? Mapped(*old.GetFill()).get() : nullptr, transparency.get());
        };
        return known.Get(own ? *own : *plain, make).get();
    }

    // The callback answers null for a colour that the mapper does not find, and else a clone,
    // since the replacement found belongs to the mapper.
    Kernel::CPtr<CFill> Mapped(const CFill& fill) const {
        return WithColours(fill, [&](const CColour& colour) {
            const CColour* replacement = nullptr;
            return mapper->LookupRGBColour(colour.GetRGB(), replacement) ? replacement->Clone() : nullptr;
        });
    }

    const CColourMapper*    mapper;
    Kernel::CPtr<CFill>     transparency;
    Replacements<CGDIPen>   pens;
    Replacements<CGDIBrush> brushes;
};

// The two overloads give the templates one call for both surfaces. A context needs no brush and
// pen here, because PlayChildren has already lent them to it.
void PlayRecord(const TMetafileRecord& record, CRenderContext& context, const CFill*,
                const CFill* transparency, const CColourMapper* mapper, const CGDIBrush*, const CGDIPen*) {
    record.Play(&context, nullptr, transparency, mapper);
}

void PlayRecord(const TMetafileRecord& record, IRenderTarget& target, const CFill* colouring,
                const CFill* transparency, const CColourMapper* mapper, const CGDIBrush* brush,
                const CGDIPen* pen) {
    record.Play(&target, colouring, transparency, mapper, brush, pen);
}

// The stack is the index, so the order of this array must be that of the enumerators in
// StackChange::Stack.
const TMetafileRecord& GetPopRecord(StackChange::Stack stack) {
    static const TMRClipOutline        clip;
    static const TMRReColour           reColour;
    static const TMRPopLayer           layer;
    static const TMRPopBlendBackground background;
    const TMetafileRecord* const       byStack[] = {&clip, &reColour, &layer, &background};
    return *byStack[stack];
}

} // namespace

// A stored file may pop what the caller has pushed, or leave the caller with pointers into its records.
template <class Surface>
class TMRTransform::Playing {
public:
    Playing(Surface& on, const CColourMapper* colours) : surface(on), mapper(colours) {}
    Playing(const Playing&) = delete;

    // Pops whatever is still open, the newest first. This also covers a drawing that was aborted
    // between a push and its pop.
    ~Playing() {
        for (; !open.empty(); open.pop_back())
            PlayAlone(GetPopRecord(open.back().stack));
    }

    // Keeps one item for each pushed entry, because pops take them back singly: a record that
    // pushes two adds items with the entries 0 and 1. PlayChild calls this for ordinary records as
    // well, whose count of 0 adds nothing.
    void NotePush(const TMetafileRecord& record, StackChange change) {
        for (int i = 0; i < change.entries; ++i)
            open.push_back({change.stack, &record, i, surface.GetWorldTransform()});
        depths[change.stack] += change.entries;
    }

    // A recorder keeps clip areas until something is drawn in them, so they may stand behind a layer that was
    // pushed later. On render targets, where all of these nest, they are lifted off while it ends.
    void Pop(const TMetafileRecord& record, StackChange::Stack stack) {
        if (depths[stack] == 0) // no record has pushed it
            return;
        --depths[stack];
        if (stack == StackChange::ReColours)
            colourings.pop_back();
        // The depth tested above guarantees that the search, which starts at the newest item,
        // finds one. The base of a reverse iterator lies one past its item, hence the minus one.
        // What erase returns is the first item pushed later: with a layer and then areas A and B
        // open, ending the layer leaves it at A.
        const auto last  = std::ranges::find(open.rbegin(), open.rend(), stack, &Open::stack);
        const auto above = open.erase(last.base() - 1);
        const bool nests = std::is_same_v<Surface, IRenderTarget> &&
                           (stack == StackChange::Layers || stack == StackChange::BlendBackgrounds);
        // Either all later items are lifted or none: a single one that may not be lifted makes the
        // range empty, and both loops do nothing. For a layer under the areas A and B this plays
        // two clip pops, the end of the layer, and then A and B again in their old order.
        const auto end = nests && std::all_of(above, open.end(), [&](Open& area) { return MayLift(area); })
                             ? open.end()
                             : above;
        for (auto area = above; area != end; ++area)
            PlayAlone(GetPopRecord(StackChange::ClipAreas));
        PlayAlone(record);
        // PlayAlone goes past NotePush and Pop, so the lifted areas keep their items and their
        // depth. The cast requires that whatever reports a push on ClipAreas is a TMRClipOutline.
        for (auto area = above; area != end; ++area)
            PlayAlone(static_cast<const TMRClipOutline&>(*area->record).GetArea(area->entry));
    }

    // Render targets have no recolouring, but colour a picture with the fill that it is given.
    void ReColour(const TMRReColour& record) {
        colourings.push_back(Kernel::MakePtr<CFillSolid>(*record.GetColour(mapper)));
    }
    const CFill* GetColouring() const { return colourings.empty() ? nullptr : colourings.back().get(); }

    Surface&                   surface;
    const CColourMapper* const mapper;

private:
    // The record is borrowed from the tree, which must therefore outlive the play. The place is
    // the world transform at the time of the push.
    struct Open {
        StackChange::Stack     stack;
        const TMetafileRecord* record;
        int                    entry; // of those that it has pushed
        T2DLtGeneral           place;
        int                    lifts = 0;
    };

    // Not for ever: a file may end any number of layers under any number of areas.
    bool MayLift(Open& area) const {
        constexpr int mostLifts = 8;
        // An area can only be put back under the transform that it was pushed with, or it would
        // land elsewhere. The lift is counted last, and so only for areas that pass the other
        // tests. If 1000 layers ended under 1000 areas, there would be a million lifts without the
        // limit, and with it at most 8 for each area.
        return area.stack == StackChange::ClipAreas && area.place == surface.GetWorldTransform() &&
               ++area.lifts <= mostLifts;
    }

    void PlayAlone(const TMetafileRecord& record) {
        PlayRecord(record, surface, nullptr, nullptr, nullptr, nullptr, nullptr);
    }

    std::vector<Kernel::CPtr<const CFill>> colourings;

    // Oldest first. The depths count its items by stack, so the two must change together; Pop
    // relies on a depth above zero meaning that an item is there.
    std::vector<Open> open;
    size_t            depths[StackChange::BlendBackgrounds + 1] = {};
};

// Makes the one Playing for the whole tree. Nested groups reach PlayChildren through PlayChild and
// share it; one made anew for each would close a group's pushes at that group's end.
void TMRTransform::Play(CRenderContext* context, const CFill*, const CFill* transparency,
                        const CColourMapper* mapper) const {
    Playing<CRenderContext> playing(*context, mapper);
    PlayChildren(playing, transparency);
}

void TMRTransform::Play(IRenderTarget* target, const CFill*, const CFill* transparency,
                        const CColourMapper* mapper, const CGDIBrush*, const CGDIPen*) const {
    Playing<IRenderTarget> playing(*target, mapper);
    PlayChildren(playing, transparency);
}

template <class Surface>
void TMRTransform::PlayChild(Playing<Surface>& playing, const TMetafileRecord& child,
                             const CFill* transparency, const CGDIBrush* brush, const CGDIPen* pen) {
    // Asking HasBrushPen first spares the drawing records the cast. PlayChildren is virtual, so a
    // nested mesh still warps its own children.
    if (const auto* group = child.HasBrushPen() ? nullptr : dynamic_cast<const TMRTransform*>(&child)) {
        group->PlayChildren(playing, transparency);
    } else if (const StackChange change = child.GetStackChange(); change.entries < 0) {
        playing.Pop(child, change.stack);
    } else {
        // The push is noted, and a recolouring taken up, before the record itself is played. The
        // colouring passed below is thus already the new one.
        playing.NotePush(child, change);
        if (change.stack == StackChange::ReColours && change.entries != 0)
            playing.ReColour(static_cast<const TMRReColour&>(child));
        PlayRecord(child, playing.surface, playing.GetColouring(), transparency, playing.mapper, brush, pen);
    }
}

void TMRTransform::PlayChildren(Playing<CRenderContext>& playing, const CFill* transparency) const {
    CRenderContext&         context = playing.surface;
    WorkingAttributes       working(transparency, transform, playing.mapper);
    const CTransformSession placed(&context, transform);
    const int               outerFillMode = context.GetPolyFillMode();
    // Locals end in reverse order, so this runs while the group's transform is still set, and the
    // clip rectangle goes back in the units in which it was read.
    const AtScopeEnd        restore(
               [&, unclosed = context.IsFillUnclosedCurves(), visible = context.GetLogicalClipRect()] {
        context.SetPolyFillMode(outerFillMode);
        context.SetFillUnclosedCurves(unclosed);
        context.SetLogicalClipRect(visible);
           });

    for (const auto& child : children) {
        if (context.AbortDraw())
            return;
        context.SetFillUnclosedCurves(child->fillUnclosedCurves);
        // A child without a fill mode gets the one from outside the group, not what its neighbour
        // left: after a WINDING child in an ALTERNATE surrounding, it is filled with ALTERNATE.
        context.SetPolyFillMode(child->fillMode == noFillMode ? outerFillMode : child->fillMode);
        // These are lent for one child and end with the iteration. The replacements belong to
        // working, which outlives them.
        const BorrowedBrush                  filling(&context, working.Get(child->brush));
        const BorrowedPen                    stroking(&context, working.Get(child->pen));
        const BorrowedEdge                   edging(&context, working.Get(child->edge));
        const BorrowedTransparencyAttributes keys(&context, child->transparencyAttributes.get());
        PlayChild(playing, *child, working.GetTransparency(), nullptr, nullptr);
    }
}

void TMRTransform::PlayChildren(Playing<IRenderTarget>& playing, const CFill* transparency) const {
    IRenderTarget&    target = playing.surface;
    WorkingAttributes working(transparency, transform, playing.mapper);
    const auto        outerFillMode = target.GetPolygonFillMode();
    target.PushWorldTransform(transform);
    const AtScopeEnd restore([&, unclosed = target.IsFillUnclosedCurves()] {
        target.SetPolygonFillMode(outerFillMode);
        target.SetFillUnclosedCurves(unclosed);
        target.PopWorldTransform();
    });

    for (const auto& child : children) {
        target.SetFillUnclosedCurves(child->fillUnclosedCurves);
        target.SetPolygonFillMode(child->fillMode == noFillMode ? outerFillMode
                                  : child->fillMode == WINDING  ? RenderTargetFillMode::Winding
                                                                : RenderTargetFillMode::Alternate);
        // The pointer that holds an edged brush is a temporary, which lasts until PlayChild has
        // returned.
        PlayChild(playing, *child, working.GetTransparency(), working.Get(child->brush, child->edge).get(),
                  working.Get(child->pen));
    }
}

void TMRMesh::PlayChildren(Playing<CRenderContext>& playing, const CFill* transparency) const {
    // The mesh is set before the base class places the group's transform, so it works in the
    // parent's units, as the bounds do.
    const BorrowedMesh warped(&playing.surface, mesh.get());
    if (mesh)
        TMRTransform::PlayChildren(playing, transparency);
}

void TMRMesh::PlayChildren(Playing<IRenderTarget>& playing, const CFill* transparency) const {
    const auto* warp = dynamic_cast<const CWarpMesh*>(mesh.get());
    // Pushed ahead of the group's transform and popped after it. The same test guards both, which
    // keeps them paired.
    if (warp)
        playing.surface.PushDistortion(Kernel::MakePtr<WarpMeshDistortion>(warp));
    const AtScopeEnd restore([&] {
        if (warp)
            playing.surface.PopDistortion();
    });
    if (mesh)
        TMRTransform::PlayChildren(playing, transparency);
}

} // namespace TovixGDI
