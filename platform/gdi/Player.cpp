#include "platform/gdi/Decode.h"
#include "platform/gdi/Records.h"

#include <map>
#include <set>
#include <variant>

namespace gdi {

namespace {

// A context owns its sink; the player only borrows one.
struct BorrowedSink : Sink {
    explicit BorrowedSink(Sink& lent) : sink(lent) {}

    bool Shape(const State& state, const T2DPolyDblCurve& shape, bool fill, bool stroke) override {
        return sink.Shape(state, shape, fill, stroke);
    }
    bool Text(const State& state, const TextRun& run) override { return sink.Text(state, run); }
    bool Picture(const State& state, const Image& image) override { return sink.Picture(state, image); }

    Sink& sink;
};

// Plays the operations of either kind of file through a context, which resolves them as it does a host's
// calls.
class Player {
public:
    Player(Sink& sink, const Caps& caps, const PlayOptions& choices)
        : dc(std::make_unique<BorrowedSink>(sink), caps), state(dc.State()), options(choices) {
        for (const int stock : {BLACK_PEN, WHITE_BRUSH, SYSTEM_FONT})
            Select(Find(stockObjectBit | stock));
        state.textColour = MapColour(state.textColour, PlayOptions::TextColour);
        state.backColour = MapColour(state.backColour, PlayOptions::BackColour);
    }

    template <class File>
    bool Play(const File& file) {
        bool sound = true;
        for (const Metafile::Record& record : file.records) {
            const Op op = Decode(file, record, state);
            sound       = sound && !op.damaged;
            Do(op);
            if (dc.Failed() || (options.see && !options.see(op, state)))
                return false;
        }
        return sound;
    }

    CDC    dc;
    State& state;

private:
    using PenPtr   = std::shared_ptr<const Pen>;
    using BrushPtr = std::shared_ptr<const Brush>;
    using FontPtr  = std::shared_ptr<const LOGFONTW>;
    using Object =
        std::variant<std::monostate, PenPtr, BrushPtr, FontPtr, std::shared_ptr<const T2DPolyDblCurve>>;

    COLORREF MapColour(COLORREF colour, PlayOptions::Use use) const {
        colour &= 0xFFFFFF;
        return !options.colour || options.colour(colour, use) ? colour : CLR_NONE;
    }

    Object Make(Pen pen) const {
        pen.colour = MapColour(pen.colour, PlayOptions::PenColour);
        return pen.colour == CLR_NONE ? GetStockPen(NULL_PEN) : std::make_shared<const Pen>(std::move(pen));
    }

    Object Make(Brush brush) const {
        brush.colour = MapColour(brush.colour, PlayOptions::BrushColour);
        return brush.colour == CLR_NONE ? GetStockBrush(NULL_BRUSH)
                                        : std::make_shared<const Brush>(std::move(brush));
    }

    Object Make(LOGFONTW font) const {
        if (options.font)
            options.font(font);
        return std::make_shared<const LOGFONTW>(font);
    }

    // Slots below `untouched` have been used; those that are free again stand in `freed`.
    void Keep(int slot, Object object) {
        if (slot < 0)
            slot = freed.empty() ? untouched++ : freed.extract(freed.begin()).value();
        objects[slot] = std::move(object);
    }

    Object Find(DWORD slot) const {
        if (!(slot & stockObjectBit)) {
            const auto found = objects.find(int(slot));
            return found == objects.end() ? Object() : found->second;
        }
        const int number = int(slot & ~stockObjectBit);
        if (const PenPtr pen = GetStockPen(number))
            return Make(*pen);
        if (const BrushPtr brush = GetStockBrush(number))
            return Make(*brush);
        const FontPtr font = GetStockFont(number);
        return font ? Make(*font) : Object();
    }

    static const T2DPolyDblCurve* AsRegion(const Object& object) {
        const auto* region = std::get_if<std::shared_ptr<const T2DPolyDblCurve>>(&object);
        return region ? region->get() : nullptr;
    }

