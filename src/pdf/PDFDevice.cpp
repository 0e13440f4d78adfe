// The PDF device: documents, pages, profiles, layers and errors

#include "src/pdf/PDFDevice.h"

#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "platform/base/Verify.h"
#include "src/attributes/Brush.h"
#include "src/attributes/Pen.h"
#include "src/colour/ColourManager.h"
#include "src/colour/RGBColour.h"
#include "src/rendertree/output/OutputColours.h"

namespace TovixGDI {
namespace {

using ColourSpace = CompositeSettings::ColourSpace;

// In bytes of UTF-8, not letters; Shorten cuts at this length.
constexpr size_t longestMessage = 511;

// Printing conditions that go by name, and the profiles that stand for them
constexpr std::pair<const char*, std::u16string_view> registeredIntents[] = {
    {"CGATS TR 001", u"USWebCoatedSWOP.icc"},    {"FOGRA27", u"CoatedFOGRA27.icc"},
    {"FOGRA28", u"WebCoatedFOGRA28.icc"},        {"FOGRA29", u"UncoatedFOGRA29.icc"},
    {"FOGRA39", u"CoatedFOGRA39.icc"},           {"JC200103", u"JapanColor2001Coated.icc"},
    {"JC200104", u"JapanColor2001Uncoated.icc"}, {"JCN2002", u"JapanColor2002Newspaper.icc"}};

// Decides both whether RGB colours must become inks and whether an RGB transform is left out.
bool IsOfInks(ColourSpace space) { return space == ColourSpace::Cmyk || space == ColourSpace::Spot; }

void LogPlainInks() {
    TCTraceError("PDF in inks without a colour manager: RGB colours get the inks of a plain formula", false);
}

} // namespace

// ---- Errors

// Whole letters only
static std::string Shorten(std::string message) {
    // Steps back while the first byte to be dropped continues a letter. If a two-byte letter lies
    // at 510 and 511, kept goes from 511 to 510 and the letter is dropped whole. A short message
    // skips the loop, as kept equals its size.
    size_t kept = std::min(message.size(), longestMessage);
    while (kept > 0 && kept < message.size() && (message[kept] & 0xC0) == 0x80)
        --kept;
    message.resize(kept);
    return message;
}

CPDFException::CPDFException(const char* message) : CException(Shorten(message ? message : "")) {}

bool CPDFException::GetErrorMessage(char16_t* buffer, unsigned size, unsigned* helpContext) const {
    if (helpContext)
        *helpContext = 0;
    // The copy returns how many characters it wrote, at most size - 1, and the closing zero goes
    // right after them. A buffer of 10 holds 9 characters of a longer text.
    if (buffer && size > 0)
        buffer[Format(LoadLocalisedString(TextId::PdfFailed), what()).copy(buffer, size - 1)] = 0;
    return true;
}

void CPDFDevice::WarnOfOmission(std::string_view why) const {
    OutputWarning(Format(LoadLocalisedString(TextId::PdfLacksPart), why));
}

// Uses document without a test: EndPage and Close have gone through GetDocument before, which
// throws when there is none.
void CPDFDevice::TellOmissions() const {
    for (const std::string& why : document->TakeOmissions())
        WarnOfOmission(why);
}

void PdfErrorHandler(PDF_s*, int type, const char* message) {
    if (TCAssertFailed(message ? message : "", "TovixGDI", __FILE__, __LINE__))
        __builtin_trap();
    // A nonfatal error returns to the library, which carries on; all others leave as an exception.
    if (type != TovixPDF::NonfatalError)
        throw CPDFException(message);
}

// ---- The device

CPDFDevice::CPDFDevice(const CRect& rect, PDF_s* host, bool cmyk)
    : document(host), page(rect), trimBox(rect), bleedBox(rect), isCmyk(cmyk), brush(CGDIBrush::GetNull()),
      pen(CGDIPen::GetNull()) {
    CDevice::SetSmoothDraw(true);
    CheckPageSize();
}

CPDFDevice::CPDFDevice(const PDFSettings* settings)
    : CPDFDevice({}, nullptr, settings && IsOfInks(settings->colourSpace)) {
    // Here the device owns the document and document merely points to it, whereas a host's
    // document is only borrowed.
    ownDocument = std::make_unique<TovixPDF::Document>(PdfErrorHandler);
    document    = ownDocument.get();
    SetPDFSettings(settings);
    if (settings) // now, since profiles and actions may come before the document opens
        settings->SetVersion(this);
}

CPDFDevice::~CPDFDevice() = default;

const PDFSettings* CPDFDevice::GetPDFSettings() const {
    // Settings of another class give null, and GetSettings then falls back on the defaults.
    return dynamic_cast<const PDFSettings*>(CCompositeDevice::GetPDFSettings());
}

const PDFSettings& CPDFDevice::GetSettings() const {
    // Static, so that the returned reference stays valid after the call.
    static const PDFSettings defaults;
    const PDFSettings* const given = GetPDFSettings();
    return given ? *given : defaults;
}

TovixPDF::Document& CPDFDevice::GetDocument() const {
    if (!document)
        throw CPDFException("The device has no document");
    return *document;
}

void CPDFDevice::Reset() {
    while (!clips.empty())
        PopClipArea();
    // Effects belong to the content of a page, so they are cleared only while one is open.
    if (document && document->IsInPage())
        GetContent().GetEffects() = {};
    SetSmoothDraw(true);
}

// ---- The document

bool CPDFDevice::Open(const CString& fileName, const CStringA& options) {
    // Handles are dropped only when reopening. Before the first Open they are kept, since actions
    // may already have been made for this document.
    if (std::exchange(wasClosed, false)) // the handles were those of the document before
        formTemplates = actions = posterImages = posterTemplates = {};
    if (!GetDocument().HasPassword()) // the host has left out OnPreOpen, or none is required
        GetSettings().SetPasswords(this);
    if (const int version = GetDocument().GetVersion(); version < 17 && GetDocument().HasForeignPassword())
        OutputWarning(Format(LoadLocalisedString(TextId::ForeignPassword), version % 10));
    return GetDocument().Open(fileName, options);
}

void CPDFDevice::Close() {
    // The list is emptied before the loop, so a second Close does not delete the same names again.
    for (const auto& [name, bitmap] : std::exchange(virtualBitmaps, {}))
        GetDocument().DeleteVirtualFile(name);
    wasClosed  = true;
    // Both handles end with this document; at -1, BeginPage leaves them out of its options.
    rgbProfile = cmykProfile = -1;
    GetDocument().Close();
    // Told after closing, so that what is left out during the closing is reported as well.
    TellOmissions();
}

void CPDFDevice::SetPDFParameter(const char* key, const char* value) {
    PDF_set_parameter(&GetDocument(), key, value);
}
void CPDFDevice::SetPDFParameter(const char* key, const CString& value) {
    // The converted text is a temporary that lives until the call returns.
    SetPDFParameter(key, ToUtf8(value).c_str());
}
void CPDFDevice::SetPDFInfo(const char* key, const char* value) { PDF_set_info(&GetDocument(), key, value); }
void CPDFDevice::SetPDFInfo(const char* key, const CString& value) { SetPDFInfo(key, ToUtf8(value).c_str()); }
void CPDFDevice::SetPDFValue(const char* key, double value) { PDF_set_value(&GetDocument(), key, value); }

void CPDFDevice::CreateVirtualFile(const CString& name, const void* bytes, size_t size) {
    // With copy=true the library keeps its own copy, so the caller may free the bytes afterwards.
    PDF_create_pvf(&GetDocument(), ToUtf8(name).c_str(), 0, bytes, size, "copy=true");
}

// ---- Profiles

int CPDFDevice::LoadIccProfile(const char* name, const char* options) {
    return PDF_load_iccprofile(&GetDocument(), name, 0, options);
}

int CPDFDevice::LoadDestinationProfile(const CGDIColourTransform* transform) {
    // No transform gives -1, the same value as for a profile that was not loaded.
    return transform ? GetDocument().LoadIccProfile(transform->GetDestinationFilename()) : -1;
}

// Without any colour management no press is named, and the first of the list stands for the mapper's inks.
void CPDFDevice::LoadOutputIntent(const CString& profile) {
    const auto load = [&](const std::string& name) {
        return LoadIccProfile(name.c_str(), "usage=outputintent") != -1;
    };
    for (const auto& [name, file] : registeredIntents)
        if (profile == file && load(name)) {
            // The press is named all the same; the trace only tells that colours are converted by
            // other means.
            if (!TovixICM::Open(profile))
                TCTraceError(FormatA(
                    "%s is named as the press, but RGB colours get other inks: there is no profile \"%s\"",
                    name, ToUtf8(profile)));
            return;
        }
    // An empty profile takes the first registered name, so the order of that list matters.
    if (!load(profile.empty() ? registeredIntents[0].first : ToUtf8(profile)))
        GetDocument().Refuse(
            TovixPDF::ValueError,
            FormatA("PDF/X cannot name the press: \"%s\" is missing, or no profile of a press "
                    "that this version may hold",
                    ToUtf8(profile)));
}

// What all devices of a document go by, once a manager was given, or found missing
struct CPDFDevice::Colours : Kernel::CRefCount {
    explicit Colours(Kernel::CPtr<const CGDIColourTransform> given) : transform(std::move(given)) {}

