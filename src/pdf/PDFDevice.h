#pragma once

#include "platform/objects/FileName.h"
#include "platform/pdf/HostCalls.h"
#include "src/colour/DrawModes.h"
#include "src/composite/CompositeDevice.h"
#include "src/pdf/PDFSettings.h"
#include "src/rendertree/output/RenderTreeDevice.h"

#include <map>

struct TEXTMETRICW;

namespace TovixGDI {

class CAttributeBundle;
class CLtBitmap;
class CFillGradient;
class CFillLinear;

// Thrown by value, out of any call of a PDF device or of what draws on it
class CPDFException : public CException {
public:
    explicit CPDFException(const char* message);

    const char* GetBaseErrorMessage() const { return what(); }
    bool GetErrorMessage(char16_t* buffer, unsigned size, unsigned* helpContext = nullptr) const; // for users
};

// For PDF_new2. It logs the message, and throws a CPDFException for every type but 11.
void PdfErrorHandler(PDF_s*, int type, const char* message);

// Writes a PDF file. Device units are thousandths of a point, y down: (x, y) lies x from the left of the
// paper and the page's bottom less y above its lower edge. So a page begins at 0 on the left, also the second
// one of a spread: give its size, and move there what it shows, by the render context's SetViewTransform or,
// before a tree, by PDFTranslate. platform/pdf/HostCalls.h has the parameters and option lists.
//
//     CPDFDevice device(&settings);
//     settings.OnPreOpen(&device);
//     if (device.Open(path, settings.GetOpenOptions())) {
//         settings.OnPostOpen(&device, summary);
//         DrawPages(device); // through a PDFRenderTreeVisitor, or a CPdfRC over device.GetHandle()
//         device.Close();
//     }
//
// The file appears in Close, in place of an older one of that name, and only if all could be written: else
// Close throws. An error in drawing abandons no more than the page, which then lacks what was to follow. The
// render context's HadError and the visitor's IsAborting tell; who wants to keep the older file leaves
// without Close, and takes another device for the next.
class CPDFDevice : public CCompositeDevice, public IPlateDevice, public IOverprint {
public:
    explicit CPDFDevice(const PDFSettings*);               // with a document of its own
    CPDFDevice(const CRect& page, PDF_s* host, bool cmyk); // on the host's, which must outlive it
    ~CPDFDevice() override;

    CPDFDevice& operator=(const CPDFDevice&) = delete;

    PDF_s*             GetHandle() const { return document; }
    const PDFSettings* GetPDFSettings() const; // null also for settings of another class

    void Reset(); // pops what has been pushed; paint is opaque and plain again

    // ---- The document

    bool Open(const CString& fileName, const CStringA& options = {}); // false: it cannot be created
    void Close();

    void SetPDFParameter(const char* key, const char* value);
    void SetPDFParameter(const char* key, const CString& value);
    void SetPDFInfo(const char* key, const char* value);
    void SetPDFInfo(const char* key, const CString& value);
    void SetPDFValue(const char* key, double);
    void CreateVirtualFile(const CString& name, const void*, size_t); // copied

    // Takes the colour transform for everything that reaches this document; with the flag also the output
    // intent, which PDF/X cannot do without and refuses unless its press is known, or the default profiles.
    // The manager may be null: then there is no colour management. For inks that is logged, also if this was
    // never called.
    void SetColourManager(const IColourManager*, bool loadProfiles);
    // The transform that the manager gave, through whichever device of this document; null: none
    const CGDIColourTransform* GetDocumentColours() const;
    int                        LoadIccProfile(const char* name, const char* options); // -1: none

    void SetIsCMYK(bool cmyk) { isCmyk = cmyk; }
    bool IsCMYK() const override { return isCmyk; }

    virtual bool IsRetainSpotColours() const { return KeepsSpotColours(); }

    // ---- Pages

    int          GetPageNumber() const override;
    bool         IsPageBlank() const override;
    void         PaintPaper() override;
    void         BeginPage(const CRect&);
    virtual bool OnBeginPage();
    void         EndPage(const char* options = nullptr);

    void         SetCurrentPageSize(const CRect& rect) { page = trimBox = bleedBox = rect; } // writes nothing
    void         SetTrimBox(const CRect&);  // empty: the page
    void         SetBleedBox(const CRect&); // empty: the trim box
    const CRect& GetCurrentPageSize() const { return page; }
    const CRect& GetTrimBox() const { return trimBox; }
    const CRect& GetBleedBox() const { return bleedBox; }

