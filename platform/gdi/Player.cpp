#include "platform/fonts/ShapeText.h"
#include "platform/gdi/BorrowedSink.h"
#include "platform/gdi/Decode.h"
#include "platform/gdi/Records.h"

#include <algorithm>
#include <map>
#include <set>
#include <variant>

namespace TovixDC {

namespace {

// A few bytes can make the player work over a large clip or region once more, or unpack a huge blank picture.
// A file may ask for such work only in proportion to its length.
class Allowance {
public:
    explicit Allowance(size_t fileBytes) : left(alwaysAllowed + allowedPerByte * int64_t(fileBytes)) {}

    bool IsSpent() const { return left < 0; }
    void SpendPoints(size_t count) { left -= int64_t(count); }

    void SpendPixels(const HBITMAP& bitmap) {
        if (bitmap)
            SpendPoints(size_t(bitmap->width) * bitmap->height / pixelsPerPoint);
    }

    // Saved clips stay in memory together, so there is a fixed room for them.
    void Save(int level, const Clip& clip) {
        saved.resize(level);
        Saved entry = saved.back();
        if (entry.clip != clip.get())
            entry = {clip.get(), entry.points + CountPoints(clip)};
        saved.push_back(entry);
        if (entry.points > mostSavedPoints)
            left = -1;
    }

private:
    static constexpr int64_t alwaysAllowed = 1 << 22, allowedPerByte = 64; // points
    static constexpr size_t  pixelsPerPoint = 16, mostSavedPoints = 1 << 21;

    struct Saved {
        const void* clip   = nullptr;
        size_t      points = 0; // with those of the levels below
    };

    int64_t            left;
    std::vector<Saved> saved{1}; // by level
};

// Plays the operations of either kind of file through a context, which resolves them as it does a host's
// calls.
class Player {
public:
    Player(Sink& sink, const Caps& caps, const PlayOptions& choices)
        : dc(std::make_unique<BorrowedSink>(sink), caps), state(dc.State()), options(choices),
          hasPixels(!caps.fixedViewport) {
        for (const int stock : {BLACK_PEN, WHITE_BRUSH, SYSTEM_FONT})
            Select(Find(stockObjectBit | stock));
        state.textColour = MapColour(state.textColour, PlayOptions::TextColour);
        state.backColour = MapColour(state.backColour, PlayOptions::BackColour);
    }

    template <class File>
    bool Play(const File& file) {
        bool sound = true;
        allowance  = Allowance(file.bytes.size());
        for (const Metafile::Record& record : file.records) {
            const Decoded op = Decode(file, record, state, *palette);
            sound            = sound && !op.damaged;
            if (options.admit && !options.admit(op))
                continue;
            DoIfAllowed(op);
            for (const Decoded& more : op.further)
                DoIfAllowed(more);
            if (dc.Failed() || allowance.IsSpent() || (options.see && !options.see(op, state)))
                return false;
        }
        return sound;
    }

    CDC    dc;
    State& state;

private:
    using PenPtr     = std::shared_ptr<const Pen>;
    using BrushPtr   = std::shared_ptr<const Brush>;
    using FontPtr    = std::shared_ptr<const LOGFONTW>;
    using PalettePtr = std::shared_ptr<const Palette>;
    using Object     = std::variant<std::monostate, PenPtr, BrushPtr, FontPtr, PalettePtr,
                                std::shared_ptr<const T2DPolyDblCurve>>;

    static constexpr size_t clipperWeight = 32; // it takes far longer over a point than a copy does

    static bool IsIndex(COLORREF colour) { return colour >> 24 == PALETTEINDEX(0) >> 24; }

    COLORREF MapColour(COLORREF colour, PlayOptions::Use use) const {
        colour = IsIndex(colour) ? LookUp(*palette, WORD(colour)) : colour & 0xFFFFFF;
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
        if (font.lfHeight == 0) // "the usual size", which the font layer would give in the host's units
            font.lfHeight = GetStockFont(SYSTEM_FONT)->lfHeight;
        if (options.font)
            options.font(font);
        return std::make_shared<const LOGFONTW>(font);
    }

    // A pen or brush whose colour is an index waits for the palette that is there when it is used.
    template <class Tool>
    Object Prepare(const Tool& tool) const {
        return IsIndex(tool.colour) ? std::make_shared<const Tool>(tool) : Make(tool);
    }

    template <class Tool>
    std::shared_ptr<const Tool> Resolve(const std::shared_ptr<const Tool>& tool) const {
        return IsIndex(tool->colour) ? std::get<std::shared_ptr<const Tool>>(Make(*tool)) : tool;
    }

