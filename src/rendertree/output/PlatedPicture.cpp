/*
 * Draws the same content several times to get a picture in process inks or light and a separate
 * plate for each spot colour. PlatePasses::Draw starts with a pass through a SpotFinder, which
 * draws and at the same time notes spot colours and overprinting; the notes decide which passes
 * follow. PlatePasses::Make collects the results in a PlatedPicture, directly through Add or,
 * where something overprints with transparency, through PartOverprint. The order of the passes
 * matters: the process picture comes first, then the drawings for overprinted inks, then the spot
 * colours.
 */
#include "src/rendertree/output/PlatedPicture.h"

#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/attributes/AttributeBundle.h"
#include "src/bitmaps/MonoBitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/ColourVisitor.h"
#include "src/colour/RegistrationColour.h"
#include "src/fills/FillTween.h"
#include "src/lines/LineStyleChain.h"

#include <algorithm>
#include <atomic>
#include <map>

namespace TovixGDI {
namespace {

using Spots = std::vector<PlatePasses::Spot>;

bool HasPlate(const Spots& spots, const CColour& spot) {
    return std::ranges::any_of(spots, [&](const auto& known) { return PrintsAs(spot, *known); });
}

// Leaves nothing of any colour.
class Blank : public CDrawMode {
public:
    using CDrawMode::Process;
    void Process(BYTE* red, BYTE* green, BYTE* blue, const CGDIColourTransform*, const CColour*,
                 const CColour*, int) const override {
        *red = *green = *blue = 255;
    }
    void Process(BYTE* cyan, BYTE* magenta, BYTE* yellow, BYTE* black, const CGDIColourTransform*,
                 const CColour*, const CColour*, int) const override {
        *cyan = *magenta = *yellow = *black = 0;
    }
    DWORD Process(const CColour&, const CGDIColourTransform*) const override { return 0xFFFFFF; }
};

// Notes the spot colours that pass, and leaves out those that have plates. Draws either everything, and notes
// what overprints, or what some of the process inks print.
class SpotFinder : public CDrawMode {
public:
    // No others than the known ones have plates.
    SpotFinder(const CDrawMode* beneath, bool leavesOut, const std::optional<Spots>& known,
               const IOverprint* overprint, int drawnInks = IOverprint::None)
        : beneath(beneath ? *beneath : everything), leavesOut(leavesOut), isSettled(known),
          overprint(overprint), drawnInks(drawnInks), spots(known.value_or(Spots())) {}

    // Empties the list without taking the lock, so the drawing must be over.
    Spots TakeSpots() { return std::move(spots); }
    bool  HasRegistered() const { return hasRegistered; }

    // The inks under which something stays. Those of one entry miss the same colours; the last one, which has
    // the spot colours, misses all that overprints.
    std::vector<int> GetOverprintedInks() const {
        // The key is the group of overprinting cases in which an ink stays. If one colour leaves
        // cyan, magenta and yellow beneath and another just cyan, then cyan is in both cases and
        // joins the spots, while magenta and yellow share an entry: two passes, not four. An ink's
        // cases are a subset of all, so the key with all bits is the largest and the map puts it
        // last.
        std::map<unsigned, int> alike;
        if (overprinted)
            alike[overprinted] = IOverprint::Spots;
        for (const int ink : {IOverprint::Cyan, IOverprint::Magenta, IOverprint::Yellow, IOverprint::Black}) {
            unsigned missed = 0;
            // Every combination of the process inks is a number from 0 to Process, and its bit
            // tells whether some colour left just these beneath.
            for (int inks = 0; inks <= IOverprint::Process; ++inks)
                missed |= inks & ink ? overprinted & 1u << inks : 0;
            if (missed)
                alike[missed] |= ink;
        }
        std::vector<int> found;
        for (const auto& [missed, inks] : alike)
            found.push_back(inks);
        return found;
    }

    using CDrawMode::CanDrawColour;
    bool CanDrawColour(const CColour& colour) const override { return CanDraw(colour, false); }
    bool CanDrawText(const CColour& colour) const override { return CanDraw(colour, true); }