    // Drawing takes them in points, y up. Links, notes and fields take the last of each on their device
    // units.
    void PDFScale(double x, double y);
    void PDFTranslate(double x, double y);
    bool IsMoved() const { return isMoved; } // by one of these two: the page may show more than its rectangle
    void CheckPagePlace() const;             // before drawing: warns if that will lie beside its place
    void CheckInks() const;                  // before drawing: logs that nobody has said which they are

    double     ConvertToPdf(double length) const { return length / 1000; }
    T2DDblSize ConvertToPdf(const CSize& size) const {
        return {ConvertToPdf(size.cx), ConvertToPdf(size.cy)};
    }
    T2DDblPoint  ConvertToPdf(const CPoint& point) const { return ConvertToPdf(point, page); }
    T2DDblPoint  ConvertToPdf(const CPoint&, const CRect& onPage) const;
    T2DDblRect   ConvertToPdf(const CRect&) const;
    T2DLtGeneral GetLtToPdf() const { return {0.001, 0, 0, 0, -0.001, ConvertToPdf(page.bottom)}; }

    // From PDF 1.5 on; -1 and false below that, and without a name
    bool HasLayers() const;
    int  DefineLayer(const CString& name, bool visible, bool) override;
    bool BeginLayer(const CString& name, bool visible, bool) override;
    bool EndLayer() override;
    int  GetLayerHandle(const CString& name) const; // of those on this page

    // ---- Paint and shapes

    static constexpr int c_blendModeCount = 16; // all but Erase

    DevicePenBrushAction::Type GetPenBrushAction(const CGDIBrush*, const CGDIPen*, bool closed,
                                                 bool text) const;

    bool CanSetBrushAndPen(const CGDIBrush*, const CGDIPen*, bool closed, bool text) const override;
    bool
    IsSupportedExtendedFill(const CGDIBrush*) const override; // straight from one opaque colour to another
    void CheckPaintWarnings(const CGDIBrush*, const CGDIPen*) override;
    void SetBrushAndPen(const CGDIBrush*, const CGDIPen*) override;
    void SetBrush(const CGDIBrush*);
    void SetPen(const CGDIPen*);

    const CGDIBrush* GetBrush() const { return brush; }

    // Recoloured and shaded, a spot colour keeps its plate too.
    using CCompositeDevice::ProcessDeviceColour;
    std::unique_ptr<CColour> ProcessDeviceColour(const CColour*, bool cmyk) const override;

    void SetCurrentColour(const char* which, const CColour*, bool text); // "fill" or "stroke"
    void SetCurrentColour(const char* which, const CFill&, bool text);

    using CCompositeDevice::PolyPolygon;
    bool PolyPolygon(const CPoint*, const int* counts, int polygons, bool closed) override;
    bool PolyCurve(const T2DPolyCurve&) override;

    void PushClip(const CClip*) override;
    void PopClip() override { PopClipArea(); }
    void PushClipArea(const T2DPolyPolygon*, const ClipParameters*) override;
    void PushClipArea(const CPoint*, const int* counts, int polygons) override;
    void PushClipCurveArea(const T2DPolyCurve&, const ClipParameters*) override;
    void PopClipArea() override;
    void SetFrameClipRegion(const CRect&) {}

    using CDevice::SetClipArea;
    virtual void SetClipArea(T2DPolyPolygon*); // a clip cannot be replaced in PDF: this only logs

    // ---- Pictures. A brush of one colour recolours with that colour as an ink.

    DeviceBitmapAction::Type GetBitmapAction(const CBitmap*, const CRect&, const CGDIBrush*) const;

    bool CanRecolourBitmap(const CBitmap*, const CColour*) const override;
    bool DrawBitmap(const CBitmap*, const CRect&, const T2DLtGeneral&, const CColour*,
                    const IPictureResource*) override;
    bool DrawBitmap(const CBitmap*, const CRect&, const T2DLtGeneral&, const CGDIBrush*,
                    const IPictureResource*);
    int GetMostDpi() const; // to which a finer picture of many colours is downsampled; 0: it keeps all pixels
    std::unique_ptr<BandedPicture> StartPicture(CSize, const CRect&) override;
    void                           SetSmoothPictures(bool smooth) override { smoothPictures = smooth; }
    bool BlendsPictures(Fill::BlendMode mode) const override { return IsSupportedBlendMode(mode); }
    bool SetPictureBlendMode(Fill::BlendMode) override;

