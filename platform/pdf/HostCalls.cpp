#include "platform/pdf/HostCalls.h"

#include "platform/base/Text.h"
#include "platform/pdf/Options.h"

#include <cstring>

namespace {

std::string_view OrEmpty(const char* text) { return text ? text : ""; }

CString ReadText(const char* text, int length) {
    if (!text || length <= 0)
        return FromUtf8(OrEmpty(text));
    CString units(length / 2, 0);
    memcpy(units.data(), text, units.size() * 2);
    return units;
}

} // namespace

PDF_s* PDF_new2(TovixPDF::ErrorHandler handler, std::nullptr_t, std::nullptr_t, std::nullptr_t,
                std::nullptr_t) {
    return new PDF_s(handler);
}

void PDF_delete(PDF_s* document) { delete document; }

int PDF_begin_document(PDF_s* document, const char* path, int length, const char* options) {
    return document->Open(ReadText(path, length), OrEmpty(options)) ? 1 : -1;
}

void PDF_close(PDF_s* document) { document->Close(); }

void PDF_begin_page_ext(PDF_s* document, double width, double height, const char* options) {
    document->BeginPage(width, height, OrEmpty(options));
}

void PDF_end_page_ext(PDF_s* document, const char* options) { document->EndPage(OrEmpty(options)); }

void PDF_set_parameter(PDF_s* document, const char* key, const char* value) {
    document->SetParameter(OrEmpty(key), OrEmpty(value));
}

void PDF_set_value(PDF_s* document, const char* key, double value) {
    document->SetValue(OrEmpty(key), value);
}

void PDF_set_info(PDF_s* document, const char* key, const char* value) {
    document->SetInfo(OrEmpty(key), ReadText(value, 0));
}

int PDF_load_iccprofile(PDF_s* document, const char* name, int length, const char* options) {
    return document->LoadIccProfile(ReadText(name, length), OrEmpty(options));
}

int PDF_create_action(PDF_s* document, const char* type, const char* options) {
    return document->CreateAction(OrEmpty(type), OrEmpty(options));
}

void PDF_create_pvf(PDF_s* document, const char* name, int length, const void* bytes, size_t size,
                    const char* options) {
    const TovixPDF::Options checked(*document, TovixPDF::FileList, OrEmpty(options));
    document->CreateVirtualFile(ReadText(name, length), {static_cast<const BYTE*>(bytes), bytes ? size : 0});
}

int PDF_delete_pvf(PDF_s* document, const char* name, int length) {
    return document->DeleteVirtualFile(ReadText(name, length)) ? 1 : -1;
}