    bool IsPlateOf(const CColour& recolour) const override {
        return ModeFor(&recolour, nullptr).IsPlateOf(recolour);
    }
    void Process(BYTE* red, BYTE* green, BYTE* blue, const CGDIColourTransform* transform,
                 const CColour* recolour, const CColour* colour, int shade) const override {
        ModeFor(recolour, colour).Process(red, green, blue, transform, recolour, colour, shade);
    }
    void Process(BYTE* cyan, BYTE* magenta, BYTE* yellow, BYTE* black, const CGDIColourTransform* transform,
                 const CColour* recolour, const CColour* colour, int shade) const override {
        ModeFor(recolour, colour).Process(cyan, magenta, yellow, black, transform, recolour, colour, shade);
    }
    DWORD Process(const CColour& colour, const CGDIColourTransform* transform) const override {
        return ModeFor(nullptr, &colour).Process(colour, transform);
    }
    void Process(CBitmap* bitmap, const CGDIColourTransform* transform,
                 const CColour* recolour) const override {
        // The plain mode has nothing to change, so the walk over the bitmap is saved.
        if (const CDrawMode& mode = ModeFor(recolour, nullptr); &mode != &everything)
            mode.Process(bitmap, transform, recolour);
    }

private:
    bool CanDraw(const CColour& colour, bool text) const {
        // In the first pass no ink is singled out, so everything is drawn and merely noted. In a
        // pass for certain inks, whatever leaves one of them as it is must be missing.
        int inks = overprint ? overprint->GetInksBeneath(colour, text) : IOverprint::None;
        if (inks == IOverprint::None)
            return true;
        // A spot colour with a plate of its own puts nothing on the process inks, so all of them
        // stay beneath it. The comparison by address works because the blank mode is a single
        // member.
        if (&ModeFor(nullptr, &colour) == &blank)
            inks = IOverprint::Process | IOverprint::Spots;
        overprinted |= 1u << (inks & IOverprint::Process);
        return !(inks & drawnInks);
    }

    const CDrawMode& ModeFor(const CColour* recolour, const CColour* colour) const {
        // The recolouring wins, since it replaces whatever colour the object has.
        const CColour* const spot = recolour ? recolour : colour;
        if (!HoldsSpot(spot)) {
            // A registration colour is noted, yet still drawn with the process inks, because it
            // belongs on them too.
            if (spot && spot->IsRegistration())
                hasRegistered = true;
            return beneath;
        }
        // Searching and adding must be one step, or two threads that meet the same spot could both
        // add it.
        const std::scoped_lock lock(noting);
        if (!HasPlate(spots, *spot)) {
            // The plates are fixed here, so a spot that is not among them is drawn in the colours
            // of the mode beneath.
            if (isSettled)
                return beneath;
            // The list keeps a copy of its own with the tint set to 0, so that the entry does not
            // depend on the object that happened to be drawn first.
            std::shared_ptr<CColour> own = spot->NewAsUnlinked();
            own->SetTint(0);
            spots.push_back(std::move(own));
        }
        return leavesOut ? blank : beneath;
    }

    const CDrawMode    everything;
    const Blank        blank;
    const CDrawMode&   beneath;
    const bool         leavesOut, isSettled;
    const IOverprint*  overprint;
    const int          drawnInks;
    // Drawing goes through const methods, so what they note has to be mutable, and guarded by the
    // lock or atomic.
    mutable Spots      spots;
    mutable std::mutex noting;

    mutable std::atomic<bool>     hasRegistered = false;
    mutable std::atomic<unsigned> overprinted   = 0; // a bit for each set of inks
};

class PlateSearch : public CColourVisitor {
public:
    bool IsConst() const override { return true; }
    // Once found it stays found, whatever colours are visited later.
    void VisitColour(CColour* colour) override { found = found || TovixGDI::NeedsPlates(colour); }

    bool found = false;
};

bool NeedsPlates(const CFill& fill) {
    // A tween that is not complete needs no plates; otherwise one end that does is enough.
    if (const auto* const between = dynamic_cast<const CFillTween*>(&fill)) // each has its own recolouring
        return between->IsComplete() &&
               (NeedsPlates(*between->GetFirst()) || NeedsPlates(*between->GetSecond()));
    PlateSearch search;
    const_cast<CFill&>(fill).Accept(&search); // which changes nothing
    return search.found || NeedsPlates(fill.GetReColour());
}

// Of the process inks, or of the light that is missing
struct ProcessPixel {
    BYTE levels[4], alpha;

