/*
 * Numbers the filters' entries in the string table; a name without a value gets the one before it
 * plus one, so WicQualities is 23, and a name put in between renumbers those after it.
 */
#pragma once

// The filters' texts in the string table
namespace TovixGDI::FilterText {

enum : unsigned {
    UnknownProfile = 17,
    WicTiffTypes   = 22,
    WicQualities,
    JpegCompression = 459,
    TiffCompression,
    HighestCompression = 462,
    HighestQuality,
    Uncompressed,
    Lzw,
    PackBits,
    Large          = 541,
    PngCompression = 558,
    PngFastest,
    PngSmallest,

    AllPictures = 20200,
    AllSupportedPictures,
    AllFiles,
    NoProfile,
    IgnoredProfile,
    ConversionFailed,
    ProfileTitle,
    ProfileQuestion,
    ProfileApplyToAll,
    ExportTitle,
    ExportCompression,

    FlashPixTitle = 20218,
    GemTitle
};

} // namespace TovixGDI::FilterText
