#pragma once

#include "platform/base/Types.h"

// The numbers by which the two kinds of metafiles name their records

namespace TovixDC {

constexpr DWORD  stockObjectBit = 0x80000000;
constexpr size_t mostLetters    = 8192; // of a text record, as in the formats' own players

namespace wmf {

constexpr DWORD  placeableKey  = 0x9AC6CDD7;
constexpr size_t placeableSize = 22, headerSize = 18, recordHeadSize = 6;

// clang-format off
enum Record : WORD {
    EndOfFile = 0x0000, SaveDC = 0x001E, CreatePalette = 0x00F7,
    SetBkMode = 0x0102, SetMapMode = 0x0103, SetRop2 = 0x0104, SetPolyFillMode = 0x0106, SetStretchBltMode = 0x0107,
    SetTextCharExtra = 0x0108, RestoreDC = 0x0127, InvertRegion = 0x012A, PaintRegion = 0x012B,
    SelectClipRegion = 0x012C, SelectObject = 0x012D,
    SetTextAlign = 0x012E, DibCreatePatternBrush = 0x0142, DeleteObject = 0x01F0, CreatePatternBrush = 0x01F9,
    SetBkColour = 0x0201, SetTextColour = 0x0209, SetTextJustification = 0x020A, SetWindowOrg = 0x020B,
    SetWindowExt = 0x020C, OffsetWindowOrg = 0x020F, LineTo = 0x0213, MoveTo = 0x0214, OffsetClipRgn = 0x0220,
    FillRegion = 0x0228, SelectPalette = 0x0234, CreatePen = 0x02FA, CreateFont = 0x02FB, CreateBrush = 0x02FC,
    Polygon = 0x0324, Polyline = 0x0325, ScaleWindowExt = 0x0410, ExcludeClipRect = 0x0415,
    IntersectClipRect = 0x0416, Ellipse = 0x0418, Rectangle = 0x041B, SetPixel = 0x041F, FrameRegion = 0x0429, TextOut = 0x0521,
    PolyPolygon = 0x0538, RoundRect = 0x061C, PatBlt = 0x061D, CreateRegion = 0x06FF, Arc = 0x0817, Pie = 0x081A,
    Chord = 0x0830, DibBitBlt = 0x0940, ExtTextOut = 0x0A32, DibStretchBlt = 0x0B41, SetDibToDevice = 0x0D33,
    StretchDib = 0x0F43
};
// clang-format on

} // namespace wmf

namespace emf {

constexpr DWORD  signature      = 0x464D4520; // " EMF"
constexpr size_t recordHeadSize = 8;

// clang-format off
enum Record : DWORD {
    Header = 1, PolyBezier, Polygon, Polyline, PolyBezierTo, PolylineTo, PolyPolyline, PolyPolygon,
    SetWindowExt = 9, SetWindowOrg, SetViewportExt, SetViewportOrg, EndOfFile = 14, SetPixel,
    SetMapMode = 17, SetBkMode, SetPolyFillMode, SetRop2, SetStretchBltMode, SetTextAlign,
    SetTextColour = 24, SetBkColour, OffsetClipRgn, MoveTo,
    ExcludeClipRect = 29, IntersectClipRect, ScaleViewportExt, ScaleWindowExt, SaveDC, RestoreDC,
    SetWorldTransform = 35, ModifyWorldTransform, SelectObject, CreatePen, CreateBrush, DeleteObject,
    AngleArc = 41, Ellipse, Rectangle, RoundRect, Arc, Chord, Pie, SelectPalette, CreatePalette,
    LineTo = 54, ArcTo, PolyDraw, SetArcDirection, SetMiterLimit,
    BeginPath = 59, EndPath, CloseFigure, FillPath, StrokeAndFillPath, StrokePath, FlattenPath, WidenPath,
    SelectClipPath = 67, AbortPath, Comment = 70, FillRgn, FrameRgn, InvertRgn, PaintRgn, ExtSelectClipRgn,
    BitBlt = 76, StretchBlt, MaskBlt, PlgBlt, SetDibitsToDevice, StretchDibits, CreateFont, ExtTextOutA, ExtTextOutW,
    PolyBezier16 = 85, Polygon16, Polyline16, PolyBezierTo16, PolylineTo16, PolyPolyline16, PolyPolygon16,
    PolyDraw16 = 92, CreateMonoBrush, CreateDibPatternBrush, ExtCreatePen, PolyTextOutA, PolyTextOutW,
    SmallTextOut = 108, AlphaBlend = 114, TransparentBlt = 116, GradientFill = 118
};
// clang-format on

} // namespace emf

} // namespace TovixDC
