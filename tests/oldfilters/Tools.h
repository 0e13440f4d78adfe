/*
 * Gives each test a filter manager on a settings file in its own workshop, and puts the former
 * settings file back afterwards. Small helpers around it build filters and bitmaps, measure how
 * much of a picture is drawn on, and write a gnuplot command.
 */
#pragma once

#include "TovixGDI/FileFilters.h"
#include "platform/common/Registry.h"
#include "tests/filters/Tools.h"

namespace TovixGDI {

// The manager of InitGlobals, on settings of its own
class WithFileFilters : public testing::Test {
protected:
    WithFileFilters() {
        // InitGlobals comes second, so the manager starts on the new file.
        TCAppRegistry::Instance().SetFile(shop.Name("settings.xml"));
        CFileFilterManager::InitGlobals();
    }
    ~WithFileFilters() override {
        CFileFilterManager::CloseGlobals();
        TCAppRegistry::Instance().SetFile(settingsBefore);
    }

    static CFileFilterManager& Manager() { return *GetFilterManager(); }

    static std::unique_ptr<CFilterLeadTools> LeadKind(int format) {
        auto filter = std::make_unique<CFilterLeadTools>();
        filter->Init(u"Name", Format(u"L,-,ext,%d,0,R", format));
        return filter;
    }

    static LeadBitmap HandleOf(const CLtBitmap& bitmap) {
        LeadBitmap handle;
        EXPECT_TRUE(LTCreateHandleFromBitmap(handle, bitmap));
        return handle;
    }

    const Workshop        shop;
    // Read before the constructor's body runs, so it still holds the file that SetFile replaces
    // there.
    const CString         settingsBefore = TCAppRegistry::Instance().GetFile();
    const CPtr<CLtBitmap> photo          = BitmapOf(Photograph(45, 37), 24);
};

// Of all pixels, those that are not nearly white
inline double InkShare(const View& view) {
    // A pixel is ink if one of its channels is below 224: 0xE0E0E0 still counts as white, 0xDFFFFF
    // as ink.
    const auto colours = ColoursOf(view);
    return double(
               std::ranges::count_if(colours, [](DWORD colour) { return (colour & 0xE0E0E0) != 0xE0E0E0; })) /
           colours.size();
}
inline double InkShare(const CBitmap& bitmap) { return InkShare(bitmap.GetSourceView()); }

inline std::string Plot(const std::string& terminal, const std::string& name) {
    return "gnuplot -e 'set terminal " + terminal + "; set output \"" + name + "\"; plot sin(x), cos(x)'";
}

} // namespace TovixGDI
