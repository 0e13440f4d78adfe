#pragma once

#include "platform/base/Host.h"
#include "src/filters/Filter.h"

namespace TovixGDI {

// How one filter is to write a bitmap. The host shows it: Host().dialog gets a pointer to this model, with
// the number IDD. It puts what the user enters into the values, calls the operation for that event, shows
// everything anew, and at the end answers true for OK. The operations for typing come a second after the last
// key; OK first calls those that still wait, or what was typed last would be lost.
class CRasterExportDialog {
public:
    static constexpr int IDD = 20179, mostPixels = 32767;
    static constexpr int resolutions[] = {50, 75, 96, 100, 150, 200, 250, 300}; // to pick from

    enum ColourFormat { NoFormat = -1, Bits1, Bits4, Bits8, Bits24, Bits32, Cmyk, FormatCount };

    // No filter: the manager's active one. The resources give the profile that can be embedded, and may be
    // null.
    CRasterExportDialog(Filter*, tagExportInfo*, CGDIResourceManager*);

    int DoModal(); // IDOK: the settings have been changed. IDCANCEL also when there is nobody to ask.

    void OnColourFormat();
    void OnPalette();
    void OnWidthTyped();
    void OnHeightTyped();
    bool OnResolutionTyped(const CString&); // false: a text without a number, which changes nothing
    void OnResolutionPicked(int index);
    bool OnCompressionTyped(const CString&); // a number, or a text of the list; false as above

    const CString& GetResolutionText() const { return resolutionText; }

    // Values
    int     colourFormat = NoFormat;
    int     width = 0, height = 0;             // pixels
    int     paletteIndex = 0, ditherIndex = 0; // a PaletteType and a DitherType
    bool    transparent = false, interlace = false, iccProfile = false;
    int     compressionIndex = -1; // -1: the text is a value
    CString compressionText;

    // To be shown
    CString      title, compressionLabel, memoryText;
    CStringArray compressionTypes;
    struct {
        bool colourFormat[FormatCount] = {};
        bool compression = false, dither = false, palette = false, greyOnly = false; // the fourth palette
        bool transparent = false, interlace = false, iccProfile = false;
    } enabled;

private:
    using Format = tagExportInfo::Format;

    void OnInitDialog();
    void OnOK();

    const IColourManager* GetColourManager() const; // its body stands with the resources

    Format   GetOffered() const;
    Format   GetChosen() const;
    HPROFILE GetWorkingProfile() const;
    void     UpdatePaletteControls();
    void     UpdateOptionControls();
    void     UpdateMemoryText();
    void     FollowWidth();
    void     FollowResolution(int);
    void     ApplyCompression();
    void     ApplyProfile();

    Filter*              filter;
    tagExportInfo*       target;
    tagExportInfo        settings; // as they are being edited
    CGDIResourceManager* resources;
    Filter::ExportCaps   caps;
    double               inchesWide = 1, aspect = 1;
    int                  resolution     = 96;
    CString              resolutionText = u"96";
};

} // namespace TovixGDI
