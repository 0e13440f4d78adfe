#pragma once

// The photo editor's documents as pictures, and the link to the editor, which the host lends by PhotoEditor()
#include "src/photoeditor/LumvexFilter.h"
#include "src/photoeditor/LumvexResource.h"
#include "src/photoeditor/LumvexServer.h"
