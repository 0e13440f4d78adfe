#include "platform/codecs/Codec.h"

#include "platform/base/Numbers.h"
#include "platform/base/Text.h"
#include "platform/codecs/Conversion.h"
#include "platform/codecs/Libraries.h"
#include "platform/codecs/Reader.h"
#include "platform/pixels/ColourRows.h"
#include "platform/pixels/PixelServices.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <unistd.h>

namespace TovixIMG {

using namespace ImportLib;
using TovixPixels::Layout;
using TovixPixels::View;

namespace {

constexpr int64_t usualLimit = 1 << 28;

std::atomic<int64_t> pixelLimit =
    std::max<int64_t>(usualLimit, int64_t(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGE_SIZE) / 16);

template <class Test>
const Codec* FindCodec(Test test) {
    for (const Codec* codec :
         {&LibPNG::GetCodec(), &LibJPEG::GetCodec(), &LibTiff::GetCodec(), &LibGif::GetCodec(),
          &LibHDP::GetCodec(), &LibBMP::GetCodec(), &LibJ2K::GetCodec(), &LibPsd::GetCodec(),
          &LibRAS::GetCodec(), &LibPCX::GetCodec(), &LibTGA::GetCodec()})
        if (test(*codec))
            return codec;
    return nullptr;
}

bool ReadHeader(Reader& reader, Header& header) {
    return reader.ReadHeader(header) && header.width > 0 && header.height > 0 &&
           header.layout != Layout::None;
}

int WholeResolution(double dotsPerInch) {
    constexpr double most = 1e6;
    return dotsPerInch > 0 && dotsPerInch <= most ? RoundHalfUp(dotsPerInch) : 0;
}

// Without pixels; the palette stays the header's.
Picture ShapeOf(const Header& header) {
    View view{header.layout, header.width, header.height};
    view.palette          = header.palette;
    view.transparentIndex = header.transparentIndex;
    return {view, header.keyColour, WholeResolution(header.xResolution), WholeResolution(header.yResolution)};
}

// A bitmap may have more entries in its palette than it was asked for.
bool StoreAlike(View target, const View& plan) {
    target.palette = target.palette.first(std::min(target.palette.size(), plan.UsablePalette().size()));
    return target.layout == plan.layout && HaveSameStoredForm(target, plan);
}

// The planned picture out of the stored one, which is read into memory of its own
bool ReadAndConvert(Reader& reader, Picture stored, const View& to, int halvings,
                    const ImportOptions& options) {
    const int reduced = halvings ? reader.Reduce(halvings) : 0;
    View      shape   = stored.view;
    shape.width       = ((shape.width - 1) >> reduced) + 1;
    shape.height      = ((shape.height - 1) >> reduced) + 1;

    stored.view                  = NewPixels(shape);
    stored.view.transparentIndex = shape.transparentIndex;
    if (stored.view.IsEmpty() || !reader.ReadPixels(stored.view))
        return false;
    Import(to, stored, halvings - reduced, options);
    return true;
}

// An ICC profile names its colour model at a fixed place.
bool Fits(const Kernel::RefRawData& profile, Layout layout) {
    constexpr size_t       headerSize = 128, modelAt = 16;
    const std::string_view model = IsInk(layout)                                        ? "CMYK"
                                   : Describe(layout).model == TovixPixels::Model::Grey ? "GRAY"
                                                                                        : "RGB ";
    return profile.GetSize() >= headerSize &&
           std::equal(model.begin(), model.end(), profile.GetData() + modelAt);
}

} // namespace

void Reader::FillLost(const View& view, const CRect& lost) {
    constexpr COLORREF grey = 0xFF808080, halfBlack = 0x80000000; // inks have black in the highest byte
    const bool         canBeClear = Describe(view.layout).alpha || view.transparentIndex >= 0;
    Kernel::ClearImage(view, canBeClear ? 0 : IsInk(view.layout) ? halfBlack : grey, &lost);
}

const Codec* Codec::Recognise(Bytes file) {
    return FindCodec([&](const Codec& codec) { return codec.HasSignature(file); });
}

const Codec* Codec::Find(const GUID& id) {
    return FindCodec([&](const Codec& codec) { return codec.format.id == id; });
}

const Codec* Codec::FindByExtension(const CString& extension) {
    return FindCodec([&](const Codec& codec) {
        return std::ranges::any_of(Tokenize(codec.format.extensions, u","),
                                   [&](const CString& own) { return CompareNoCase(own, extension) == 0; });
    });
}

void    Codec::SetPixelLimit(int64_t limit) { pixelLimit = limit; }
int64_t Codec::GetPixelLimit() { return pixelLimit; }
int64_t Codec::GetDrawnPixelLimit() { return std::min<int64_t>(pixelLimit, usualLimit); }

std::optional<Info> Codec::Probe(Bytes file) const try {
    Header header;
    if (!ReadHeader(*Open(file, {}), header))
        return {};
    Info info = DescribePicture(PlanImport(ShapeOf(header), {}, 0));
    if (header.orientation > Orientation::Upright && header.orientation <= Orientation::TurnLeft)
        info.rotation = header.orientation;
    if (!header.profile.empty())
        info.profile = Kernel::MakePtr<Kernel::RefRawData>(std::move(header.profile));
    info.colourSpace = info.profile ? Info::FromProfile : header.isAdobeRgb ? Info::AdobeRgb : Info::Srgb;
    return info;
} catch (const std::bad_alloc&) {
    return {};
}

std::optional<Picture> Codec::Decode(Bytes file, const ImportOptions& options,
                                     const Allocator& allocate) const try {
    const std::unique_ptr<Reader> reader = Open(file, options);
    Header                        header;
    if (!ReadHeader(*reader, header) || int64_t(header.width) * header.height > pixelLimit)
        return {};

    const int     halvings = options.GetHalvings();
    const Picture stored   = ShapeOf(header);
    Picture       picture  = PlanImport(stored, options, halvings);
    const View    plan     = picture.view;

    View target = allocate(plan);
    if (target.IsEmpty() || target.width != plan.width || target.height != plan.height)
        return {};
    target.alphaCounts = true;

    // Most files go straight into the target.
    View filled = StoreAlike(target, plan) ? target : NewPixels(plan);
    if (filled.IsEmpty())
        return {};
    const bool asStored = !halvings && !options.makeOpaque && plan.layout == header.layout;
    if (asStored ? !reader->ReadPixels(filled) : !ReadAndConvert(*reader, stored, filled, halvings, options))
        return {};

    filled.transparentIndex = plan.transparentIndex;
    if (filled.bits == target.bits)
        target.transparentIndex = plan.transparentIndex;
    else
        CopyAsSeen(target, {filled, picture.keyColour});
    picture.view        = target;
    picture.loss        = reader->GetLoss();
    picture.lacksPixels = reader->LacksPixels();
    return picture;
} catch (const std::bad_alloc&) {
    return {};
}

std::vector<Frame> Codec::DecodeFrames(Bytes file, const ImportOptions& options) const {
    const std::optional<Picture> only = Decode(file, options);
    return only ? std::vector{Frame{*only}} : std::vector<Frame>();
}

Kernel::CPtr<Kernel::RefRawData> Codec::Encode(const Picture& original, const ExportOptions& given) const
    try {
    if (original.view.IsEmpty() || format.layouts.empty())
        return nullptr;
    const Picture picture = Export(original, format, given);
    if (picture.view.IsEmpty())
        return nullptr;

    ExportOptions options = given;
    if (options.profile && !Fits(*options.profile, picture.view.layout))
        options.profile = nullptr;
    if (options.rotation < Orientation::Upright || options.rotation > Orientation::TurnLeft)
        options.rotation = Orientation::Upright;

    std::vector<BYTE> file = Write(picture, options);
    return file.empty() ? nullptr : Kernel::MakePtr<Kernel::RefRawData>(std::move(file));
} catch (const std::bad_alloc&) {
    return nullptr;
}

bool Codec::CanHold(const Picture& picture) const {
    if (format.layouts.empty())
        return false;
    const View&  from    = picture.view;
    const Layout to      = PlanExport(picture, format, {});
    const bool   indices = (IsPalette(from.layout) || from.layout == Layout::Grey8) && !from.alpha;
    return (!picture.HasTransparency() || format.caps.transparentFormats) &&
           IsInk(to) == IsInk(from.layout) && (indices || !IsPalette(to));
}

} // namespace TovixIMG