    // With wanted 0, a level of 1 still passes and 2 does not. A pixel with alpha 0 shows any
    // level, as nothing of it is seen.
    bool Shows(BYTE wanted) const {
        constexpr int rounding = 1; // light and ink round apart
        return alpha == 0 ||
               std::ranges::all_of(levels, [&](BYTE level) { return std::abs(level - wanted) <= rounding; });
    }
};

template <class Visit> // bool visit(ProcessPixel, x, y); false ends it
bool ForPixels(const CBitmap& bitmap, Visit visit) {
    const TovixPixels::View view = bitmap.GetView();
    const int               step = TovixPixels::Describe(view.layout).bitsPerPixel / 8;
    // Light is converted a run at a time into this buffer; inks are read straight from the row.
    TovixPixels::Colour32   run[TovixPixels::runLength];
    for (int y = 0; y < view.height; ++y)
        for (int x = 0, count; x < view.width; x += count) {
            count = std::min(TovixPixels::runLength, view.width - x);
            if (!IsInk(view.layout))
                TovixPixels::ReadAsSeen(view, x, y, count, run);
            for (int i = 0; i < count; ++i) {
                ProcessPixel pixel;
                if (IsInk(view.layout)) {
                    const BYTE* const inks = view.Row(y) + ptrdiff_t(x + i) * step;
                    std::copy_n(inks, 4, pixel.levels);
                    // Alpha lies either in rows of its own or in the fifth byte after the four
                    // inks; without transparency the pixel is opaque.
                    pixel.alpha = !view.HasTransparency() ? 255
                                  : view.alpha            ? view.AlphaRow(y)[x + i]
                                                          : inks[4];
                } else {
                    const DWORD dark = ~run[i];
                    // Light has three channels, so the first is repeated as the fourth level. A
                    // test that asks all four for the same level is not disturbed by it.
                    pixel = {{BYTE(dark), BYTE(dark >> 8), BYTE(dark >> 16), BYTE(dark)}, BYTE(run[i] >> 24)};
                }
                if (!visit(pixel, x + i, y))
                    return false;
            }
        }
    return true;
}

BYTE& ChannelAt(const TovixPixels::View& view, int x, int y, int channel) {
    return view.Row(y)[ptrdiff_t(x) * (TovixPixels::Describe(view.layout).bitsPerPixel / 8) + channel];
}

int AlphaAt(const TovixPixels::View& view, int x, int y) {
    // The byte before the next pixel is the last of this one: with 5 bytes per pixel, pixel 2 has
    // its alpha at 3 * 5 - 1 = 14.
    return !view.HasTransparency() ? 255
           : view.alpha            ? view.AlphaRow(y)[x]
                                   : ChannelAt(view, x + 1, y, -1); // the last one
}

// All there is of these
DWORD InksAt(int inks) {
    const auto amount = [&](int ink) { return BYTE(inks & ink ? 255 : 0); };
    return MakeKymc(amount(IOverprint::Cyan), amount(IOverprint::Magenta), amount(IOverprint::Yellow),
                    amount(IOverprint::Black));
}

void CopyInk(const CBitmap& to, const CBitmap& from, int channel) {
    const TovixPixels::View target = to.GetView(), source = from.GetView();
    // A bitmap copied to itself is left alone. The source must be at least as large as the target,
    // as its size is not checked.
    for (int y = 0; y < target.height && &to != &from; ++y)
        for (int x = 0; x < target.width; ++x)
            ChannelAt(target, x, y, channel) = ChannelAt(source, x, y, channel);
}

// What must lie above the ground, in greys with alpha, so that both together are the drawing; null: nothing.
// A channel of the levels tells how much ink it has.
Kernel::CPtr<CBitmap> GetInkAbove(const CBitmap& ground, const CBitmap& drawing, const CBitmap& levels,
                                  int channel) {
    const TovixPixels::View beneath = ground.GetView(), drawn = drawing.GetView(), ink = levels.GetView();
    const auto              above =
        Kernel::MakePtr<CMonoBitmap>(drawn.width, drawn.height, 16, Kernel::ColourOrder::GreyAlpha);
    const TovixPixels::View to  = above->GetView();
    BYTE                    any = 0;
    for (int y = 0; y < to.height; ++y)
        for (int x = 0; x < to.width; ++x) {
            const int  covered = AlphaAt(beneath, x, y), alpha = AlphaAt(drawn, x, y);
            // What is laid over the ground covers just the part that the ground leaves open. With
            // 100 covered and 200 wanted, 255 * 100 / 155 gives 165, and 165 over 100 comes to 200
            // again. The divisor cannot be 0, because alpha is above covered only if covered is
            // below 255.
            const BYTE rest        = alpha > covered ? BYTE(MulDiv(255, alpha - covered, 255 - covered)) : 0;
            ChannelAt(to, x, y, 0) = ~ChannelAt(ink, x, y, channel);
            ChannelAt(to, x, y, 1) = rest;
            any |= rest;
        }
    above->SetTransparent(true);
    return any ? above : nullptr;
}

// As much as there is of them in the other picture, which may be clearer
void TakeInks(const CBitmap& to, const CBitmap& from, DWORD kymc) {
    const BYTE              taken[] = {CyanOf(kymc), MagentaOf(kymc), YellowOf(kymc), BlackOf(kymc)};
    const TovixPixels::View view    = to.GetView();
    const int               step    = TovixPixels::Describe(view.layout).bitsPerPixel / 8;
    // The amount of ink is the level times its alpha, and it must survive under the alpha of the
    // target: level 200 at alpha 128 becomes 100 where the target is opaque. Clear pixels of the
    // target are skipped, as there would be nothing to divide by.
    ForPixels(from, [&](const ProcessPixel& pixel, int x, int y) {
        const int opacity = AlphaAt(view, x, y);
        for (int ink = 0; ink < 4; ++ink)
            if (taken[ink] && opacity)
                view.Row(y)[ptrdiff_t(x) * step + ink] =
                    BYTE(std::min(MulDiv(pixel.levels[ink], pixel.alpha, opacity), 255));
        return true;
    });
}

} // namespace

// The ink of a plate is on all four channels of a picture in inks, and else a grey. Where nothing is
// registered, the other plates need nothing.
void PlatedPicture::Add(const std::shared_ptr<const CColour>& spot, const CBitmap& drawnForIt) {
    // A process ink gets no plate: it goes into the picture, which must therefore exist already.
    if (!spot->IsSpotColour())
        return TakeInks(*bitmap, drawnForIt, spot->GetKYMC());
    const auto ink =
        Kernel::MakePtr<CMonoBitmap>(drawnForIt.Width(), drawnForIt.Height(), 8, Kernel::ColourOrder::Grey);
    const TovixPixels::View from = drawnForIt.GetView(), to = ink->GetView();
    const int               step  = TovixPixels::Describe(from.layout).bitsPerPixel / 8;
    // In light, paper is 255 and the exclusive or turns a grey into ink: 255 gives 0, and 0 gives
    // 255. Inks pass unchanged.
    const BYTE              paper = drawnForIt.IsCMYK() ? 0 : 255;
    BYTE                    any   = 0;
    for (int y = 0; y < to.height; ++y)
        for (int x = 0; x < to.width; ++x)
            any |= to.Row(y)[x] = from.Row(y)[ptrdiff_t(x) * step] ^ paper;
    // An empty plate of a spot colour is kept all the same, and PartOverprint counts on finding it
    // last in the list.
    if (any || !spot->IsRegistration())
        plates.push_back({spot, ink});
}

// An ink's alpha is that of all but what leaves it as it is. What knocks out has the same alpha for all inks
// and stays; above it each ink needs only the rest of its own.
void PlatedPicture::PartOverprint(std::span<const SpotPlate> drawings) {
    constexpr std::pair<IOverprint::Inks, const char16_t*> processInks[] = {
        {IOverprint::Cyan, u"Cyan"},
        {IOverprint::Magenta, u"Magenta"},
        {IOverprint::Yellow, u"Yellow"},
        {IOverprint::Black, u"Black"}}; // last, for readers that know no overprinting
    const auto      isOfProcess = [](const SpotPlate& drawing) { return !drawing.spot->IsSpotColour(); };
    // The drawings must come as PlatePasses::Draw makes them, process inks before spots and at
    // least one of the former. The last of these was made without anything that overprints, so it
    // is the part that knocks out.
    const auto      firstSpot   = std::ranges::find_if_not(drawings, isOfProcess);
    const std::span ofProcess(drawings.begin(), firstSpot), ofSpots(firstSpot, drawings.end());
    const CBitmap&  knockout = *ofProcess.back().ink;
    const auto      part     = [&](const std::shared_ptr<const CColour>& ink, const CBitmap& drawn,
                          const CBitmap& levels, int channel) {
        if (const auto rest = GetInkAbove(knockout, drawn, levels, channel))
            over.push_back({ink, rest});
    };
    for (const SpotPlate& drawing : ofSpots) {
        Add(drawing.spot, *drawing.ink);
        if (!drawing.spot->IsRegistration())
            part(drawing.spot, *drawing.ink, *plates.back().ink, 0);
    }
    for (int channel = 0; channel < 4; ++channel) {
        const auto& [ink, name] = processInks[channel];
        const DWORD kymc        = InksAt(ink);
        // An ink that nothing leaves as it is has no drawing of its own, and the full picture
        // serves for it.
        const auto  own         = std::ranges::find_if(
                     ofProcess, [&](const SpotPlate& drawing) { return drawing.spot->GetKYMC() & kymc; });
        const CBitmap& drawn = own != ofProcess.end() ? *own->ink : *bitmap;
        part(std::make_shared<CCMYKColour>(kymc, name), drawn, drawn, channel);
        // The rest above must be taken before this copy. Each round changes one channel alone, so
        // later inks still find theirs intact in the picture.
        CopyInk(*bitmap, drawn, channel);
    }
    // This has to wait for the loop, which may still read the picture's old alpha.
    Kernel::CopyAlpha(*bitmap, knockout.GetSourceView());
}

const SpotPlate* PlatedPicture::FindOnlyInk() const {
    const auto tellsAll = [&](const SpotPlate& plate) {
        const bool everywhere = plate.spot->IsRegistration();
        return ForPixels(*bitmap, [&](const ProcessPixel& pixel, int x, int y) {
            // Beside a spot colour the process inks and the other plates must be empty.
            // Registration prints on all of them, so there they must show the same level as its
            // own plate.
            const BYTE beside = everywhere ? plate.ink->GetView().Row(y)[x] : 0;
            return pixel.Shows(beside) && std::ranges::all_of(plates, [&](const SpotPlate& other) {
                       return &other == &plate || pixel.alpha == 0 ||
                              other.ink->GetView().Row(y)[x] == beside;
                   });
        });
    };
    const auto found = std::ranges::find_if(plates, tellsAll);
    // The pointer leads into the list of plates and holds until that changes.
    return found != plates.end() ? &*found : nullptr;
}

bool PlatedPicture::CanBeStored() const {
    const bool ofSpots =
        std::ranges::any_of(plates, [](const SpotPlate& plate) { return !plate.spot->IsRegistration(); });
    // A picture in light can hold a spot colour just if one plate tells everything; one in inks
    // has room for more.
    return !ofSpots || bitmap->IsCMYK() || FindOnlyInk();
}

// Light, greys, plates and negatives have no inks that could stay.
PlatePasses::PlatePasses(const IPlateDevice* device, bool inInks, const CDrawMode* mode,
                         const IOverprint* overprint)
    : device(device), mode(mode),
      overprint(inInks && !IsPlate(mode) && (!mode || mode->GetBlendingMode()) ? overprint : nullptr),
      inInks(inInks), most(device ? device->GetMostPlates() : 0) {}

void PlatePasses::KeepPlates(const PlatedPicture& picture) {
    // Even an empty list counts as a decision: later passes then give no spot colour a plate.
    // Registration is not kept, and the device is told so.
    kept.emplace();
    for (const SpotPlate& plate : picture.plates)
        plate.spot->IsRegistration() ? device->WarnOfSpot(plate.spot.get()) : kept->push_back(plate.spot);
}

bool PlatePasses::Draw(const Pass& draw, bool oneInLight, bool andKnockout) const {
    if (!device && !overprint)
        return draw(nullptr, nullptr);
    // In light there is room for one plate at most, and for none if the caller does not want it.
    const size_t room = inInks ? most : std::min<size_t>(most, oneInLight);
    // With room for plates, this pass leaves out every spot colour it meets, before it is known
    // whether they all fit.
    SpotFinder   process(mode, room > 0, kept, overprint);
    if (!draw(&process, nullptr))
        return false;
    Spots spots = process.TakeSpots();
    if (device && spots.size() > room) {
        // True where the device's own limit is the cause, and not the light.
        const bool many = room == most && most > 0;
        // With 4 plates and 6 spot colours, those without process inks move to the front and the
        // first 4 keep their plates. The other 2 are reported and must be drawn in process inks.
        if (many) // in other inks, varnish and white would not look like anything
            std::ranges::stable_partition(spots,
                                          [](const Spot& spot) { return spot->GetUntintedKYMC() == 0; });
        for (const Spot& spot : std::span(spots).subspan(many ? room : 0))
            many ? device->WarnOfManySpots(spot.get()) : device->WarnOfSpot(spot.get());
        spots.resize(many ? room : 0);
        const SpotFinder few(mode, many, spots, overprint);
        // The first picture lacks the colours that have just lost their plates, so it is drawn
        // again. Without any room nothing was left out, and it can stay.
        if (room > 0 && !draw(many ? static_cast<const CDrawMode*>(&few) : mode, nullptr))
            return false;
    }
    for (const int inks : process.GetOverprintedInks()) {
        const SpotFinder others(mode, room > 0, spots, overprint, inks);
        // An entry with the spots alone has no process ink to give; it matters just to a caller
        // that needs the part that knocks out.
        if ((inks != IOverprint::Spots || andKnockout) &&
            !draw(&others, std::make_shared<CCMYKColour>(InksAt(inks))))
            return false;
    }
    if (!device)
        return true;
    // Registration is added after the count, so it takes no plate from a spot colour.
    if (process.HasRegistered() && !kept && most > 0)
        spots.push_back(std::make_shared<CRegistrationColour>());
    // The mode is held by a temporary that ends with the call, so the drawing must not keep a
    // pointer to it.
    return std::ranges::all_of(
        spots, [&](const Spot& spot) { return draw(device->MakePlateMode(*spot).get(), spot); });
}

PlatedPicture PlatePasses::Make(const Drawing& make, bool partsOverprint) const {
    const auto makeWith = [&](bool oneInLight) {
        PlatedPicture          picture;
        std::vector<SpotPlate> drawings;
        const bool             whole = Draw(
            [&](const CDrawMode* through, const Spot& spot) {
            const auto drawn = make(through);
            // A pass without a colour is the process picture. If the plates had to be reduced it
            // comes twice, and the later one replaces the first.
            if (!drawn || !spot)
                picture.bitmap = drawn;
            else if (partsOverprint && picture.bitmap->IsTransparent() &&
                     (!spot->IsSpotColour() || !drawings.empty())) // something overprints
                drawings.push_back({spot, drawn});
            else
                picture.Add(spot, *drawn);
            return drawn != nullptr;
            },
            oneInLight, partsOverprint);
        if (!whole)
            return PlatedPicture();
        if (!drawings.empty())
            picture.PartOverprint(drawings);
        return picture;
    };
    PlatedPicture picture = makeWith(true);
    // A picture in light with spot colours that no single plate can tell is made again without
    // plates. One that failed has none and counts as storable, so it is not tried twice.
    return kept || picture.CanBeStored() ? std::move(picture) : makeWith(false);
}

bool HoldsSpot(const CColour* colour) {
    return colour && colour->IsSpotColour() && !colour->IsRegistration();
}

// Registration counts here, unlike in HoldsSpot, since it needs a plate as well.
bool NeedsPlates(const CColour* colour) { return colour && colour->IsSpotColour(); }

bool NeedsPlates(const CAttributeBundle& paint) {
    // A chain of line styles is taken to need plates without a look at its parts; at worst this
    // costs a search that finds nothing.
    return NeedsPlates(*paint.GetFill()) ||
           dynamic_cast<const CLineStyleChain*>(paint.GetLineStyle()); // whose parts have their own
}

} // namespace TovixGDI
