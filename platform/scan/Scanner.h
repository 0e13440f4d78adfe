#pragma once

#include "platform/common/ChildFolder.h"
#include "platform/scan/SourceManager.h"

#include <memory>

namespace scan {

bool                     IsInstalled();
std::vector<TW_IDENTITY> ListScanners();

struct Page {
    TW_IMAGEINFO      info;
    std::vector<BYTE> dib; // packed; empty: the page cannot be read
};

// One device, its two settings, and the pages of its last scan
class Scanner {
public:
    static std::unique_ptr<Scanner> Open(const TW_IDENTITY&); // null: there is none of that name

    const TW_IDENTITY& GetIdentity() const { return identity; }

    // False: it took the nearest that it offers.
    bool SetResolution(int);
    bool SetCount(int);
    int  GetResolution() const { return resolution; }
    int  GetCount() const { return count; }

    TW_CAPABILITY GetResolutions() const; // without a container when there is no choice

    bool        Scan(); // false: it ended in a failure, perhaps after some pages
    int         GetPagesLeft() const { return pageCount - pagesDone; }
    const Page& GetPage();
    void        DropPages(int);

private:
    void ReadOptions(std::string_view listing);

    TW_IDENTITY   identity;
    TW_CAPABILITY offered;
    int           resolution = 0, count = -1;
    bool          resolutionIsSet = false, hasFeeder = false;

    std::unique_ptr<ChildFolder> folder;
    int                          pageCount = 0, pagesDone = 0;
    std::optional<Page>          page;
};

} // namespace scan
