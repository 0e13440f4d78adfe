#pragma once

// The numbers of this room's texts in the string table
namespace TovixGDI::ResourceText {

enum : unsigned {
    CmykImage      = 25,
    RgbImage       = 26,
    UnknownImage   = 27,
    CmykBits       = 28,
    RgbBits        = 29,
    Pixels         = 30,
    GreyImage      = 31,
    GreyBits       = 36,
    NotNormalized  = 37,
    Normalized     = 38,
    CannotOpen     = 442,
    CannotCreate   = 443,
    CmykAlphaImage = 554,
    CannotSave     = 561
};

} // namespace TovixGDI::ResourceText
