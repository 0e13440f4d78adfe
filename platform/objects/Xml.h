#pragma once

#include <pugixml.hpp>

#include <new>
#include <string>

// The XML library answers lack of memory with an empty handle, and a stream that it writes to swallows it.
// These throw, so that nothing is saved in part.

template <class Handle>
Handle Made(Handle handle) {
    if (!handle)
        throw std::bad_alloc();
    return handle;
}

inline void SetAttribute(pugi::xml_node element, const char* name, const char* value) {
    pugi::xml_attribute attribute = element.attribute(name);
    Made((attribute ? attribute : element.append_attribute(name)).set_value(value));
}

inline std::string ToXml(const pugi::xml_document& document, unsigned flags) {
    struct Writer : pugi::xml_writer {
        void write(const void* data, size_t size) override {
            text.append(static_cast<const char*>(data), size);
        }

        std::string text;
    } writer;
    document.save(writer, " ", pugi::format_indent | flags, pugi::encoding_utf8);
    return std::move(writer.text);
}
