#pragma once

#include "platform/base/Types.h"

#include <optional>
#include <span>

// What cameras and editors note in a picture file. Of a damaged file, what can be read.

namespace ImageMetaData {

struct ExifRecord {
    CString               key;      // Exif.Image.Make, Exif.Photo.FNumber, Exif.GPSInfo.GPSLatitude
    CString               text;     // numbers in decimal, parted by blanks
    std::optional<double> rational; // of a record of fractions: the first, or 0
};

std::vector<ExifRecord> ReadExifRecords(std::span<const BYTE> file);  // JPEG, TIFF, PSD or PNG
CStringArray            ReadIptcKeywords(std::span<const BYTE> file); // the first three

} // namespace ImageMetaData
