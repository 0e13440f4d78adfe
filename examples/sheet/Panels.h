// The panels of the sheet, a source file each. They draw within their area, heading and captions included,
// and throw when something fails.
#pragma once

#include "Frame.h"

namespace sheet {

void DrawDithering(CRenderContext& page, const CRect& area);
void DrawText(CRenderContext& page, const CRect& area);
void DrawColourCharts(CRenderContext& page, const CRect& area);
void DrawFills(CRenderContext& page, const CRect& area);
void DrawBlendModes(CRenderContext& page, const CRect& area);
void DrawLines(CRenderContext& page, const CRect& area);
void DrawStrokes(CRenderContext& page, const CRect& area);
void DrawLineEnds(CRenderContext& page, const CRect& area);
void DrawPictureFiles(CRenderContext& page, const CRect& area);
void DrawMetafile(CRenderContext& page, const CRect& area);
void DrawPlayedPictures(CRenderContext& page, const CRect& area);
void DrawEps(CRenderContext& page, const CRect& area);
void DrawBothRoads(CRenderContext& page, const CRect& area);
void DrawMeshes(CRenderContext& page, const CRect& area);
void DrawWireFrame(CRenderContext& page, const CRect& area);
void DrawFilters(CRenderContext& page, const CRect& area);
void DrawMovie(CRenderContext& page, const CRect& area);
void DrawTubes(CRenderContext& page, const CRect& area);
void DrawResources(CRenderContext& page, const CRect& area);
void DrawSeparations(CRenderContext& page, const CRect& area);

} // namespace sheet
