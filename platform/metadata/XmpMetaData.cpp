#include "platform/metadata/XmpMetaData.h"

#include "platform/base/ByteWriter.h"
#include "platform/base/Freeing.h"
#include "platform/base/Text.h"
#include "platform/metadata/JpegSegments.h"
#include "platform/objects/PropertyHelpers.h"

#include <exempi/xmp.h>
#include <exempi/xmpconsts.h>
#include <pugixml.hpp>

#include <algorithm>
#include <mutex>

namespace ImageMetaData {

TOVIX_CLASS_IMPL(XmpMetaData, nullptr, 1)

namespace {

constexpr std::string_view segmentName = "http://ns.adobe.com/xap/1.0/";
constexpr const char*      keywords    = "subject";

using XmpText = std::unique_ptr<std::remove_pointer_t<XmpStringPtr>, Freeing<xmp_string_free>>;

// The XMP library recurses as deep as a packet nests.
bool IsShallowXml(const std::string& packet) {
    struct Gauge : pugi::xml_tree_walker {
        bool for_each(pugi::xml_node&) override { return depth() < 100; }
    } gauge;
    pugi::xml_document document;
    return document.load_buffer(packet.data(), packet.size()) && document.traverse(gauge);
}

// A packet as the XMP library holds it, which has one table of name spaces for all threads
class Parsed {
public:
    explicit Parsed(const std::string& packet) : lock(GetMutex()) {
        static const bool started = xmp_init();
        if (started && (packet.empty() || IsShallowXml(packet)))
            tree.reset(packet.empty() ? xmp_new_empty() : xmp_new(packet.data(), packet.size()));
    }

    operator XmpPtr() const { return tree.get(); } // null: damaged

    std::string Write() const {
        const XmpText text(xmp_string_new());
        return xmp_serialize(*this, text.get(), XMP_SERIAL_READONLYPACKET, 1) ? xmp_string_cstr(text.get())
                                                                              : "";
    }

private:
    static std::mutex& GetMutex() {
        static std::mutex mutex;
        return mutex;
    }

    std::lock_guard<std::mutex>                                       lock;
    std::unique_ptr<std::remove_pointer_t<XmpPtr>, Freeing<xmp_free>> tree;
};

std::optional<Bytes> GetPacket(const JpegSegment& segment) {
    return segment.GetContent(JpegSegment::App1, segmentName);
}

} // namespace

std::unique_ptr<XmpMetaData> XmpMetaData::FromJpeg(Bytes file) {
    const auto segments = ListJpegSegments(file);
    if (!segments)
        return nullptr;
    auto data = std::make_unique<XmpMetaData>();
    for (const JpegSegment& segment : *segments)
        if (const auto found = GetPacket(segment); found && data->packet.empty())
            data->packet.assign(found->begin(), std::ranges::find(*found, 0));
    return Parsed(data->packet) ? std::move(data) : nullptr;
}

Kernel::CPtr<Kernel::RefRawData> XmpMetaData::IntoJpeg(Bytes file) const {
    const auto        segments = ListJpegSegments(file);
    const std::string text     = packet.empty() ? Parsed(packet).Write() : packet;
    const std::string content  = std::string(segmentName) + '\0' + text;
    const size_t      length   = 2 + content.size();
    if (!segments || text.empty() || length > UINT16_MAX)
        return nullptr;

    // Where the old one stands, else behind the JFIF and EXIF segments, which must come first
    Bytes replaced = file.subspan(2, 0);
    for (const JpegSegment& segment : *segments) {
        if (GetPacket(segment)) {
            replaced = segment.whole;
            break;
        }
        if (segment.whole.data() == replaced.data() &&
            (segment.marker == JpegSegment::App0 || segment.marker == JpegSegment::App1))
            replaced = segment.whole.last(0);
    }

    const size_t at = replaced.data() - file.data();
    ByteWriter   out;
    out.bytes.reserve(file.size() - replaced.size() + 2 + length);
    out.Bytes(file.first(at)).U8(0xFF).U8(JpegSegment::App1).U8(length >> 8).U8(length);
    out.bytes.insert(out.bytes.end(), content.begin(), content.end());
    out.Bytes(file.subspan(at + replaced.size()));
    return Kernel::MakePtr<Kernel::RefRawData>(std::move(out.bytes));
}

std::unique_ptr<XmpMetaData> XmpMetaData::Clone() const { return std::make_unique<XmpMetaData>(*this); }

CStringArray XmpMetaData::GetTags() const {
    const Parsed  xmp(packet);
    const XmpText text(xmp_string_new());
    CStringArray  tags;
    while (xmp && xmp_get_array_item(xmp, NS_DC, keywords, int(tags.size()) + 1, text.get(), nullptr))
        tags.push_back(FromUtf8(xmp_string_cstr(text.get())));
    return tags;
}

// The library writes a quote in the name of a name space as it is, and then nobody can read the packet. Such
// a damaged one gives way to a new one.
void XmpMetaData::SetTags(const CStringArray& tags) {
    for (const std::string& base : {packet, std::string()}) {
        const Parsed xmp(base);
        if (!xmp)
            return;
        xmp_delete_property(xmp, NS_DC, keywords);
        for (const CString& tag : tags)
            xmp_append_array_item(xmp, NS_DC, keywords, XMP_PROP_VALUE_IS_ARRAY, ToUtf8(tag).c_str(), 0);
        if (std::string written = xmp.Write(); IsShallowXml(written)) {
            packet = std::move(written);
            return;
        }
    }
}

bool XmpMetaData::GetProperties(IClassProperty* node) const {
    CP_SaveTypeDefault(node, "Packet", FromUtf8(packet));
    return true;
}

bool XmpMetaData::SetProperties(IClassProperty* node) {
    CString text;
    CP_LoadType(node, "Packet", text);
    packet = ToUtf8(text);
    if (!Parsed(packet)) { // the picture is worth more than its keywords
        node->OnReadFailed("Packet");
        packet.clear();
    }
    return true;
}

} // namespace ImageMetaData
