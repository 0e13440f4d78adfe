#pragma once

#include "platform/codecs/Reader.h"

namespace TovixIMG {

// A format that is only read. Its reader is made from the file, and has a static HasSignature.
template <class FileReader>
class ReadingCodec : public Codec {
public:
    ReadingCodec(const GUID& id, const char16_t* extensions) : Codec({id, extensions}) {}

private:
    bool HasSignature(Bytes file) const override { return FileReader::HasSignature(file); }

    std::unique_ptr<Reader> Open(Bytes file, const ImportLib::ImportOptions&) const override {
        return std::make_unique<FileReader>(file);
    }

    std::vector<BYTE> Write(const Picture&, const ImportLib::ExportOptions&) const override { return {}; }
};

} // namespace TovixIMG