    // What is drawn as a picture keeps its spot colours in files of inks, and elsewhere where one of them
    // lies on nothing but paper. An output warning names those that are lost.
    IPlateDevice*              GetPlateDevice() override { return IsRetainSpotColours() ? this : nullptr; }
    IOverprint*                GetOverprint() override;
    int                        GetInksBeneath(const CColour&, bool text) const override;
    bool                       DrawOver(const PlatedPicture&, const CRect&, const T2DLtGeneral&) override;
    size_t                     GetMostPlates() const override;
    std::unique_ptr<CDrawMode> MakePlateMode(const CColour& spot) const override;
    void                       WarnOfSpot(const CColour*) const override;
    void                       WarnOfManySpots(const CColour*) const override;
    bool                       DrawPicture(const PlatedPicture&, const CRect&, const T2DLtGeneral&) override;

    void CheckBitmapWarnings(const CBitmap*, const CString& name, const CRect&, const T2DLtGeneral&) override;
    CSize ResampleSize(const CBitmap*, const CRect&, const T2DLtGeneral&, const PDFImageSettings*) const;

    // ---- Text

    using CCompositeDevice::IsFontSupported;
    bool IsFontSupported(const CGDIFont*, const CString&, const CWordArray* glyphs) const override;
    void CheckFontWarnings(const CGDIFont*) const override;
    void SetTextOnOutlines(bool lies) override { textOnOutlines = lies; }
    bool ProcessTextOut(CPoint, const CString&, const CWordArray* glyphs, const CDWordArray* advances,
                        const CRect&, bool ansi) override;

    // One style of a family
    struct CFontInfo {
        LOGFONTW   font;
        CString    name;
        int        isType1 = 0;
        TCFileName file;
    };

    // Of an installed Type 1 font, by its PostScript name. Text needs neither call: it is set in such a font
    // as in any other. After the second, FormLoadFont knows the font by that name.
    bool GetPostscriptFontFiles(const CString& fontName, CString& metricsFile, CString& outlineFile) const;
    void AddToUPRFile(const CFontInfo&) const;

    static CString GetAttributesString(const TEXTMETRICW&); // "Bold, Italic"

    // What is no drawing belongs to the device of the page's CPdfRC (GetPDFDevice): it takes places as the
    // context does, so a field lies where Rectangle() draws its box, on a page with bleed too. Without any
    // transform, as on the device that has opened the document, fields and targets are measured from the
    // lower edge of the trim box, and all else on the paper. On a recorded page that PDFTranslate has moved,
    // make that CPdfRC after Render, and move it the same way by SetViewTransform; to draw there as well,
    // take another without it, for drawing is moved already.

    // ---- Links, notes and bookmarks. Pages count from 1, and the parent of a top bookmark is 0. What leads
    // to a page that has not come when the document is closed is left out, with an output warning of the
    // device that closes it; a bookmark with others below it keeps its title. `targetPage` is the rectangle
    // of the target's page, if that is another one: the target lies on its paper, whatever moves this page.

    void AddLocalLink(CRect, int pageNumber);
    void AddAnchorLink(CRect, CPoint target, int pageNumber, const CRect* targetPage);
    void AddWebLink(CRect, CString url);
    void AddLaunchLink(CRect, CString file);
    // The icon is Comment, Help, Insert, Key, NewParagraph, Note (also if empty) or Paragraph. Readers draw
    // it in about 20 points, some of them in the middle of that size.
    void AddNote(CPoint, CSize inPoints, const CString& contents, const CString& title,
                 const CString& iconName, bool open);

    int AddBookMark(CString text, int parent, int pageNumber, bool open);
    int AddBookMark(CString text, int parent, int pageNumber, CPoint target, bool open,
                    const CRect* targetPage);
    int AddPageBookMark(CString text, int parent, int pageNumber, bool open,
                        CRect pageRect); // becomes the page size

    // ---- Fields and media. These do not throw: what fails, as a field does whose name the file has already,
    // is left out with an output warning, and its handle is -1.

