#pragma once

#include <cstdint>

namespace TovixSWF {

constexpr int LastCharacter = 65534, LastDepth = 65535, MostFrames = 65535;

enum class Tag {
    End             = 0,
    ShowFrame       = 1,
    Shape1          = 2,
    Place1          = 4,
    Remove1         = 5,
    JpegBody        = 6,
    Button1         = 7,
    JpegTables      = 8,
    Background      = 9,
    Font1           = 10,
    Text1           = 11,
    Script          = 12,
    FontInfo1       = 13,
    Sound           = 14,
    StartSound      = 15,
    ButtonSound     = 17,
    StreamHead1     = 18,
    StreamBlock     = 19,
    Bitmap          = 20,
    Jpeg            = 21,
    Shape2          = 22,
    ButtonColours   = 23,
    Protect         = 24,
    Place2          = 26,
    Remove2         = 28,
    Shape3          = 32,
    Text2           = 33,
    Button2         = 34,
    JpegWithAlpha   = 35,
    BitmapWithAlpha = 36,
    EditText        = 37,
    Sprite          = 39,
    Label           = 43,
    StreamHead2     = 45,
    ShapeTween1     = 46,
    Font2           = 48,
    Export          = 56,
    InitScript      = 59,
    Video           = 60,
    VideoFrame      = 61,
    FontInfo2       = 62,
    Attributes      = 69,
    Place3          = 70,
    Font3           = 75,
    Metadata        = 77,
    ScalingGrid     = 78,
    Shape4          = 83,
    ShapeTween2     = 84
};

// Of Place2 and Place3
enum PlaceFlags {
    PlaceMove      = 1,
    PlaceId        = 2,
    PlaceMatrix    = 4,
    PlaceColours   = 8,
    PlaceRatio     = 16,
    PlaceName      = 32,
    PlaceClipDepth = 64,
    PlaceScripts   = 128
};

// Of Place3, the second byte
enum MorePlaceFlags {
    PlaceFilters   = 1,
    PlaceBlend     = 2,
    PlaceCached    = 4,
    PlaceClassName = 8,
    PlaceVisible   = 32,
    PlaceBackdrop  = 64
};

// The bit of a ClipEvent among the little-endian flags of the file
constexpr uint32_t ClipEventFlag(int event) { return 1u << (event < 16 ? event ^ 7 : 34 - event); }

// Likewise of a ButtonEvent among the conditions
constexpr uint32_t ButtonEventFlag(int event) { return 1u << (event == 4 || event == 5 ? event ^ 1 : event); }

} // namespace TovixSWF
