#pragma once

#include "platform/base/Rect.h"

namespace TovixGDI {

class AbortFlag;
class BitmapRenderTarget;
class IRenderTarget;
class RenderTree;
class TreeNode;

// Replays a tree into an area of a target's pixels, under the target's view transform and clip rectangles,
// and leaves the target's state as it was. A large area of a BitmapRenderTarget is drawn in stripes on all
// processors, straight onto its bitmap: past clip areas and groups that are open on it. The flag may be null.
// The target's EndDraw tells whether all could be drawn.
void DrawRenderTreeInArea(IRenderTarget*, const CRect& area, const RenderTree*, AbortFlag*);

// The same for one node within its clips and groups, alone or over all that is drawn before it, into the
// whole bitmap of a fresh target, in the colours of the target's transform and not of the tree's
void DrawTreeNode(BitmapRenderTarget&, const TreeNode&, bool withBelow, bool hiddenLayers, AbortFlag*);

} // namespace TovixGDI
