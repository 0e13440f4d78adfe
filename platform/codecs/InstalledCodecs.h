#pragma once

#include "platform/codecs/Libraries.h"

namespace TovixIMG {

// The codecs that are installed: the library's six common ones, and those that the host has added.
struct LibWIC {
    struct Description {
        const Codec* codec; // its format gives the container's GUID, the extensions and what it can write
        GUID         id;    // of this codec among those of its container
        CString      name;

        // What the codec's compression is: nothing to choose, a quality from 1 to 100, that quality's
        // distance from 100, or a LibTiff::Compression
        enum Scale { Fixed, Quality, Loss, TiffTypes } scale = Fixed;

        int GetCompression(int index) const; // of the entry of its list; outside it, the codec's usual one
    };
    using Descriptions = std::vector<Description>;

    struct Validator {
        virtual ~Validator() = default;

        virtual bool IsValid(const GUID& container, const GUID& codec, bool mayBeExcluded) const = 0;
    };

    // Before the filter manager is made. The codec lives as long as the process. One of a known id is
    // replaced.
    static void AddCodec(Description);

    // Appends those that the validator keeps. Encoders are the codecs with layouts to write.
    static void QueryFilters(Descriptions& decoders, Descriptions& encoders, const Validator&);

    static int NumericCompressionIndex(int quality); // of the nearest of the compressionSteps

    // As the other fronts, through the codec of that id. False also when there is none. A compression is an
    // index into the codec's list.
    using Bitmap = Kernel::CBaseBitmap;
    static bool GetInfo(const GUID& id, const Source&, ImportLib::Info&);
    static bool Load(const GUID& id, const Source&, Bitmap*, const ImportLib::ImportOptions& = {});
    static bool LoadPreview(const GUID& id, const Source&, Bitmaps& frames,
                            const ImportLib::ImportOptions& = {}); // as LoadFrames
    static bool Save(const GUID& id, const Bitmap*, RawData& file, ImportLib::ExportOptions = {});
    static bool Save(const GUID& id, const Bitmap*, const CString& path,
                     const ImportLib::ExportOptions& = {});
};

} // namespace TovixIMG