    BrushPtr FollowText(const BrushPtr& brush) {
        if (!brush->pattern || brush->hatch != followsText)
            return brush;
        const auto entry = [](COLORREF colour) {
            return RGBQUAD{BYTE(colour >> 16), BYTE(colour >> 8), BYTE(colour)};
        };
        const std::vector<RGBQUAD> colours = {entry(state.textColour), entry(state.backColour)};
        if (std::ranges::equal(std::as_bytes(std::span(brush->pattern->palette)),
                               std::as_bytes(std::span(colours))))
            return brush;
        const HBITMAP pattern = std::make_shared<TovixPixels::PixelStore>(*brush->pattern); // shares the bits
        pattern->palette      = colours;
        allowance.SpendPixels(pattern);
        return std::make_shared<const Brush>(
            Brush{BS_PATTERN, followsText, GetMeanColour(*pattern), pattern});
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
        if (number == DEFAULT_PALETTE)
            return std::make_shared<const Palette>();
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
            state.pen = Resolve(*pen);
        else if (const auto* brush = std::get_if<BrushPtr>(&object))
            state.brush = Resolve(*brush);
        else if (const auto* font = std::get_if<FontPtr>(&object))
            state.font = *font;
        else if (const auto* colours = std::get_if<PalettePtr>(&object))
            palette = *colours;
        else if (const T2DPolyDblCurve* region = AsRegion(object))
            ClipTo(region, state.ToDevice(), RGN_COPY);
    }

    void ClipTo(const T2DPolyDblCurve* rectangles, const T2DLtGeneral& toDevice, int mode) {
        Region region{rectangles ? *rectangles : T2DPolyDblCurve(), T2DFill::Winding};
        region.path.Transform(toDevice);
        dc.SelectClipRgn(rectangles ? &region : nullptr, mode);
    }