    void Select(const Object& object) {
        if (const auto* pen = std::get_if<PenPtr>(&object))
            state.pen = *pen;
        else if (const auto* brush = std::get_if<BrushPtr>(&object))
            state.brush = *brush;
        else if (const auto* font = std::get_if<FontPtr>(&object))
            state.font = *font;
        else if (const T2DPolyDblCurve* region = AsRegion(object))
            ClipTo(region, state.ToDevice(), RGN_COPY);
    }

    void ClipTo(const T2DPolyDblCurve* rectangles, const T2DLtGeneral& toDevice, int mode) {
        Region region{rectangles ? *rectangles : T2DPolyDblCurve(), T2DFill::Winding};
        region.path.Transform(toDevice);
        dc.SelectClipRgn(rectangles ? &region : nullptr, mode);
    }

    void Set(const Op& op) {
        constexpr int clockwise = 2;
        switch (op.a) {
        case Op::MapMode:
            dc.SetMapMode(op.b);
            break;
        case Op::BackMode:
            dc.SetBkMode(op.b);
            break;
        case Op::FillMode:
            dc.SetPolyFillMode(op.b);
            break;
        case Op::Rop2:
            dc.SetROP2(op.b);
            break;
        case Op::StretchMode:
            dc.SetStretchBltMode(op.b);
            break;
        case Op::TextAlign:
            dc.SetTextAlign(op.b);
            break;
        case Op::TextColour:
            dc.SetTextColor(MapColour(op.b, PlayOptions::TextColour));
            break;
        case Op::BackColour:
            dc.SetBkColor(MapColour(op.b, PlayOptions::BackColour));
            break;
        case Op::CharacterExtra:
            dc.SetTextCharacterExtra(op.b);
            break;
        case Op::Justification:
            dc.SetTextJustification(op.b, op.c);
            break;
        case Op::ArcDirection:
            state.arcsClockwise = op.b == clockwise;
            break;
        case Op::MiterLimit:
            dc.SetMiterLimit(float(op.b));
            break;
        }
    }

    void Map(const Op& op) {
        const bool window = op.kind == Op::Window;
        if (op.change == Op::Origin || op.change == Op::Offset) {
            const CPoint base = op.change == Op::Origin ? CPoint()
                                : window                ? state.windowOrg
                                                        : state.viewportOrg;
            (dc.*(window ? &CDC::SetWindowOrg : &CDC::SetViewportOrg))(base + CSize(op.a, op.b));
        } else if (op.c && op.d) {
            const CSize base = op.change == Op::Extent ? CSize(1, 1)
                               : window                ? state.windowExt
                                                       : state.viewportExt;
            (dc.*(window ? &CDC::SetWindowExt : &CDC::SetViewportExt))(
                {Clamp<int>(int64_t(base.cx) * op.a / op.c), Clamp<int>(int64_t(base.cy) * op.b / op.d)});
        }
    }

    void ChangeWorld(const Op& op) {
        const XFORM world = (op.a == Op::Reset     ? T2DLtGeneral()
                             : op.a == Op::Before  ? op.world + state.world
                             : op.a == Op::After   ? state.world + op.world
                             : op.a == Op::Replace ? op.world
                                                   : state.world)
                                .GetXForm();
        dc.SetWorldTransform(&world);
    }

    void PaintRegion(const Op& op) {
        const Object named = op.b < 0 ? Object() : Find(op.b);
        const Object brush = op.c ? GetStockBrush(BLACK_BRUSH) : op.a == -1 ? state.brush : Find(op.a);
        const T2DPolyDblCurve* region = op.b < 0 ? &op.path : AsRegion(named);
        if (region && std::holds_alternative<BrushPtr>(brush))
            dc.Paint(*region, std::get<BrushPtr>(brush), op.c ? op.c : state.rop2);
    }

    void DrawText(const Op& op) {
        const int    mode = state.graphicsMode;
        const CPoint at   = op.text.at.Round();
        dc.SetGraphicsMode(op.a);
        dc.ExtTextOut(at.x, at.y, op.options, &op.box, op.text.text, op.text.advances);
        dc.SetGraphicsMode(mode);
    }

