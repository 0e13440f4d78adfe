// A host that scans
#pragma once

#include "platform/pixels/PixelStore.h"
#include "src/acquire/Twain.h"
#include "tests/support/Variable.h"

namespace test {

// Plays both the scanner client and its host, and collects the pages that arrive. Scan() empties
// pages, acquires, and handles one message, during which the transfers are expected to call back.
struct ScanningHost : TovixGDI::CTwain {
    ScanningHost() : CTwain(this) {}

    void GetIdentity() override { application.ProductName = "tests"; }
    int  ShouldTransfer(TW_IMAGEINFO&) override {
        // Decisions are used up in order, across scans too, since Scan() does not reset offered.
        // After the last one, every image is transferred.
        return offered < decisions.size() ? decisions[offered++] : Transfer;
    }

    void CopyImage(HGLOBAL dib, TW_IMAGEINFO& facts) override {
        pages.push_back(
            *TovixPixels::PixelStore::FromDib({static_cast<BYTE*>(GlobalLock(dib)), GlobalSize(dib)}));
        info = facts;
    }

    size_t Scan(int count, int resolution = -1, bool showInterface = false) {
        pages.clear();
        if (Acquire(showInterface, count, resolution))
            ProcessMessage({this});
        return pages.size();
    }

    std::vector<int>               decisions;
    size_t                         offered = 0;
    std::vector<TovixPixels::View> pages;
    TW_IMAGEINFO                   info;
};

} // namespace test
