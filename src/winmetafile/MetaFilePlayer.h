// The players behind CRenderContext::PlayMetaFile. Each answers false when the file is damaged and nothing of
// it could be drawn.
#pragma once

#include "platform/gdi/Metafile.h"

namespace TovixGDI {

class CColourMapper;
class CRenderContext;

// Each record becomes a drawing call of the render context, so its transforms, clips, colour mapper, key
// colour and font map apply, and the transparency of its brush. Hatches and patterns have pixels of 96 to the
// inch. Shapes and pictures that are combined with what lies beneath have blend modes, which give the same on
// white; patterns that are combined so are left out. A picture and its mask become one with alpha, and what
// is cut to a shape by such means is clipped to it. Without a least width, lines are at least as wide as the
// context's thinnest.
template <class Handle>
class RecordPlayer {
public:
    explicit RecordPlayer(CRenderContext* on, int leastLineWidth = 0)
        : context(*on), leastWidth(leastLineWidth) {}

    void SetMinLineWidth(int logicalUnits) { leastWidth = logicalUnits; }
    bool Play(const Handle&, const CRect& destination);

private:
    CRenderContext& context;
    int             leastWidth;
};

// The file is played straight onto a device context, where the render context's transform puts the logical
// rectangle and in the colours that its mapper, key, recolouring and shade give.
template <class Handle>
class DirectPlayer {
public:
    DirectPlayer(CRenderContext* on, CDC* onto) : context(*on), dc(onto) {}

    bool Play(const Handle&, const CRect& destination);

private:
    CRenderContext& context;
    CDC*            dc;
};

using CWindowsMetaFilePlayer       = RecordPlayer<HMETAFILE>;
using CEnhMetaFilePlayer           = RecordPlayer<HENHMETAFILE>;
using CWindowsMetaFileDirectPlayer = DirectPlayer<HMETAFILE>;
using CEnhMetaFileDirectPlayer     = DirectPlayer<HENHMETAFILE>;

// Plays a Windows metafile onto any device context, with the fill colours of its polygons replaced by a
// mapper. The picture fills the context's viewport; in the fixed map modes its units are the context's.
class CMetaFilePlayerDC {
public:
    CMetaFilePlayerDC() = default;
    CMetaFilePlayerDC(CDC* onto, const CColourMapper* colours) : dc(onto), mapper(colours) {}
    virtual ~CMetaFilePlayerDC() = default;

    bool PlayMetaFile(const HMETAFILE&);
    int  EnumProc(const TovixDC::Op&); // told of each record before it is played; always 1

private:
    class Recolouring;

    CDC*                 dc        = nullptr;
    const CColourMapper* mapper    = nullptr;
    bool                 inPolygon = false;
};

} // namespace TovixGDI
