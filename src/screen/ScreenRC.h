#pragma once

#include "src/devices/BitmapRC.h"

namespace TovixGDI {

// The back buffer of a window. The host adds invalid regions, has Update draw them, and paints the buffer
// onto a device context over its window's memory. While it is not active, or has no buffer, none of that
// happens.
class CScreenRC : public CBitmapRC {
public:
    static constexpr int dotsPerInch = 96;

    explicit CScreenRC(RC_ColourOrder = RC_ColourOrder::Bgr, int threads = 1);

    void   SetRect(const CRect& inWindow); // a new buffer, active
    CSize  GetSize() const;
    CPoint GetOffset() const override { return offset; }

    void SetActive(bool); // false: the buffer shrinks to one pixel, until the next SetRect
    bool IsActive() const { return active; }

    // The bytes of a pixel, the first one lowest; at first 0xFFFFFF
    const DWORD& GetEraseCol() const { return eraseColour; }
    void         SetEraseCol(DWORD colour) { eraseColour = colour; }

    virtual void Erase(const CRect& pixels);
    void         Scroll(int dx, int dy); // what it lays bare is for the host to invalidate

    // Renders once for each run of combined invalid regions, and forgets them. Exact: only into the regions
    // themselves, not into the box around a run. The clips of the last run stay: for what is drawn next, lift
    // them by SetDeviceClipRect and RemoveDeviceClipRegions, and for marks by
    // GetBitmapDC()->SelectClipRgn(nullptr).
    void Update(CRenderer*, bool erase, bool exact);

    // Inks need a transform to be painted.
    void UpdateDC(CDC*, const CGDIColourTransform* = nullptr) const; // what lies in its clip box
    void PaintToDevice(CDC*, const CRect& to, const CGDIColourTransform* = nullptr) const; // unscaled

    bool AllowSubsampled() const override { return true; }

protected:
    Kernel::CPtr<CBitmap> GetActiveBuffer() const { return active ? GetBitmap() : nullptr; }

private:
    void Paint(CDC*, CPoint to, const CRect& from, const CGDIColourTransform*) const;

    CPoint offset;
    bool   active      = true;
    DWORD  eraseColour = 0xFFFFFF;
};

} // namespace TovixGDI
