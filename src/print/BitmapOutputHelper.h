// Ways to send only the opaque pixels of a bitmap to a device context. A key bitmap says which they are: its
// set pixels, those of another colour, or those of another index. Keys count from their clip rectangle.
#pragma once

#include "src/bitmaps/Bitmap.h"

#include <functional>

namespace TovixGDI {

class CBitmapOutputHelper {
public:
    // The output bitmap and the context are borrowed. The source is the part of the output that the key
    // stands for; its size is the key's, and 0 means the output's. The output is the key mirrored, and then
    // turned by the angle where that is 9000 or -9000.
    CBitmapOutputHelper(const CBitmap* output, CDC*, int x, int y, int width, int height, DWORD stretchFlags,
                        int sourceX = 0, int sourceY = 0, int sourceWidth = 0, int sourceHeight = 0,
                        bool mirrorVertical = false, bool mirrorHorizontal = false, int angle = 0);
    virtual ~CBitmapOutputHelper() = default;

protected:
    struct Key {
        const CBitmap*                                         bitmap;
        std::function<int(int x, int y, int& start, int& end)> findRun;
    };
    static Key BySetPixels(const CBitmap*);
    static Key ByColour(const CBitmap*, COLORREF);
    static Key ByIndex(const CBitmap*, BYTE);

    // Rectangles of the key that cover each opaque pixel once: runs that repeat from row to row
    static void ForEachStrip(const Key&, const std::function<void(const CRect&)>&);

    CSize GetTurnedSize() const;
    CRect ToOutput(const CRect& ofKey) const; // from the corner of the source
    CRect ToDevice(const CRect& ofOutput) const;
    void  Send(const CRect& ofOutput);

    CDC* const dc;

private:
    const CBitmap*        output;
    Kernel::CPtr<CBitmap> withoutAlpha;
    CRect                 destination;
    DWORD                 stretchFlags;
    CPoint                source;
    CSize                 size;
    bool                  mirrorVertical, mirrorHorizontal;
    int                   angle;
};

// Sends a bitmap for each strip.
class CBitmapStripHelper : public CBitmapOutputHelper {
public:
    using CBitmapOutputHelper::CBitmapOutputHelper;

    void OutputMaskStrips(const CBitmap* key) { Output(BySetPixels(key)); }
    void OutputColourStrips(const CBitmap* key, COLORREF clear) { Output(ByColour(key, clear)); }
    void OutputIndexStrips(const CBitmap* key, BYTE clear) { Output(ByIndex(key, clear)); } // or its own

private:
    void Output(const Key&);
};

// Clips to the same strips, and sends the bitmap once.
class CBitmapMaskHelper : public CBitmapOutputHelper {
public:
    using CBitmapOutputHelper::CBitmapOutputHelper;

    void BuildMaskFromMask(const CBitmap* key) { Output(BySetPixels(key)); }
    void BuildColourMask(const CBitmap* key, COLORREF clear) { Output(ByColour(key, clear)); }
    void BuildIndexMask(const CBitmap* key, BYTE clear) { Output(ByIndex(key, clear)); }

    // Of one bit a pixel, all black; building one leaves it white where the key is opaque.
    bool           CreateMask(int width, int height);
    const CBitmap* GetMask() const { return mask.get(); }

private:
    void Output(const Key&);

    Kernel::CPtr<CBitmap> mask;
};

} // namespace TovixGDI
