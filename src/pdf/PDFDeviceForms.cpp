// The PDF device: fields, media, and the fonts, pictures and actions that their options name

#include "src/pdf/PDFDevice.h"

#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "platform/codecs/Libraries.h"
#include "src/bitmaps/LtBitmap.h"

namespace TovixGDI {

CString CPDFDevice::ParseOption(CString key, CString options) {
    constexpr std::u16string_view blanks = u" \t\r\n\v\f";
    const auto                    skip   = [&](size_t from) {
        return std::min(options.find_first_not_of(blanks, from), options.size());
    };
    for (size_t at = 0; !key.empty() && (at = options.find(key, at)) != options.npos;) {
        at = skip(at + key.size());
        if (options[at] != '=')
            continue;
        at                = skip(at + 1);
        const bool braced = options[at] == '{';
        at                = skip(at + braced);
        return options.substr(at, options.find_first_of(braced ? u"}" : blanks, at) - at);
    }
    return {};
}

int CPDFDevice::Attempt(const std::function<int(TovixPDF::Document&)>& call) {
    if (!document)
        return -1;
    int handle = -1;
    try {
        handle = call(*document);
    } catch (const CException& failure) {
        WarnOfOmission(failure.what());
    }
    TellOmissions();
    return handle;
}

int CPDFDevice::Remember(Handles& handles, const CString& name,
                         const std::function<int(TovixPDF::Document&)>& make) {
    const int handle = Attempt(make);
    if (handle != -1)
        handles[name] = handle;
    return handle;
}

void CPDFDevice::AddField(const CString& name, const CRect& rect, const char* type, const CString& options) {
    constexpr int quarter = 9000, slight = 100; // a degree
    const int     angle   = GetMapping().GetRotation().GetAngle().Get();
    const int     turns   = int(std::lround(double(angle) / quarter));
    const bool    follows = std::abs(angle - turns * quarter) <= slight;
    Attempt([&](TovixPDF::Document& file) {
        file.AddField(MapBox(rect, GetTrimOrigin()), name, type, ToUtf8(options), follows ? turns : 0);
        if (!follows)
            OutputWarning(Format(LoadLocalisedString(TextId::UprightField), name));
        return 0;
    });
}

void CPDFDevice::FormGroupBox(CString name, CRect, CString options) {
    Attempt([&](TovixPDF::Document& file) { return file.AddFieldGroup(name, ToUtf8(options)), 0; });
}

void CPDFDevice::AddMedia(const CRect& rect, const char* type, const CString& options) {
    Attempt([&](TovixPDF::Document& file) {
        return file.AddMedia(MapBox(rect, GetTrimOrigin()), type, ToUtf8(options)), 0;
    });
}

int CPDFDevice::FormLoadFont(CString fontName) {
    return Attempt([&](TovixPDF::Document& file) { return file.LoadFormFont(fontName); });
}

int CPDFDevice::FormAction(CString type, CString options) {
    const auto make = [&](TovixPDF::Document& file) {
        return file.CreateAction(ToUtf8(type), ToUtf8(options));
    };
    const CString script = ParseOption(u"scriptname", options);
    return script.empty()             ? Attempt(make)
           : actions.contains(script) ? actions[script]
                                      : Remember(actions, script, make);
}

// ---- Pictures

static CSize InPoints(const CRect& rect) {
    return {RoundHalfUp(rect.Width() / 1000.0), RoundHalfUp(rect.Height() / 1000.0)};
}

int CPDFDevice::CreateFormImageTemplate(CString fileName, CRect rect) {
    return Remember(formTemplates, fileName, [&](TovixPDF::Document& file) {
        const int image = file.LoadImage(fileName, GetMaskOfPictures());
        return image == -1 ? -1
                           : file.MakeTemplate(image, {rect.Width() / 1000, rect.Height() / 1000},
                                               InPoints(rect), true);
    });
}

CString CPDFDevice::GetVirtualFileName(const CLtBitmap* bitmap) {
    return Format(u"0x%08X", reinterpret_cast<uintptr_t>(bitmap));
}

int CPDFDevice::CreateFormImageTemplate(CLtBitmap* bitmap, CRect rect) {
    TovixIMG::RawData png;
    if (!document || !TovixIMG::LibPNG::Save(bitmap, png))
        return -1;
    const CString name = GetVirtualFileName(bitmap);
    virtualBitmaps[name] =
        bitmap->GetRefCount() > 0 ? bitmap : nullptr; // one that nobody counts is not ours to hold
    CreateVirtualFile(name, png->GetData(), png->GetSize());
    return CreateFormImageTemplate(name, rect);
}

int CPDFDevice::CreateAnnotationPosterImage(CString fileName, CRect) {
    return Remember(posterImages, fileName, [&](TovixPDF::Document& file) {
        return file.LoadImage(fileName, TovixPDF::ImageOptions::Fitting);
    });
}

int CPDFDevice::CreateAnnotationPosterTemplate(CString fileName, CRect rect) {
    return Remember(posterTemplates, fileName, [&](TovixPDF::Document& file) {
        const int image = file.LoadImage(fileName, TovixPDF::ImageOptions::Fitting);
        return image == -1 ? -1 : file.MakeTemplate(image, InPoints(rect), InPoints(rect), false);
    });
}

} // namespace TovixGDI
