#include "src/rendertree/output/PlatedPicture.h"

#include "platform/pixels/PixelServices.h"
#include "src/attributes/AttributeBundle.h"
#include "src/bitmaps/MonoBitmap.h"
#include "src/colour/ColourVisitor.h"
#include "src/fills/FillTween.h"
#include "src/lines/LineStyleChain.h"

#include <algorithm>
#include <atomic>

namespace TovixGDI {
namespace {

using Spots = IPlateDevice::Spots;

bool HasPlate(const Spots& spots, const CColour& spot) {
    return std::ranges::any_of(spots, [&](const auto& known) { return ShareAPlate(*known, spot); });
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

// Notes the spot colours that pass, and leaves out those that have plates.
class SpotFinder : public CDrawMode {
public:
    // No others than the known ones have plates.
    SpotFinder(const CDrawMode* beneath, bool leavesOut, const std::optional<Spots>& known)
        : beneath(beneath ? *beneath : everything), leavesOut(leavesOut), isSettled(known),
          spots(known.value_or(Spots())) {}

    Spots TakeSpots() { return std::move(spots); }
    bool  HasRegistered() const { return hasRegistered; }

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
        if (const CDrawMode& mode = ModeFor(recolour, nullptr); &mode != &everything)
            mode.Process(bitmap, transform, recolour);
    }

private:
    const CDrawMode& ModeFor(const CColour* recolour, const CColour* colour) const {
        const CColour* const spot = recolour ? recolour : colour;
        if (!HoldsSpot(spot)) {
            if (spot && spot->IsRegistration())
                hasRegistered = true;
            return beneath;
        }
        const std::scoped_lock lock(noting);
        if (!HasPlate(spots, *spot)) {
            if (isSettled)
                return beneath;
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
    mutable Spots      spots;
    mutable std::mutex noting;

    mutable std::atomic<bool> hasRegistered = false;
};

class SpotSearch : public CColourVisitor {
public:
    bool IsConst() const override { return true; }
    void VisitColour(CColour* colour) override { found = found || TovixGDI::HoldsSpot(colour); }

    bool found = false;
};

bool HoldsSpot(const CFill& fill) {
    if (const auto* const between = dynamic_cast<const CFillTween*>(&fill)) // each has its own recolouring
        return between->IsComplete() && (HoldsSpot(*between->GetFirst()) || HoldsSpot(*between->GetSecond()));
    SpotSearch search;
    const_cast<CFill&>(fill).Accept(&search); // which changes nothing
    return search.found || HoldsSpot(fill.GetReColour());
}

} // namespace

// Its ink is on all four channels of a picture in inks, and else a grey.
void PlatedPicture::Add(const std::shared_ptr<const CColour>& spot, const CBitmap& drawnForIt) {
    const auto ink =
        Kernel::MakePtr<CMonoBitmap>(drawnForIt.Width(), drawnForIt.Height(), 8, Kernel::ColourOrder::Grey);
    const pixels::View from = drawnForIt.GetView(), to = ink->GetView();
    const int          step  = pixels::Describe(from.layout).bitsPerPixel / 8;
    const BYTE         paper = drawnForIt.IsCMYK() ? 0 : 255;
    for (int y = 0; y < to.height; ++y)
        for (int x = 0; x < to.width; ++x)
            to.Row(y)[x] = from.Row(y)[ptrdiff_t(x) * step] ^ paper;
    plates.push_back({spot, ink});
}

PlatePasses::PlatePasses(const IPlateDevice* device, bool inInks, const CDrawMode* mode)
    : device(device), mode(mode), most(device && inInks ? device->GetMostPlates() : 0) {}

void PlatePasses::KeepPlates(const PlatedPicture& picture) {
    kept.emplace();
    for (const SpotPlate& plate : picture.plates)
        kept->push_back(plate.spot);
}

bool PlatePasses::Draw(const Pass& draw) const {
    if (!device)
        return draw(nullptr, nullptr);
    SpotFinder process(mode, most > 0, kept);
    if (!draw(&process, nullptr))
        return false;
    Spots spots = process.TakeSpots();
    if (spots.size() > most) {
        for (const Spot& spot : spots)
            device->WarnOfSpot(spot.get());
        return most == 0 || draw(mode, nullptr);
    }
    if (process.HasRegistered() && !kept && most > 0) {
        for (const Spot& spot : device->GetSpots())
            if (!HasPlate(spots, *spot))
                spots.size() < most ? spots.push_back(spot) : device->WarnOfSpot(spot.get());
    }
    return std::ranges::all_of(
        spots, [&](const Spot& spot) { return draw(device->MakePlateMode(*spot).get(), spot); });
}

PlatedPicture PlatePasses::Make(const Drawing& make) const {
    PlatedPicture picture;
    const bool    whole = Draw([&](const CDrawMode* through, const Spot& spot) {
        const auto drawn = make(through);
        if (drawn && spot)
            picture.Add(spot, *drawn);
        else
            picture.bitmap = drawn;
        return drawn != nullptr;
    });
    return whole ? std::move(picture) : PlatedPicture();
}

bool HoldsSpot(const CColour* colour) {
    return colour && colour->IsSpotColour() && !colour->IsRegistration();
}

bool ShareAPlate(const CColour& spot, const CColour& other) {
    return spot.GetColourName() == other.GetColourName();
}

bool HoldsSpot(const CAttributeBundle& paint) {
    return HoldsSpot(*paint.GetFill()) ||
           dynamic_cast<const CLineStyleChain*>(paint.GetLineStyle()); // whose parts have their own
}

} // namespace TovixGDI