    void Restore(int level) {
        if (!dc.RestoreDC(level))
            return;
        const size_t index = level < 0 ? savedPalettes.size() + level : level - 1;
        palette            = savedPalettes[index];
        savedPalettes.resize(index);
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

    void PaintRegion(const Decoded& op) {
        const Object named = op.b < 0 ? Object() : Find(op.b);
        const Object brush = op.c ? GetStockBrush(BLACK_BRUSH) : op.a == -1 ? state.brush : Find(op.a);
        const T2DPolyDblCurve* region = op.b < 0 ? &op.path : AsRegion(named);
        if (!region || !std::holds_alternative<BrushPtr>(brush))
            return;
        allowance.SpendPoints(CountPoints(*region));
        std::optional<T2DPolyDblCurve> border;
        if (op.frame != CSize()) {
            allowance.SpendPoints(clipperWeight * CountPoints(*region));
            border = GetInnerFrame(*region, op.frame).value_or(T2DPolyDblCurve());
        }
        dc.Paint(border ? *border : *region, FollowText(Resolve(std::get<BrushPtr>(brush))),
                 op.c ? op.c : state.rop2);
    }

    // As large as the file's own device had it, and never less than one of the target
    void SetPixel(CPoint point, COLORREF colour) {
        const bool         own      = hasPixels && state.placement.ApplyTo(1.0) > options.leastPixel;
        const T2DLtGeneral grid     = own ? state.placement : T2DLtScale(options.leastPixel);
        const T2DLtGeneral toPixels = state.ToDevice() + grid.GetInverse();
        T2DPolyDblCurve    pixel    = MakeBox(CRect(toPixels.ApplyTo(point), CSize(1, 1)));
        pixel.Transform(toPixels.GetInverse());
        dc.Paint(pixel, std::make_shared<const Brush>(Brush{.colour = colour}), state.rop2);
    }

    template <class Draw>
    void DrawWithin(const T2DPolyDblCurve& area, Draw draw) {
        const Clip before = state.clip;
        ClipTo(&area, state.ToDevice(), RGN_AND);
        allowance.SpendPoints(CountPoints(state.clip));
        draw();
        state.clip = before;
    }

    void Shade(const Shading& shading) {
        const Image image = shading.Paint();
        allowance.SpendPixels(image.bitmap);
        DrawWithin(shading.GetOutline(), [&] { dc.Stretch(image.target, image.bitmap, image.source); });
    }

    void DrawText(const Decoded& op) {
        const int    mode   = state.graphicsMode;
        const CPoint at     = op.text.at.Round();
        const bool   spaced = !options.distrustZeroWidths || op.record != wmf::ExtTextOut ||
                            std::ranges::count(op.text.advances, 0u) == 0;
        const std::span<const DWORD> advances = spaced ? op.text.advances : std::span<const DWORD>();
        dc.SetGraphicsMode(op.a);
        if (RisesAndFalls(op))
            DrawInSteps(op, advances);
        else
            dc.ExtTextOut(at.x, at.y, op.options, &op.box, op.text.text, advances);
        dc.SetGraphicsMode(mode);
    }

    // What is turned, centred or set from the right stays on one line.
    bool RisesAndFalls(const Decoded& op) const {
        return size_t(std::ranges::count(op.rises, 0u)) < op.rises.size() && !(state.textAlign & TA_CENTER) &&
               state.font->lfEscapement % 3600 == 0 && !TovixFonts::EndsRightToLeft(op.text.text);
    }

    // Letters of equal height are a text of their own, which goes on where the one before ended.
    void DrawInSteps(const Decoded& op, std::span<const DWORD> advances) {
        const CPoint position = state.position;
        const int    align    = dc.SetTextAlign(state.textAlign | TA_UPDATECP);
        if (!(align & TA_UPDATECP))
            dc.MoveTo(op.text.at.Round());
        const std::u16string_view text  = op.text.text;
        CDWordArray               rises = op.rises;
        rises.resize(text.size());
        unsigned flags = op.options;
        for (size_t from = 0, to = 0; to < text.size();) {
            const int rise = int(rises[to++]);
            if (rise == 0 && to < text.size())
                continue;
            const auto rest = advances.subspan(std::min(from, advances.size()));
            dc.ExtTextOut(0, 0, flags, &op.box, text.substr(from, to - from),
                          rest.first(std::min(to - from, rest.size())));
            dc.MoveTo(state.position - CSize(0, int(rise * state.GetUpright().GetY())));
            flags &= ~ETO_OPAQUE; // its box is painted
            from = to;
        }
        dc.SetTextAlign(align);
        if (!(align & TA_UPDATECP))
            dc.MoveTo(position);
    }

    void DoIfAllowed(const Decoded& op) {
        allowance.SpendPixels(op.image.bitmap);
        allowance.SpendPixels(op.brush.pattern);
        if (allowance.IsSpent())
            return;
        const Clip before = state.clip;
        if (op.kind >= Op::DrawPath && state.brush->pattern)
            state.brush = FollowText(state.brush);
        if (op.within)
            DrawWithin(*op.within, [&] { Do(op); });
        else
            Do(op);
        if (!state.clip)
            return;

        // One region that comes of two was worked out by the clipper.
        const bool combines = op.kind >= Op::ClipBox && op.kind <= Op::ClipPath && op.a != RGN_COPY;
        if (combines && before && state.clip->size() == 1)
            allowance.SpendPoints(clipperWeight * std::max(CountPoints(before), CountPoints(state.clip)));
        else if (state.clip != before || op.kind == Op::Picture ||
                 (op.kind == Op::Text && op.options & ETO_CLIPPED))
            allowance.SpendPoints(CountPoints(state.clip));
    }

    void Do(const Decoded& op) {
        switch (op.kind) {
        case Op::None:
            for (size_t i = 0; i < op.shadings.size() && !allowance.IsSpent(); ++i)
                Shade(op.shadings[i]);
            break;
        case Op::NewPen:
            Keep(op.a, Prepare(op.pen));
            break;
        case Op::NewBrush:
            Keep(op.a, Prepare(op.brush));
            break;
        case Op::NewFont:
            Keep(op.a, Make(op.font));
            break;
        case Op::NewRegion:
            Keep(op.a, std::make_shared<const T2DPolyDblCurve>(op.path));
            break;
        case Op::NewOther:
            Keep(op.a, op.palette.empty() ? Object() : std::make_shared<const Palette>(op.palette));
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
            allowance.Save(dc.SaveDC(), state.clip);
            savedPalettes.push_back(palette);
            break;
        case Op::Restore:
            Restore(op.a);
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
            if (options.keepPaths)
                allowance.SpendPoints(dc.DrawAndKeepPath(op.fill, op.stroke));
            else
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
                SetPixel({op.a, op.b}, colour);
            break;
        case Op::Picture: {
            const T2DLtGeneral world = state.world;
            if (op.placement)
                state.world = *op.placement + world;
            dc.Stretch(op.image.target, op.image.bitmap, op.image.source, op.image.rop, op.image.alpha,
                       op.image.opacity);
            state.world = world;
            break;
        }
        }
    }

    const PlayOptions&      options;
    const bool              hasPixels; // the file was written for a device
    PalettePtr              palette = std::make_shared<const Palette>();
    std::vector<PalettePtr> savedPalettes;
    Allowance               allowance{0};
    std::map<int, Object>   objects;
    std::set<int>           freed;
    int                     untouched = 0;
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
    return player.Play(*file) && !file->isPartial;
}

} // namespace TovixDC
