/*
 * Adds a horizontal and a vertical resolution in float to a bitmap with opacities, behind an
 * interface that also speaks int. The constructors are protected, so it serves as a base and is
 * not created alone.
 */
#pragma once

#include "src/bitmaps/MemoryBitmapAlpha.h"

namespace TovixGDI {

// What grey and CMYK bitmaps share: a resolution that need not be whole
class CMemoryPicture : public CMemoryBitmapAlpha {
public:
    // The casts pick the float overload; without them this would call itself without end.
    void SetResolution(int x, int y) override { SetResolution(float(x), float(y)); }
    void SetResolution(float x, float y);
    void SetXResolution(float value) { xResolution = value; }
    void SetYResolution(float value) { yResolution = value; }

    int        GetXResolution() const override; // without its fraction
    int        GetYResolution() const override;
    int        GetSafeXResolution() const override; // rounded
    int        GetSafeYResolution() const override;
    T2DDblSize GetDotsPerInch() const override;
    void       SetDotsPerInch(const T2DDblSize&) override;

    bool operator==(const CBitmap&) const override;

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    CMemoryPicture()                      = default;
    CMemoryPicture(const CMemoryPicture&) = default;

    // The value the safe getters fall back on.
    float xResolution = 96;
    float yResolution = 96;
};

} // namespace TovixGDI