    void FormButton(CString name, CRect rect, CString options) {
        AddField(name, rect, "pushbutton", options);
    }
    void FormCheckBox(CString name, CRect rect, CString options) {
        AddField(name, rect, "checkbox", options);
    }
    void FormRadioButton(CString name, CRect rect, CString options) {
        AddField(name, rect, "radiobutton", options);
    }
    void FormListBox(CString name, CRect rect, CString options) { AddField(name, rect, "listbox", options); }
    void FormComboBox(CString name, CRect rect, CString options) {
        AddField(name, rect, "combobox", options);
    }
    void FormTextField(CString name, CRect rect, CString options) {
        AddField(name, rect, "textfield", options);
    }
    void FormSignature(CString name, CRect rect, CString options) {
        AddField(name, rect, "signature", options);
    }
    void FormGroupBox(CString name, CRect, CString options);

    void MovieAnnotation(CString, CRect rect, CString options) { AddMedia(rect, "Movie", options); }
    void ScreenAnnotation(CString, CRect rect, CString options) { AddMedia(rect, "Screen", options); }
    void RichMediaAnnotation(CString, CRect rect, CString options) { AddMedia(rect, "RichMedia", options); }

    int FormLoadFont(CString fontName);
    int FormAction(CString type, CString options); // one for each "scriptname"

    int CreateFormImageTemplate(CString fileName, CRect);
    int CreateFormImageTemplate(CLtBitmap*, CRect);
    int CreateAnnotationPosterImage(CString fileName, CRect);
    int CreateAnnotationPosterTemplate(CString fileName, CRect);

    // Those made before, by their file's name
    int FormImageTemplate(CString name, CRect) const { return Find(formTemplates, name); }
    int AnnotationPosterImage(CString name, CRect) const { return Find(posterImages, name); }
    int AnnotationPosterTemplate(CString name, CRect) const { return Find(posterTemplates, name); }

    static CString GetVirtualFileName(const CLtBitmap*); // under which its template is found

    // The value after "key=", up to a blank or, in braces, to the first closing one; empty: there is none
    static CString ParseOption(CString key, CString options);

private:
    using Handles = std::map<CString, int>;

    struct Colours;
    struct Image;
    class PictureInBands;
    struct Separated;

    static int Find(const Handles&, const CString&);

    const PDFSettings&  GetSettings() const; // or the defaults
    TovixPDF::Document& GetDocument() const; // throws without one
    TovixPDF::Content&  GetContent() const { return GetDocument().GetPage(); }
    int GetViewerVersion() const { return PDFSettings::GetAcrobatVersion(GetSettingsInForce().pdfVersion); }
    TovixPDF::Point ToPage(CPoint point) const { return {point.x, int64_t(page.bottom) - point.y}; }

    void CheckPageSize() const;
    void SetInfoBox(const CStringA& box, const CRect&);
    void LoadOutputIntent(const CString& profile);
    int  LoadDestinationProfile(const CGDIColourTransform*);

    DevicePenBrushAction::Type GetBrushAction(const CGDIBrush&, bool text) const;
    DevicePenBrushAction::Type GetPenAction(const CGDIPen&, bool closed, bool text) const;
    DevicePenBrushAction::Type GetFillAction(const CFill&, bool text, bool asBrush) const;
    DevicePenBrushAction::Type GetTransparencyAction(const CFill&) const;
    DevicePenBrushAction::Type GetBrushPenAction(const CGDIBrush&, const CGDIPen&, bool text) const;

    bool IsSupportedBlendMode(int) const;
    bool IsSupportedExtendedFill(const CFill&) const;
    bool MayOverprint(bool text) const;
    bool WantOverprint(const CColour*, bool text) const;
    bool WantFill(bool closed) const;

    COLORREF                     GetGreyOnPlate(const CColour&) const;
    TovixPDF::Colour             ToProcessColour(DWORD value, bool cmyk) const;
    TovixPDF::Colour             GetLook(const CColour& spot, bool cmyk) const;
    TovixPDF::Ref                MakeSpotColour(const CColour*);
    std::vector<TovixPDF::Plate> ToPlates(const PlatedPicture&);
    TovixPDF::Colour             ToTint(const CColour& spot);

    bool       StaysOnItsPlate(const CColour&) const;
    ColourList GetSpots(const CFill&) const;
    bool       FitsBands(const CFill&) const;
    bool       KeepsSpots(const CFill&) const;
    bool       MultipliesByOverprint(const CFill&, bool asBrush) const;
    Separated  Separate(const CFillGradient&);

    Kernel::CPtr<const CFillGradient> MakeFillForInks(const CFillGradient&) const;

    void LeaveOutOverprint(bool text);
    bool ApplyPathState(bool closed, bool text = false);
    void ApplyPaint(const CAttributeBundle&, bool stroke);
    void ApplyBlendMode(int);
    void StartPaint(Fill::BlendMode own = Fill::Normal);
    void ApplyLineStyle(double scale);

