// Render trees: a page that is recorded once, and replayed onto render targets, into bitmaps and into plates
#pragma once

#include "TovixGDI/RenderTargets.h"
#include "src/rendertree/RenderTargetRenderTreeVisitor.h"
#include "src/rendertree/TiledReplay.h"
#include "src/rendertree/TreeBitmaps.h"
#include "src/rendertree/TreeRenderTarget.h"
#include "src/rendertree/output/RenderTreeOptimizer.h"
