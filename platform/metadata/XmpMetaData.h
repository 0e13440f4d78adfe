#pragma once

#include "platform/objects/Object.h"
#include "platform/objects/RawData.h"

#include <memory>

namespace ImageMetaData {

// An XMP packet. Its tags are the keywords of dc:subject; all its other properties stay as they are. In a
// property tree it is the packet, as one text.
class XmpMetaData : public TCObject {
    TOVIX_CLASS(XmpMetaData)

public:
    // Null: no JPEG file, or one with a damaged packet. A file without a packet gives an empty one.
    static std::unique_ptr<XmpMetaData> FromJpeg(std::span<const BYTE> file);

    // The file with this packet in place of its own. Null: no JPEG file, or more than one segment holds.
    Kernel::CPtr<Kernel::RefRawData> IntoJpeg(std::span<const BYTE> file) const;

    std::unique_ptr<XmpMetaData> Clone() const;

    CStringArray GetTags() const;
    void         SetTags(const CStringArray&);

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    std::string packet; // UTF-8
};

} // namespace ImageMetaData
