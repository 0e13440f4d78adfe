#include "platform/pixels/Quantizer.h"

#include "platform/pixels/PaletteFinder.h"

#include <algorithm>
#include <array>

// Colours are counted in bins that grow coarser as a picture proves rich. The bins are cut into boxes, each
// cut where it lowers the squared error most, and the means of the boxes are then refined by Lloyd's method.

namespace Kernel {

namespace {

constexpr size_t fewestSlots = 1 << 10;
constexpr size_t mostSlots   = 1 << 16;
constexpr int    refinements = 6;

struct Mass {
    double                weight = 0;
    std::array<double, 3> sum{};

    void Add(const Mass& other, double sign = 1) {
        weight += sign * other.weight;
        for (int channel = 0; channel < 3; ++channel)
            sum[channel] += sign * other.sum[channel];
    }

    // The squared error around the mean is a constant less this.
    double Moment() const { return (sum[0] * sum[0] + sum[1] * sum[1] + sum[2] * sum[2]) / weight; }

    COLORREF Mean() const {
        return RGB(int(sum[0] / weight + 0.5), int(sum[1] / weight + 0.5), int(sum[2] / weight + 0.5));
    }
};

struct Sample {
    Mass     mass;
    COLORREF colour;

    int Level(int channel) const { return colour >> 8 * channel & 255; }
};

struct Box {
    std::span<Sample> samples;
    Mass              mass;
    double            gain    = -1; // of the best cut; below 0: one colour, nothing to cut
    int               channel = 0;
    int               level   = 0; // the last one of the lower half
};

Box MakeBox(std::span<Sample> samples) {
    Box box{samples};
    for (const Sample& sample : samples)
        box.mass.Add(sample.mass);

    for (int channel = 0; channel < 3; ++channel) {
        std::array<Mass, 256> levels{};
        for (const Sample& sample : samples)
            levels[sample.Level(channel)].Add(sample.mass);

        Mass lower, upper = box.mass;
        for (int level = 0; level < 255; ++level) {
            if (levels[level].weight == 0)
                continue;
            lower.Add(levels[level]);
            upper.Add(levels[level], -1);
            if (upper.weight <= 0)
                break;
            const double gain = std::max(0.0, lower.Moment() + upper.Moment() - box.mass.Moment());
            if (gain > box.gain) {
                box.gain    = gain;
                box.channel = channel;
                box.level   = level;
            }
        }
    }
    return box;
}

std::vector<RGBQUAD> CutIntoBoxes(std::span<Sample> samples, size_t count) {
    std::vector<Box> boxes{MakeBox(samples)};
    while (boxes.size() < count) {
        const auto best = std::ranges::max_element(boxes, {}, &Box::gain);
        if (best->gain < 0)
            break;
        const Box  whole = *best;
        const auto middle =
            std::partition(whole.samples.begin(), whole.samples.end(),
                           [&](const Sample& sample) { return sample.Level(whole.channel) <= whole.level; });
        *best = MakeBox({whole.samples.begin(), middle});
        boxes.push_back(MakeBox({middle, whole.samples.end()}));
    }

    std::vector<RGBQUAD> palette;
    for (const Box& box : boxes)
        palette.push_back(TovixPixels::ToQuad(box.mass.Mean()));
    return palette;
}

// Each entry moves to the mean of the colours that choose it.
void Refine(std::vector<RGBQUAD>& palette, std::span<const Sample> samples) {
    TovixPixels::PaletteFinder finder(palette);
    std::vector<Mass>          chosen(palette.size());
    for (const Sample& sample : samples)
        chosen[finder(sample.colour)].Add(sample.mass);
    for (size_t i = 0; i < palette.size(); ++i)
        if (chosen[i].weight > 0)
            palette[i] = TovixPixels::ToQuad(chosen[i].Mean());
}

int Distance(COLORREF a, COLORREF b) {
    int sum = 0;
    for (int shift = 0; shift < 24; shift += 8) {
        const int difference = int(a >> shift & 255) - int(b >> shift & 255);
        sum += difference * difference;
    }
    return sum;
}

// An even colour has soft edges around it, which draw the mean of its entry away: black is to stay black. So
// an entry becomes the colour that it mostly stands for. Of two entries, the one for paper tells that the
// other is ink, and ink in lines so thin that they are all edge is the colour farthest from the paper.
// Photographs have no such colours, and keep their means. So do two entries for pictures of many colours, of
// which a part would else go over to the other entry, and be lost.
void TakeEvenColours(std::vector<RGBQUAD>& palette, std::span<const Sample> samples) {
    struct Share {
        double        weight = 0, lost = 0;
        const Sample* foremost = nullptr;
    };
    TovixPixels::PaletteFinder finder(palette);
    std::vector<Share>         shares(palette.size());
    for (const Sample& sample : samples) {
        Share& share = shares[finder(sample.colour)];
        share.weight += sample.mass.weight;
        if (!share.foremost || sample.mass.weight > share.foremost->mass.weight)
            share.foremost = &sample;
    }

    const bool isPair = palette.size() == 2;
    const auto isEven = [&](const Share& share) {
        return share.foremost && share.foremost->mass.weight >= share.weight * (isPair ? 0.25 : 0.75);
    };
    std::vector<RGBQUAD> even = palette;
    for (size_t i = 0; i < palette.size(); ++i)
        if (isEven(shares[i]))
            even[i] = TovixPixels::ToQuad(shares[i].foremost->colour);
        else if (isPair && isEven(shares[1 - i])) {
            const COLORREF paper    = shares[1 - i].foremost->colour;
            const auto     distance = [&](const Sample& sample) {
                return size_t(finder(sample.colour)) == i ? Distance(sample.colour, paper) : -1;
            };
            even[i] = TovixPixels::ToQuad(std::ranges::max_element(samples, {}, distance)->colour);
        }

    if (isPair) {
        TovixPixels::PaletteFinder chooses(even);
        for (const Sample& sample : samples)
            if (const auto before = finder(sample.colour); chooses(sample.colour) != before)
                shares[before].lost += sample.mass.weight;
        if (std::ranges::any_of(shares, [](const Share& share) { return share.lost > share.weight / 3; }))
            return;
    }
    palette = std::move(even);
}

} // namespace

CQuantizer::CQuantizer(unsigned maxColours, unsigned levels)
    : colourCount(maxColours), mask((0xFF00u >> std::clamp(levels, 1u, 8u) & 0xFF) * 0x010101),
      bins(fewestSlots) {}

CQuantizer::Bin& CQuantizer::FindBin(DWORD key) {
    const size_t last = bins.size() - 1;
    size_t       slot = key * 0x9E3779B1u >> 16 & last;
    while (bins[slot].weight && bins[slot].key != key)
        slot = (slot + 1) & last;
    return bins[slot];
}

// A larger table while there is one, then one bit less of each channel
void CQuantizer::MakeRoom() {
    const bool       grow = bins.size() < mostSlots;
    std::vector<Bin> old(grow ? bins.size() * 4 : bins.size());
    old.swap(bins);
    if (!grow)
        mask = (mask << 1 & 0xFF) * 0x010101;

    usedBins = 0;
    for (const Bin& from : old) {
        if (!from.weight)
            continue;
        Bin& to = FindBin(from.key & mask);
        usedBins += !to.weight;
        to.key = from.key & mask;
        to.weight += from.weight;
        for (int channel = 0; channel < 3; ++channel)
            to.sum[channel] += from.sum[channel];
    }
}

void CQuantizer::AddColour(DWORD colour, BYTE weight) {
    const unsigned share = std::max<unsigned>(weight, 1);
    Bin&           bin   = FindBin(colour & mask);
    usedBins += !bin.weight;
    bin.key = colour & mask;
    bin.weight += share;
    for (int channel = 0; channel < 3; ++channel)
        bin.sum[channel] += share * (colour >> 8 * channel & 255);

    while (usedBins > bins.size() / 2)
        MakeRoom();
}

void CQuantizer::SetColourTable(RGBQUAD* table) const {
    std::fill_n(table, colourCount, RGBQUAD{});
    if (!usedBins || !colourCount)
        return;

    std::vector<Sample> samples;
    for (const Bin& bin : bins)
        if (bin.weight) {
            const Mass mass{double(bin.weight), {double(bin.sum[0]), double(bin.sum[1]), double(bin.sum[2])}};
            samples.push_back({mass, mass.Mean()});
        }

    std::vector<RGBQUAD> palette = CutIntoBoxes(samples, std::min(colourCount, 256u));
    for (int round = 0; round < refinements && samples.size() > palette.size(); ++round)
        Refine(palette, samples);
    if (samples.size() > palette.size())
        TakeEvenColours(palette, samples);
    std::ranges::sort(palette, {}, TovixPixels::ToColour);
    std::ranges::copy(palette, table);
}

} // namespace Kernel
