#include "platform/icm/Transform.h"

#include "platform/common/Bands.h"
#include "platform/icm/Link.h"
#include "platform/icm/Tones.h"
#include "platform/icm/Translator.h"

#include <cstring>
#include <deque>
#include <mutex>

namespace TovixICM {

struct Transform {
    Transform(Recipe madeOf, std::vector<Stage> stages)
        : recipe(std::move(madeOf)), translator(std::move(stages), ChannelsOf(recipe.from),
                                                ChannelsOf(recipe.to), recipe.blackInkStays) {}

    Recipe     recipe;
    Translator translator;

    mutable std::once_flag greysMade;
    mutable GreyTable      blackInkOfGreys;
};

namespace {

// Knows every transform that is in use, and keeps those last asked for alive: each picture of a document
// asks anew.
class TransformTable {
public:
    HTRANSFORM Get(const Recipe& recipe) {
        const std::lock_guard lock(mutex);
        HTRANSFORM            transform = Find(recipe);
        if (!transform) {
            std::vector<Stage> stages = Link(recipe);
            if (stages.empty())
                return nullptr;
            transform = std::make_shared<const Transform>(recipe, std::move(stages));
            known.push_back(transform);
        }
        std::erase(recent, transform);
        recent.push_front(transform);
        if (recent.size() > keptAlive)
            recent.pop_back();
        return transform;
    }

private:
    static constexpr size_t keptAlive = 16;

    HTRANSFORM Find(const Recipe& recipe) {
        std::erase_if(known, [](const auto& entry) { return entry.expired(); });
        for (const auto& entry : known)
            if (HTRANSFORM transform = entry.lock(); transform && transform->recipe == recipe)
                return transform;
        return nullptr;
    }

    std::mutex                                  mutex;
    std::vector<std::weak_ptr<const Transform>> known;
    std::deque<HTRANSFORM>                      recent;
};

PixelFormat Describe(BMFORMAT format) {
    switch (format) {
    case BM_RGBTRIPLETS:
        return {3, 3, false, {2, 1, 0}};
    case BM_BGRTRIPLETS:
        return {3, 3, false, {0, 1, 2}};
    case BM_xRGBQUADS:
        return {4, 3, false, {2, 1, 0}};
    case BM_xBGRQUADS:
        return {4, 3, false, {0, 1, 2}};
    case BM_CMYKQUADS:
        return {4, 4, false, {3, 2, 1, 0}};
    case BM_KYMCQUADS:
        return {4, 4, false, {0, 1, 2, 3}};
    case BM_KYMCA40:
        return {5, 4, false, {0, 1, 2, 3}};
    case BM_BGR48:
        return {6, 3, true, {4, 2, 0}};
    case BM_RGB48:
        return {6, 3, true, {0, 2, 4}};
    case BM_BGRA64:
        return {8, 3, true, {4, 2, 0}};
    case BM_RGBA64:
        return {8, 3, true, {0, 2, 4}};
    default:
        return {};
    }
}

PixelFormat Describe(COLORTYPE type) {
    return {8, type == COLOR_RGB ? 3 : type == COLOR_CMYK ? 4 : 0, true, {0, 2, 4, 6}};
}

template <class Byte>
struct Rows {
    Rows(Byte* top, const PixelFormat& pixel, int width, int count, ptrdiff_t step)
        : first(top), format(pixel), length(ptrdiff_t(width) * pixel.pixelBytes), height(count),
          stride(step ? step : (length + 3) / 4 * 4) {}

    Byte*     operator[](int y) const { return first + y * stride; }
    uintptr_t Begin() const { return uintptr_t(std::min(first, (*this)[height - 1])); }
    uintptr_t End() const { return uintptr_t(std::max(first, (*this)[height - 1])) + length; }

