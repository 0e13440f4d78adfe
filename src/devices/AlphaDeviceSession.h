#pragma once

#include "src/render/DeviceSessions.h"

namespace TovixGDI {

class CAlphaBitmapRC;

// Selects matching pens, brushes and backgrounds into the two device contexts of an alpha render context, so
// that marks write their colour into one and their opacity into the other. A null render context changes
// nothing.
class CAlphaDeviceSession : Session {
public:
    static constexpr int noBackground = -1;

    // The objects stay the caller's; null ones are not selected.
    [[nodiscard]] CAlphaDeviceSession(CAlphaBitmapRC*, CPen* colourPen, CBrush* colourBrush, CPen* alphaPen,
                                      CBrush* alphaBrush);
    [[nodiscard]] CAlphaDeviceSession(CAlphaBitmapRC*, int penStyle, int brushStyle, COLORREF, int alpha,
                                      int background, int penWidth);
    [[nodiscard]] CAlphaDeviceSession(CAlphaBitmapRC*, bool invertAlpha); // like the current pen and brush

    // Each first undoes its last selection.
    void SetPen(CAlphaBitmapRC*, int style, COLORREF, int alpha, int width);
    void SetBrush(CAlphaBitmapRC*, int style, COLORREF, int alpha);
    void SetBkColor(CAlphaBitmapRC*, int colour);

private:
    class BackgroundSession : Session {
    public:
        BackgroundSession(CDC*, int mode, std::optional<COLORREF>);
        ~BackgroundSession();

    private:
        CDC*                    dc;
        int                     previousMode;
        std::optional<COLORREF> previousColour;
    };

    // For the colours, then for the alpha plane
    std::optional<BackgroundSession>   backgrounds[2];
    std::optional<CDeviceBrushSession> brushes[2];
    std::optional<CDevicePenSession>   pens[2];
};

} // namespace TovixGDI
