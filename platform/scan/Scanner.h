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

// One device, its settings, and the pages of its last scan. By itself it takes colours where it has them, and
// more than one page from the feeder.
class Scanner {
public:
    static std::unique_ptr<Scanner> Open(const TW_IDENTITY&); // null: there is none of that name

    const TW_IDENTITY& GetIdentity() const { return identity; }

    // False: it took the nearest that it offers.
    bool SetResolution(int);
    bool SetCount(int); // chooses the feed too
    int  GetResolution() const { return resolution; }
    int  GetCount() const { return count; }

    const ScanChoice& GetMode() const { return mode; }
    const ScanChoice& GetFeed() const { return feed; }
    void              SetMode(size_t selected) { mode.Select(selected); }
    void              SetFeed(size_t selected) { feed.Select(selected); }

    TW_CAPABILITY GetResolutions() const; // without a container when there is no choice

    // The function is called while the device works, and stops it by answering false. False: a failure,
    // perhaps after some pages.
    bool        Scan(const std::function<bool()>& goesOn);
    int         GetPagesLeft() const { return pageCount - pagesDone; }
    const Page& GetPage();
    void        DropPages(int);

private:
    struct Choice : ScanChoice {
        void Read(std::string_view offer, std::string_view value);
        void Select(size_t wanted) { selected = wanted < names.size() ? wanted : selected; }
        void AddTo(std::vector<std::string>& arguments,
                   const char*               option) const; // unless it is the usual one

        size_t usual = 0;
    };

    void ReadOptions(std::string_view listing);

    TW_IDENTITY   identity;
    TW_CAPABILITY offered;
    int           resolution = 0, count = -1;
    bool          resolutionIsSet = false;
    Choice        mode, feed;

    std::unique_ptr<ChildFolder> folder;
    int                          pageCount = 0, pagesDone = 0;
    std::optional<Page>          page;
};

} // namespace scan