    Byte*       first;
    PixelFormat format;
    ptrdiff_t   length;
    int         height;
    ptrdiff_t   stride;
};

// Would writing a pixel destroy one that has not been read yet?
bool GetInEachOthersWay(const Rows<const BYTE>& from, const Rows<BYTE>& to) {
    const bool inPlace = from.first == to.first && from.stride == to.stride && from.length >= to.length;
    return !inPlace && from.Begin() < to.End() && to.Begin() < from.End();
}

std::vector<BYTE> CopyOf(const Rows<const BYTE>& rows) {
    std::vector<BYTE> copy(rows.length * rows.height);
    for (int y = 0; y < rows.height; ++y)
        std::memcpy(&copy[y * rows.length], rows[y], rows.length);
    return copy;
}

} // namespace

int BytesPerPixel(BMFORMAT format) { return Describe(format).pixelBytes; }

HTRANSFORM Make(const HPROFILE& from, const HPROFILE& to, const HPROFILE& proof, DWORD intent, DWORD flags) {
    // Into itself a press profile would mix its inks anew, and black text would print in four colours.
    const bool idle = HaveSameBytes(from, to) && (!proof || HaveSameBytes(proof, to));
    if (!from || !to || idle)
        return nullptr;

    // LCS_GM_IMAGES is what a space has whose host chose nothing.
    const bool            chosen   = intent == LCS_GM_BUSINESS || intent == LCS_GM_ABS_COLORIMETRIC;
    const bool            relative = flags & USE_RELATIVE_COLORIMETRIC && !chosen;
    const bool            presses  = ChannelsOf(from) == 4 && ChannelsOf(to) == 4;
    static TransformTable table;
    return table.Get({.from                   = from,
                      .to                     = to,
                      .proof                  = proof,
                      .intent                 = relative ? LCS_GM_GRAPHICS : intent,
                      .blackPointCompensation = relative,
                      .gamutCheck             = proof && (flags & ENABLE_GAMUT_CHECKING),
                      .blackInkStays          = presses && (flags & KEEP_BLACK_INK)});
}

HTRANSFORM Make(const LOGCOLORSPACEW& from, const HPROFILE& to, const HPROFILE& proof, DWORD flags) {
    const HPROFILE source = from.lcsCSType == LCS_CALIBRATED_RGB ? Open(FileNameOf(from)) : Srgb();
    return Make(source, to, proof, from.lcsIntent, flags);
}

bool Joins(const HTRANSFORM& transform, COLORTYPE from, COLORTYPE to) {
    return transform && transform->translator.Takes(Describe(from), Describe(to));
}

const GreyTable* GetBlackInkOfGreys(const HTRANSFORM& transform) {
    if (!Joins(transform, COLOR_RGB, COLOR_CMYK))
        return nullptr;
    std::call_once(transform->greysMade,
                   [&] { transform->blackInkOfGreys = MakeBlackInkOfGreys(transform); });
    return &transform->blackInkOfGreys;
}

HPROFILE GetDestination(const HTRANSFORM& transform) { return transform ? transform->recipe.to : nullptr; }

bool Bitmap(const HTRANSFORM& transform, const void* from, BMFORMAT fromFormat, int width, int height,
            ptrdiff_t fromStride, void* to, BMFORMAT toFormat, ptrdiff_t toStride) {
    Rows       source(static_cast<const BYTE*>(from), Describe(fromFormat), width, height, fromStride);
    const Rows target(static_cast<BYTE*>(to), Describe(toFormat), width, height, toStride);
    if (!transform || !transform->translator.Takes(source.format, target.format) || width < 0 || height < 0)
        return false;
    if (width == 0 || height == 0)
        return true;
    if (!from || !to)
        return false;

    std::vector<BYTE> copy;
    if (GetInEachOthersWay(source, target)) {
        copy          = CopyOf(source);
        source.first  = copy.data();
        source.stride = source.length;
    }
    const auto translate = [&](int top, int bottom) {
        for (int y = top; y < bottom; ++y)
            transform->translator.Row(source[y], source.format, target[y], target.format, width);
    };
    if (height == 1) // spans and single colours should not have to ask for the processors
        translate(0, 1);
    else
        ParallelRows(height, width, translate);
    return true;
}

bool Colours(const HTRANSFORM& transform, const WORD (*from)[4], size_t count, COLORTYPE fromType,
             WORD (*to)[4], COLORTYPE toType) {
    if (!Joins(transform, fromType, toType) || count > INT32_MAX)
        return false;
    transform->translator.Row(reinterpret_cast<const BYTE*>(from), Describe(fromType),
                              reinterpret_cast<BYTE*>(to), Describe(toType), int(count));
    return true;
}

} // namespace TovixICM
