#pragma once

// Pictures from scanners and Photo CDs, and the designs of cutting plotters
#include "src/acquire/GSDImporter.h"
#include "src/acquire/PhotoCDLib.h"
#include "src/acquire/Twain.h"
#include "src/oldfilters/KodakFileFilter.h"
