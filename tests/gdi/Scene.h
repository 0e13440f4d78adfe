#pragma once

#include "platform/gdi/Metafile.h"

const CRect sceneBox(0, 0, 384, 288);
const CRect sceneFrame(0, 0, 10160, 7620); // the same in 0.01 mm

HBITMAP MakePage(CSize = sceneBox.Size(), TovixPixels::Layout = TovixPixels::Layout::Bgr32); // white

// Fills by both rules, pens, a hatch, clips, a picture, a curve and turned text
void DrawScene(CDC&, bool roundClip = true);

COLORREF GetPixel(const HBITMAP&, int x, int y);
double   GetMeanDifference(const HBITMAP&, const HBITMAP&); // of a channel
CRect    GetInkBox(const HBITMAP&);                         // of what is darker than light grey
