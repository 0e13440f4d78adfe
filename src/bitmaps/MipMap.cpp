/*
 * Makes a chain of shrinking copies of a bitmap and picks the one that suits a wanted size. Create
 * puts the original at level 0 and adds a bitmap for each size that CalculateRequiredSubMapSizes
 * lists. A level that could not be made stays in the chain as null, so that level numbers keep
 * their meaning. The searches by size rely on sizes falling from level to level, and first fit the
 * wish to the original's proportions with GetAspectSize. Loading takes the stored chain as it
 * comes, without Create.
 */
#include "src/bitmaps/MipMap.h"

#include "platform/base/Errors.h"
#include "platform/base/Verify.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/PictureCodecs.h"

#include <algorithm>
#include <ranges>

namespace TovixGDI {

using Kernel::CPtr;

const CRuntimeClass MipMap::classInfo{"TovixGDI::MipMap", 0xFFFF, false, nullptr,
                                      []() -> CObject* { return std::make_unique<MipMap>().release(); }};

const CSize MipMap::DefaultSmallestSubMapSize(1, 1);

namespace {

constexpr int SubMapQuality = 30;

// In double, because 50000 x 50000 is already more than an int holds.
double Area(CSize size) { return double(size.cx) * size.cy; }

bool Covers(CSize outer, CSize inner) { return outer.cx >= inner.cx && outer.cy >= inner.cy; }

// The last of the levels, in the order given, before one fails the test; or else the first of them
template <class Levels, class Test>
CPtr<CBitmap> LastThatPasses(Levels&& levels, Test passes) {
    CPtr<CBitmap> result = *levels.begin();
    for (const CPtr<CBitmap>& level : levels) {
        if (!level)
            continue;
        // Sizes run one way along the chain, so nothing after the first failure can pass.
        if (!passes(level->Size()))
            break;
        result = level;
    }
    return result;
}

CPtr<CLtBitmap> Narrow(const CPtr<CBitmap>& bitmap) {
    auto narrowed = boost::dynamic_pointer_cast<CLtBitmap>(bitmap);
    TC_VERIFY(narrowed);
    return narrowed;
}

// A sub-map can be made again, so it is stored small and lossy. Others may hold it: a copy takes the label.
CPtr<CBitmap> LabelForStoring(const CPtr<CBitmap>& subMap) {
    const auto* bitmap = dynamic_cast<const CLtBitmap*>(subMap.get());
    const auto  copy   = bitmap ? bitmap->Clone() : nullptr;
    if (!copy)
        return subMap;
    copy->SetContainerFormat(ContainerFormat::HdPhoto);
    copy->SetSerializeQuality(SubMapQuality);
    return copy;
}

// The original is stored without loss, whatever kind of file it came from.
CPtr<CBitmap> LabelLossless(const CPtr<CBitmap>& original) {
    const auto* bitmap = dynamic_cast<const CLtBitmap*>(original.get());
    if (!bitmap || bitmap->GetContainerFormat() == ContainerFormat::Png)
        return original;
    const auto copy = bitmap->Clone();
    // Going on with the old label could store the original with losses, and there is nothing to
    // make it from again.
    if (!copy)
        AfxThrowMemoryException();
    copy->SetContainerFormat(ContainerFormat::Png);
    return copy;
}

} // namespace

MipMap::MipMap(CPtr<CBitmap> original, CSize smallest, ResampleOption::Type option) {
    Create(std::move(original), smallest, option);
}

MipMap::MipMap(CPtr<CBitmap> original, const Bitmaps& ready, CSize smallest, ResampleOption::Type option) {
    Create(std::move(original), ready, smallest, option);
}

MipMap::MipMap(const MipMap& other) : IPropHandler(), TCObject(), CRefCount() {
    // Gaps are copied as gaps, or the levels after them would move up.
    for (const CPtr<CBitmap>& level : other.levels)
        levels.push_back(level ? level->Clone() : nullptr);
}

CPtr<MipMap> MipMap::Clone() const { return Kernel::MakePtr<MipMap>(*this); }

void MipMap::Create(CPtr<CBitmap> original, CSize smallest, ResampleOption::Type option) {
    Create(std::move(original), {}, smallest, option);
}

void MipMap::Create(CPtr<CBitmap> original, const Bitmaps& ready, CSize smallest,
                    ResampleOption::Type option) {
    TC_VERIFY(levels.empty());
    if (!TC_VERIFY(original))
        throw CException("You must specify an original bitmap when constructing a mitmap.");

    levels.push_back(original);
    for (const CSize size : CalculateRequiredSubMapSizes(original->Size(), smallest)) {
        const auto found =
            std::ranges::find_if(ready, [&](const auto& map) { return map && map->Size() == size; });
        // Scaled from the original, not from the level above, so losses do not add up.
        levels.push_back(found != ready.end() ? *found : CreateScaledCopy(*original, size, option));
        TC_VERIFY(levels.back());
    }
}

// Halves round up, and at least one size comes out. 100 x 30 with a smallest of 1 x 1 gives 50 x
// 15, 25 x 8, 13 x 4, 7 x 2 and 4 x 1, where the height ends it. A side of 1 stays 1, so a
// smallest of 0 would loop for ever without the max.
std::vector<CSize> MipMap::CalculateRequiredSubMapSizes(CSize size, CSize smallest) {
    std::vector<CSize> sizes;
    do {
        size = CSize(size.cx - size.cx / 2, size.cy - size.cy / 2);
        sizes.push_back(size);
    } while (size.cx > std::max(smallest.cx, 1) && size.cy > std::max(smallest.cy, 1));
    return sizes;
}

unsigned MipMap::GetMaxMipMapLevel() const { return levels.empty() ? 0 : levels.size() - 1; }

CPtr<CBitmap> MipMap::GetBitmap(unsigned level) const {
    return levels.empty() ? nullptr : levels[std::min(level, GetMaxMipMapLevel())];
}

CSize MipMap::GetSize(unsigned level) const {
    const CPtr<CBitmap> bitmap = GetBitmap(level);
    return TC_VERIFY(bitmap) ? bitmap->Size() : CSize();
}

CSize MipMap::GetAspectSize(CSize wanted) const {
    const CSize full = GetSize(0);
    if (!Covers(wanted, {1, 1}) || !Covers(full, {1, 1}))
        return {};

    // In whole numbers, so that the side that decides comes out as it was asked for
    const bool    byWidth = int64_t(wanted.cx) * full.cy >= int64_t(wanted.cy) * full.cx;
    const int64_t over    = byWidth ? wanted.cx : wanted.cy;
    const int64_t under   = byWidth ? full.cx : full.cy;
    // Rounded up, so the result is not smaller than the wish. From 400 x 300 with 100 x 100
    // wanted, the height decides and the width is (400 * 100 + 299) / 300 = 134.
    const auto    scaled  = [&](int side) { return Clamp<int>((side * over + under - 1) / under); };
    return CSize(scaled(full.cx), scaled(full.cy));
}

CPtr<CBitmap> MipMap::GetBitmap(CSize wanted, Get::Value rule) const {
    if (!TC_VERIFY(rule >= Get::Nearest && rule <= Get::Smallest) || levels.empty())
        return nullptr;
    const CSize size = GetAspectSize(wanted);
    // An empty wish, or an original without pixels, gets the last level.
    if (!TC_VERIFY(Covers(size, {1, 1})))
        return levels.back();
    if (rule == Get::Nearest)
        return GetBitmap_Nearest(size);
    return rule == Get::Largest ? GetBitmap_Largest(size) : GetBitmap_Smallest(size);
}

CPtr<CBitmap> MipMap::GetBitmap_Nearest(CSize size) const {
    CPtr<CBitmap> result = levels.front();
    for (const CPtr<CBitmap>& smaller : levels) {
        if (!smaller)
            continue;
        // Areas are compared, so 1.5 times the side becomes 2.25. With squares of 400, 200 and
        // 100, a wish of 290 has an area of 84100, below 2.25 * 40000 = 90000, and gets 200; a
        // wish of 300 reaches 90000 and stays with 400.
        if (Area(size) > Area(result->Size()) || Area(size) >= 2.25 * Area(smaller->Size()))
            break;
        result = smaller;
    }
    return result;
}

CPtr<CBitmap> MipMap::GetBitmap_Largest(CSize size) const {
    // Goes down from the original, which is the answer if no level covers the size.
    return LastThatPasses(levels, [&](CSize level) { return Covers(level, size); });
}

CPtr<CBitmap> MipMap::GetBitmap_Smallest(CSize size) const {
    // Goes up from the smallest, which is the answer if no level fits. With squares of 400, 200
    // and 100 and a wish of 150 this gives 100, where GetBitmap_Largest gives 200.
    return LastThatPasses(levels | std::views::reverse, [&](CSize level) { return Covers(size, level); });
}

CPtr<CLtBitmap> MipMap::GetLtBitmap(unsigned level) const { return Narrow(GetBitmap(level)); }

CPtr<CLtBitmap> MipMap::GetLtBitmap(CSize size, Get::Value rule) const {
    return Narrow(GetBitmap(size, rule));
}

bool MipMap::SetBitmap(CPtr<CBitmap> bitmap, unsigned level) {
    if (!TC_VERIFY(bitmap && level < levels.size()))
        return false;
    const CSize size = GetSize(level);
    // A missing level has no size to match, so a gap cannot be filled here. The other levels are
    // not made again.
    if (!TC_VERIFY(Covers(size, {1, 1}) && size == bitmap->Size()))
        return false;
    levels[level] = std::move(bitmap);
    return true;
}

bool MipMap::GetProperties(IClassProperty* node) const {
    Bitmaps stored;
    // The list is empty just for level 0, which so gets the lossless label.
    for (const CPtr<CBitmap>& level : levels)
        stored.push_back(stored.empty() ? LabelLossless(level) : LabelForStoring(level));
    return CP_SaveList(node, "Bitmaps", stored);
}

bool MipMap::SetProperties(IClassProperty* node) {
    CP_LoadList(node, "Bitmaps", levels); // what cannot be read is missing
    return true;
}

} // namespace TovixGDI
