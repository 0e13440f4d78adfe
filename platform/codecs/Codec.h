#pragma once

#include "platform/codecs/ContainerFormat.h"
#include "platform/codecs/ImportLib.h"
#include "platform/codecs/Picture.h"

#include <functional>

namespace TovixIMG {

using Bytes = std::span<const BYTE>;

using ReadAt = std::function<std::vector<BYTE>(uint64_t offset, size_t count)>; // fewer at the file's end

class Reader;

// One kind of picture file. Nobody vouches for the bytes: a damaged or cut file gives what is left, with a
// loss, or an empty answer, as does lack of memory. Codecs have no state, so any thread may use them.
class Codec {
public:
    struct Format {
        GUID                                 id;
        const char16_t*                      extensions; // between commas, the usual one first
        ImportLib::ExportCaps                caps;
        std::span<const TovixPixels::Layout> layouts;           // that Write takes; none: it only reads
        bool                                 keepsKeys = false; // a transparent grey or colour
    };

    // Null: there is none.
    static const Codec* Recognise(Bytes file);
    static const Codec* Find(const GUID& id);
    static const Codec* FindByExtension(const CString&);

    // Larger pictures are probed, but refused before memory is taken for them. At first 2^28, or what a
    // quarter of the machine's memory holds at 4 bytes each, if that is more.
    static void    SetPixelLimit(int64_t widthTimesHeight);
    static int64_t GetPixelLimit();
    static int64_t GetDrawnPixelLimit(); // for what other programs draw for us: 2^28 at most

    virtual ~Codec() = default;

    const Format& GetFormat() const { return format; }

    std::optional<ImportLib::Info> Probe(Bytes file) const;
    std::optional<ImportLib::Info>
    ProbeFile(const CString& path) const; // reads only its head, if that will do

    virtual int CountFrames(const ReadAt&) const { return 1; } // steps or pages; only the first is decoded

    // Colours come blue first, and as deep as the file has them.
    std::optional<Picture> Decode(Bytes file, const ImportLib::ImportOptions& = {},
                                  const Allocator& = NewPixels) const;

    // What an animation shows, step by step, each a whole screen; of other files the one picture. Shown with
    // these delays and disposals they are the animation again. Of a damaged one come the frames before that,
    // and the last has a loss.
    virtual std::vector<Frame> DecodeFrames(Bytes file, const ImportLib::ImportOptions& = {}) const;

    // Any layout, as the nearest that the format has. Null: no pixels, too many, or an unknown compression.
    Kernel::CPtr<Kernel::RefRawData> Encode(const Picture&, const ImportLib::ExportOptions& = {}) const;

    // False: encoding would lose its transparency or its inks, or squeeze its colours into a palette.
    bool CanHold(const Picture&) const;

protected:
    explicit Codec(const Format& own) : format(own) {}

private:
    virtual bool                    HasSignature(Bytes file) const                          = 0;
    virtual std::unique_ptr<Reader> Open(Bytes file, const ImportLib::ImportOptions&) const = 0;

    // False: the header may be read from the file's first bytes, yet lack what lies further on.
    virtual bool HeadTellsAll(Bytes /*head*/, Bytes /*tail*/) const { return true; }

    // The picture has one of the format's layouts, whose alpha counts, and only such a transparent colour as
    // the format keeps. The profile fits it. Empty: failed.
    virtual std::vector<BYTE> Write(const Picture&, const ImportLib::ExportOptions&) const = 0;

    Format format;
};

} // namespace TovixIMG
