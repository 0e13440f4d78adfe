// Operations on the pixels of bitmaps: conversion and dithering between all layouts, palettes, keys and
// masks, mirrors and turns, sampling, and the mapper between colours and inks. Where a function takes a
// TovixPixels::View, any bitmap may be passed. The target always comes first.
#pragma once

#include "platform/pixels/PixelServices.h"
#include "platform/pixels/PixelStore.h"
#include "src/bitmaps/BitmapDither.h"
#include "src/bitmaps/BitmapSampler.h"
#include "src/bitmaps/SupportedFormats.h"
#include "src/pixelops/Alpha.h"
#include "src/pixelops/BlackInk.h"
#include "src/pixelops/CMYK_Mapper.h"
#include "src/pixelops/Conversion.h"
#include "src/pixelops/Keys.h"
#include "src/pixelops/PaletteBuild.h"
#include "src/pixelops/Picking.h"
#include "src/pixelops/PictureSampler.h"
#include "src/pixelops/TransparencyAttributes.h"
#include "src/pixelops/Turns.h"
