#pragma once

// Pictures cut into tiles, to paint with or to draw borders from, and the files that they come in
#include "src/tubes/PSPBitmapResource.h"
#include "src/tubes/PSPFilter.h"
#include "src/tubes/PSPLayer.h"