    // May be null, which records that no transform was found; the object itself then still marks
    // the document as dealt with.
    const Kernel::CPtr<const CGDIColourTransform> transform;
};

void CPDFDevice::SetColourManager(const IColourManager* manager, bool loadProfiles) {
    const PDFSettings& settings = GetSettings();
    const ColourSpace  space    = GetSettingsInForce().colourSpace;
    // Without a manager every request gives null, so the steps below need no further test for it.
    const auto         ask      = [&](bool cmyk, const CString& profile = {}) {
        return manager ? manager->GetWorkingTransform(cmyk, profile) : nullptr;
    };
    CString intent = settings.IsPDFX() ? settings.outputIntent : CString();
    // When PDF/X settings name no press, the profile of the working inks takes its place.
    if (const auto inks = settings.IsPDFX() && intent.empty() ? ask(true) : nullptr)
        intent = inks->GetDestinationFilename();

    // Inks are needed for everything but pure RGB, and RGB for everything but inks, so a mixed
    // colour space gets both and they are joined. The intent steers the conversion only if the
    // settings ask for it.
    const auto cmyk = space != ColourSpace::Rgb
                          ? ask(true, settings.transformToOutputIntent ? intent : CString())
                          : nullptr;
    const auto rgb  = !IsOfInks(space) ? ask(false) : nullptr;
    // The joined transform is a temporary that lasts until this call ends, so its pointer must not
    // be stored in a variable first.
    SetColourTransform(rgb && cmyk ? CGDIColourTransform::Join(*rgb, *cmyk).get()
                       : rgb       ? rgb.get()
                                   : cmyk.get());
    if (document)
        document->shared = Kernel::MakePtr<Colours>(GetState().colourTransform);
    if (!manager && IsOfInks(space))
        LogPlainInks();

    // PDF/X names its press by an output intent and leaves both profile handles unset, so its
    // pages get no default profiles.
    if (loadProfiles && settings.IsPDFX()) {
        LoadOutputIntent(intent);
    } else if (loadProfiles && settings.includeColourProfiles) {
        cmykProfile = LoadDestinationProfile(cmyk.get());
        rgbProfile  = LoadDestinationProfile(rgb.get());
    }
}

// Null can mean that nothing was shared or that the shared transform is missing; CheckInks tells
// these apart by looking at shared itself.
const CGDIColourTransform* CPDFDevice::GetDocumentColours() const {
    const auto* const colours = document ? dynamic_cast<const Colours*>(document->shared.get()) : nullptr;
    return colours ? colours->transform.get() : nullptr;
}

void CPDFDevice::CheckInks() const {
    // GetDocument throws without a document, so document can be used directly below.
    if (!IsOfInks(GetSettingsInForce().colourSpace) || GetState().colourTransform || GetDocument().shared)
        return;
    LogPlainInks();
    document->shared = Kernel::MakePtr<Colours>(nullptr); // once is enough
}

// ---- Pages

void CPDFDevice::CheckPageSize() const {
    // Both limits are in points; 14400 points are 200 inches.
    constexpr double shortest = 3, longest = 14400;
    const T2DDblSize size = ConvertToPdf(page.Size());
    // An empty page is passed over, since a device made from settings starts with one. A side of
    // 2000 units is 2 points and is reported.
    if (!page.IsRectEmpty() && std::min(size.cx, size.cy) < shortest)
        TCTraceError(FormatA("A PDF page has only %g x %g points: its units are 72000ths of an inch", size.cx,
                             size.cy));
    if (const double side = ConvertToPdf(std::max(page.Width(), page.Height())); side > longest)
        OutputWarning(Format(LoadLocalisedString(TextId::LongPage), int(side)));
}

void CPDFDevice::CheckPagePlace() const {
    // After a scaling or translation the page's own coordinates no longer tell where the drawing
    // lands.
    if (isMoved)
        return;
    if (page.left != 0)
        OutputWarning(Format(LoadLocalisedString(TextId::MisplacedPage), int(ConvertToPdf(page.left))));
    const double paper = GetDocument().GetPageHeight(), drawn = ConvertToPdf(page.Height());
    // Differences below one point count as rounding.
    if (std::abs(paper - drawn) >= 1) // what is drawn lies at the foot of the page
        OutputWarning(Format(LoadLocalisedString(TextId::OtherPageHeight), ToInt(drawn), ToInt(paper)));
}

int  CPDFDevice::GetPageNumber() const { return document ? document->GetPageNumber() : 0; }
bool CPDFDevice::IsPageBlank() const { return GetContent().IsBlank(); }

void CPDFDevice::PaintPaper() {
    TovixPDF::Content& content = GetContent();
    // The paper has to lie beneath everything else, so it is painted only while the page is blank.
    if (!IsNegative(GetDrawMode()) || !content.IsBlank())
        return;
    const CRGBColour white(0xFFFFFF);
    // Save and Restore enclose the cleared effects and the fill colour, so that the drawing that
    // follows does not inherit them.
    content.Save();
    content.GetEffects() = {};
    SetCurrentColour("fill", &white, false);
    content.Rectangle(ToPage(page.TopLeft()), ToPage(page.BottomRight()));
    content.Paint(true, false);
    content.Restore();
}

void CPDFDevice::BeginPage(const CRect& rect) {
    // Must come before the check, which reads the stored page.
    SetCurrentPageSize(rect);
    CheckPageSize();
    GetDocument().BeginPage(ConvertToPdf(rect.Width()), ConvertToPdf(rect.Height()),
                            (cmykProfile >= 0 ? FormatA(" defaultcmyk=%d", cmykProfile) : "") +
                                (rgbProfile >= 0 ? FormatA(" defaultrgb=%d", rgbProfile) : ""));
    OnBeginPage();
}

bool CPDFDevice::OnBeginPage() {
    // Names are looked up page by page, so GetLayerHandle gives -1 for a layer defined only on an
    // earlier page.
    pageLayers.clear();
    return true;
}

void CPDFDevice::EndPage(const char* options) {
    PDF_end_page_ext(&GetDocument(), options);
    TellOmissions();
    // Leaves no clip behind for the next page.
    while (!clips.empty())
        PopClipArea();
}

void CPDFDevice::SetTrimBox(const CRect& rect) {
    // An empty rectangle stands for the whole page.
    SetInfoBox("TrimBox", trimBox = rect.IsRectEmpty() ? page : rect);
}
void CPDFDevice::SetBleedBox(const CRect& rect) {
    // Falls back on the trim box as it is now; a later change of that box does not move this one.
    SetInfoBox("BleedBox", bleedBox = rect.IsRectEmpty() ? trimBox : rect);
}

void CPDFDevice::SetInfoBox(const CStringA& box, const CRect& rect) {
    const T2DDblRect sides = ConvertToPdf(rect);
    for (const auto& [side, value] :
         {std::pair{"/llx", sides.left}, {"/lly", sides.bottom}, {"/urx", sides.right}, {"/ury", sides.top}})
        GetDocument().SetValue(box + side, value);
}

void CPDFDevice::PDFScale(double x, double y) {
    // The content gathers every matrix, while scale keeps only the latest.
    GetContent().Concat(scale = T2DLtScale(x, y));
    isMoved = true;
}

void CPDFDevice::PDFTranslate(double x, double y) {
    GetContent().Concat(translation = T2DLtTranslate(x, y));
    isMoved = true;
}

T2DDblPoint CPDFDevice::ConvertToPdf(const CPoint& point, const CRect& onPage) const {
    // PDF measures upwards from the foot of the page, so y is subtracted from the bottom: with a
    // bottom of 792000 and y at 720000 the result is 72 points. The subtraction is done in double
    // and cannot overflow.
    return {ConvertToPdf(point.x), ConvertToPdf(double(onPage.bottom) - point.y)};
}

T2DDblRect CPDFDevice::ConvertToPdf(const CRect& rect) const {
    // As y is turned over, the upper corner gets the larger value.
    const T2DDblPoint first = ConvertToPdf(rect.TopLeft()), second = ConvertToPdf(rect.BottomRight());
    return {first.x, second.x, first.y, second.y};
}

// ---- Layers

int CPDFDevice::Find(const Handles& handles, const CString& name) {
    const auto found = handles.find(name);
    // Real handles are not negative, so -1 can stand for a missing name.
    return found != handles.end() ? found->second : -1;
}

bool CPDFDevice::HasLayers() const {
    // Layers came with PDF 1.5, which is 15 here.
    return GetViewerVersion() >= 6 && document && document->GetVersion() >= 15;
}

int CPDFDevice::DefineLayer(const CString& name, bool visible, bool) {
    const int handle = HasLayers() && !name.empty() ? GetDocument().DefineLayer(name, visible) : -1;
    if (handle >= 0)
        pageLayers.emplace(name, handle);
    return handle;
}

bool CPDFDevice::BeginLayer(const CString& name, bool visible, bool other) {
    const int handle = DefineLayer(name, visible, other);
    if (handle >= 0)
        GetContent().BeginLayer(handle);
    // On false no layer was begun, and the caller must not end one.
    return handle >= 0;
}

bool CPDFDevice::EndLayer() {
    // Outside a page there is no content to close a layer in, and the call still reports success.
    if (document && document->IsInPage())
        GetContent().EndLayer();
    return true;
}

int CPDFDevice::GetLayerHandle(const CString& name) const { return Find(pageLayers, name); }

} // namespace TovixGDI