    void Do(const Op& op) {
        switch (op.kind) {
        case Op::None:
            break;
        case Op::NewPen:
            Keep(op.a, Make(op.pen));
            break;
        case Op::NewBrush:
            Keep(op.a, Make(op.brush));
            break;
        case Op::NewFont:
            Keep(op.a, Make(op.font));
            break;
        case Op::NewRegion:
            Keep(op.a, std::make_shared<const T2DPolyDblCurve>(op.path));
            break;
        case Op::NewOther:
            Keep(op.a, {});
            break;
        case Op::Select:
            Select(Find(op.a));
            break;
        case Op::Delete:
            if (objects.erase(op.a) && op.a < untouched)
                freed.insert(op.a);
            break;
        case Op::Set:
            Set(op);
            break;
        case Op::Window:
        case Op::Viewport:
            Map(op);
            break;
        case Op::World:
            ChangeWorld(op);
            break;
        case Op::Save:
            dc.SaveDC();
            break;
        case Op::Restore:
            dc.RestoreDC(op.a);
            break;
        case Op::ClipBox:
            op.a == RGN_AND ? dc.IntersectClipRect(op.box) : dc.ExcludeClipRect(op.box);
            break;
        case Op::ClipRegion:
            if (op.b < 0)
                ClipTo(op.fill ? &op.path : nullptr, state.placement, op.a);
            else
                ClipTo(AsRegion(Find(op.b)), state.ToDevice(), op.a);
            break;
        case Op::ClipPath:
            dc.SelectClipPath(op.a);
            break;
        case Op::ClipOffset:
            dc.OffsetClipRgn({op.a, op.b});
            break;
        case Op::Begin:
            dc.BeginPath();
            break;
        case Op::End:
            dc.EndPath();
            break;
        case Op::CloseFigure:
            dc.CloseFigure();
            break;
        case Op::Abort:
            dc.AbortPath();
            break;
        case Op::Widen:
            dc.WidenPath();
            break;
        case Op::DrawPath:
            !op.fill ? dc.StrokePath() : op.stroke ? dc.StrokeAndFillPath() : dc.FillPath();
            break;
        case Op::Move:
            dc.MoveTo({op.a, op.b});
            break;
        case Op::Shape:
            dc.Draw(op.path, op.fill, op.stroke);
            break;
        case Op::ShapeTo:
            dc.DrawTo(op.path);
            break;
        case Op::Text:
            DrawText(op);
            break;
        case Op::PaintRegion:
            PaintRegion(op);
            break;
        case Op::Block:
            dc.PatBlt(op.box.left, op.box.top, op.box.Width(), op.box.Height(), op.options);
            break;
        case Op::Pixel:
            if (const COLORREF colour = MapColour(op.c, PlayOptions::PenColour); colour != CLR_NONE)
                dc.SetPixelV({op.a, op.b}, colour);
            break;
        case Op::Picture:
            dc.Stretch(op.image.target, op.image.bitmap, op.image.source, op.image.rop, op.image.alpha,
                       op.image.opacity);
            break;
        }
    }

    const PlayOptions&    options;
    std::map<int, Object> objects;
    std::set<int>         freed;
    int                   untouched = 0;
};

} // namespace

// The window is the picture, whatever the file says of viewports and map modes.
bool Play(const HMETAFILE& file, const CRect& target, Sink& sink, const PlayOptions& options) {
    if (!file)
        return false;
    const CRect window = file->box.Width() && file->box.Height() ? file->box : CRect(CPoint(), target.Size());
    Player      player(sink, {.fixedViewport = true}, options);
    player.state.mapMode   = MM_ANISOTROPIC;
    player.state.placement = T2DLtGeneral(target, CRect(0, 0, 1, 1)) + options.after;
    player.dc.SetWindowOrg(window.TopLeft());
    player.dc.SetWindowExt(window.Size());
    return player.Play(*file);
}

bool Play(const HENHMETAFILE& file, const CRect& target, Sink& sink, const PlayOptions& options) {
    if (!file)
        return false;
    const T2DLtScale toFrame(100. * file->millimetres.cx / file->device.cx,
                             100. * file->millimetres.cy / file->device.cy);
    Player           player(sink, {.pixels = file->device, .millimetres = file->millimetres}, options);
    player.state.placement = toFrame + T2DLtGeneral(target, file->frame) + options.after;
    return player.Play(*file);
}

} // namespace gdi
