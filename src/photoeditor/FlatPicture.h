#pragma once

#include "src/filters/Filter.h"

// The photo editor leaves a flattened picture in its documents: the newer are zip files, and the older
// compound files. Its layers are never read.

namespace TovixGDI {

inline constexpr const char *flattenedMember = "flattened.png", *previewMember = "preview.jpg";

// The picture file inside. Null: the document is not of that form, or has none. A look into a file that may
// be anything must not unpack more of it than it needs.
constexpr size_t forInfo = 1 << 20, forPreview = 64 << 20;
Filter::RawData  ExtractMember(Filter::Bytes document, const char* member, size_t most = SIZE_MAX);
Filter::RawData  ExtractMember(const CString& path, const char* member, size_t most = SIZE_MAX);
Filter::RawData  ExtractFlatStream(Filter::Bytes document);

Kernel::CPtr<CBitmap> DecodeFlat(const Filter::RawData& file, const GUID& format); // null for null
bool                  ProbeFlat(const Filter::RawData& file, ImageInfo&);          // as the editor's format

} // namespace TovixGDI
