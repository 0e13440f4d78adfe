#pragma once

#include "src/bitmaps/Dib.h"

namespace TovixGDI {

// A DIB with a device context that draws into its pixels
class CDibSection : public CDib {
    TOVIX_CLASS(CDibSection)

public:
    CDibSection();
    CDibSection(const CDibSection&);
    ~CDibSection() override;

    using CDib::Create;
    bool Create(int width, int height, int bitsPerPixel, Order, Origin) override; // white, or without ink

    CDC*    GetBitmapDC() override; // lives as long as the bitmap
    HBITMAP GetDIBHandle() const { return GetHBITMAP(); }
    void    SetData(BYTE* bits); // from now on the caller's memory, of the same shape

protected:
    HBITMAP ExchangeStore(HBITMAP) override;

private:
    std::unique_ptr<CDC> context;
};

// A section that is told whether its fourth bytes are alpha
class CAlphaDibSection : public CDibSection {
    TOVIX_CLASS(CAlphaDibSection)

public:
    bool IsTransparent() const override { return transparent; }
    void SetTransparent(bool value) override { transparent = value; }

private:
    bool transparent = false;
};

} // namespace TovixGDI
