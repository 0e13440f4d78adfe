/*
 * Small helpers that name a codec, turn its output into plain bytes and say how exact it is
 * expected to be.
 */
#include "tests/codecs/Tools.h"

#include "platform/base/Text.h"

namespace TovixIMG {

std::string NameOf(const Codec& codec) {
    return ToUtf8(MakeLower(Tokenize(codec.GetFormat().extensions, u",").front()));
}

File Encoded(const Codec& codec, const Picture& picture, const ExportOptions& options) {
    const RawData file = codec.Encode(picture, options);
    // A refused picture gives an empty file, so callers have no null to check.
    return file ? File(file->GetData(), file->GetData() + file->GetSize()) : File();
}

ExportOptions BestQuality(const Codec& codec) {
    return {.compression = &codec == &jpeg ? 100 : &codec == &hdp ? 0 : ExportOptions::usualCompression};
}

int LossOf(const Codec& codec) { return &codec == &jpeg ? 4 : 0; }

View Opaque(View view) {
    view.alphaCounts = false;
    return view;
}

} // namespace TovixIMG