    enum class PathUse { Any, Fill }; // readers show a hairline where the area to be filled has none
    void OutputPolygons(const CPoint*, const int* counts, int polygons, bool closed, const T2DLtGeneral&,
                        PathUse = PathUse::Any);
    void OutputPath(std::span<const CPoint>, std::span<const BYTE> kinds, bool closed, const T2DLtGeneral&,
                    PathUse = PathUse::Any);
    void OutputCurves(const T2DPolyCurve&, const T2DLtGeneral&, PathUse = PathUse::Any);
    void FillAndOrStroke(bool closed, const std::function<void(const T2DLtGeneral&, PathUse)>& outputPath,
                         const std::function<CRect()>& getBox);
    std::span<const CPoint> WithoutStrayDash(std::span<const CPoint>);

    void ExtendedFill(const CRect& box);
    void FillWithPicture(const CFill&, CRect box);
    void FillWithBands(const CFillGradient&, const CRect& box);
    bool Shade(const CFillGradient&);
    void PushState(const T2DPolyPolygon*        softArea, const ClipParameters*,
                   const std::function<void()>& outputPath);

    Kernel::CPtr<CBitmap> ResizeBitmap(const CBitmap&, CSize) const; // null: it keeps its size
    bool IsWorthResizing(const CBitmap&, const CBitmap& resized, const CGDIBrush&, const PDFImageSettings&);
    bool DrawRecolouredBitmap(const CBitmap&, Image, const CColour*);
    bool DrawMadeBitmap(const CBitmap&, const Image&, const CRect&, const T2DLtGeneral&);
    bool DrawStrippedBitmap(const CBitmap&, Image, const CRect& onDevice);
    bool DrawPlainBitmap(const CBitmap&, Image);
    bool PlaceImage(const TovixIMG::Picture&, const Image&);

    TovixPDF::ImageOptions::Mask GetMaskOfPictures() const;
    TovixIMG::Picture            GetOutline(const CBitmap& whole) const; // empty: none is needed

    const TovixFonts::FontSize* FindFontInfo(const LOGFONTW&) const; // null: that style is not installed
    TovixPDF::Font* GetFontId(const TovixFonts::FontFace::Ptr&, const CString&, bool byGlyph) const;
    bool            NeedEmbeding(const CString& fontName) const;

    void WarnOfOmission(std::string_view why) const;
    void TellOmissions() const; // those that the document knows of

    TovixPDF::Box MapBox(const CRect&, const CRect& onPage) const;
    T2DLtGeneral  GetMapping() const { return GetCurrentTransform() + scale + translation; }
    CPoint        MapPoint(CPoint point) const { return GetMapping().ApplyTo(point); }
    CPoint        MapTarget(CPoint, const CRect* itsPage) const;
    const CRect&  GetTrimOrigin() const;
    int           AddBookMarkAt(const CString& text, int parent, int pageNumber, T2DDblPoint, bool open);
    void          AddField(const CString& name, const CRect&, const char* type, const CString& options);
    void          AddMedia(const CRect&, const char* type, const CString& options);
    int           Attempt(const std::function<int(TovixPDF::Document&)>&);
    int           Remember(Handles&, const CString& name, const std::function<int(TovixPDF::Document&)>&);

    std::unique_ptr<TovixPDF::Document> ownDocument;
    TovixPDF::Document*                 document;

    CRect          page, trimBox, bleedBox;
    T2DLtScale     scale;
    T2DLtTranslate translation{0, 0};
    bool           isCmyk     = false;
    bool           wasClosed  = false;
    bool           isMoved    = false;
    int            rgbProfile = -1, cmykProfile = -1;

    const CGDIBrush*    brush;
    const CGDIPen*      pen;
    std::vector<bool>   clips; // of each that is pushed: is it soft, and kept by CDevice?
    std::vector<CPoint> mapped;
    Fill::BlendMode     pictureMode    = Fill::Normal;
    bool                smoothPictures = false, textOnOutlines = false;

    mutable std::optional<std::pair<LOGFONTW, TovixFonts::FontSize>> lastFont;

    Handles pageLayers, formTemplates, actions, posterImages, posterTemplates;
    std::map<CString, Kernel::CPtr<const Kernel::CRefCount>>
        virtualBitmaps; // held, so that their names stay theirs
};

} // namespace TovixGDI
