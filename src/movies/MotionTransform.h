#pragma once

#include "src/colour/RGBColour.h"
#include "src/movies/ScriptOptions.h"
#include "src/movies/TweenOptions.h"

namespace TovixGDI {

// What the host says about one object's animation, in hundredths of a degree and the units of the page that
// the context was given, whatever its view transform. An object that ends where it starts stands still, also
// on a path: to have it fly round, end one unit beside the start. The object
// is scaled, sheared and turned about its anchor, which is then put at the position. A skew is a factor and
// no angle: at 0.5, what lies 10 units below the anchor moves 5 to the right. As it is made, it changes
// nothing. A turn goes less than all the way round: give a whole one as two runs of frames, from 0 to 18000
// and on to 36000.
struct MotionTransform {
    int    startX = 0, startY = 0, startRotation = 0;
    double startScaleX = 1, startScaleY = 1, startSkew = 0;
    int    endX = 0, endY = 0, endRotation = 0;
    double endScaleX = 1, endScaleY = 1, endSkew = 0;
    bool   flag = false; // the host's

    // The stretch of the tween, out of 0 to 1, that the next frames show: frame i of n at start + (end -
    // start) i / n
    double startTime = 0, endTime = 1;
    int    pathNode = 0; // the tween runs from this node of the path to the next

    // As it was drawn, and as it is to look. Where these fade, each shape of the object fades by itself, and
    // what lies beneath it in the same object shows through.
    CRGBColour baseColour, startColour, endColour;
    T2DCurve   motionPath; // without one it moves in a straight line
    int        anchorX = 0, anchorY = 0;

    CTweenOptions  tweenOptions;
    CScriptOptions scriptOptions;
};

// One object of the frame that is being built
struct MotionPlacement {
    enum Kind : int { Object, Camera, Morph };

    CString         name;
    Kind            kind = Object;
    CArray<int>     spriteIDs; // of a morph one for each step; of a camera -1
    int             animationID = 0;
    int             maskDepth   = -1; // up to which it masks
    MotionTransform transform;
};

} // namespace TovixGDI
