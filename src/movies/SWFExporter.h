#pragma once

#include "platform/base/Types.h"

namespace TovixGDI {

class CBitmap;

// A movie's version, 6 at least, or the code for version 4. Either rises to what the movie's scripts and
// imported movies need. Blend modes are only written for 8 and above.
using SWFVersion                 = int;
constexpr SWFVersion SWFVersion4 = 101;

// Builds one movie piece by piece: Init, BeginMovie, the pieces, EndMovie, SaveToFile.
//
// What is added gets an ID, or -1, and becomes the current one of its kind, on which the operations with its
// prefix work; so does a placement. Lengths are twips, depths count from 0, degrees turn anticlockwise. A
// matrix scales and skews, then turns, then moves. Placing the ID that stands at a depth already moves that
// instance.
class CSWFExporter {
public:
    virtual ~CSWFExporter() = default;

    // The movie

    virtual bool          Init()              = 0; // false: it cannot write
    virtual CSWFExporter* CreateSubExporter() = 0; // of the same kind, not yet initialised; the caller's
    virtual void BeginMovie(int left, int top, int right, int bottom, int, float rate, SWFVersion) = 0;
    virtual void BackgroundMode(bool transparent)                                                  = 0;
    virtual void SetBackgroundColor(int red, int green, int blue)                                  = 0;
    virtual void Compressed(bool)                                                                  = 0;
    virtual void EndMovie()                                                                        = 0;
    virtual void SaveToFile(const CString& file)                                                   = 0;
    virtual int  MinVersionSupported() = 0; // the lowest version that holds what has been added
    virtual int  CurrentObjectID()     = 0; // of what was added last
    virtual void ExportAssets(const CString& name, int id) = 0;

    // Shapes: figures with one fill and one line

    virtual int  AddShape()                                                                        = 0;
    virtual void SHAPE_MoveTo(int x, int y)                                                        = 0;
    virtual void SHAPE_LineTo(int x, int y)                                                        = 0;
    virtual void SHAPE_CubicBesier(int x0, int y0, int x1, int y1, int x2, int y2, int x3, int y3) = 0;
    virtual void SHAPE_Rectangle(int left, int top, int right, int bottom)                         = 0;
    virtual void SHAPE_SetBounds(int left, int top, int right, int bottom)                         = 0;
    virtual void SHAPE_SetSolidColor(int red, int green, int blue, bool hasAlpha, int alpha)       = 0;
    virtual void SHAPE_SetImageFill(int image, int mode) = 0; // 1: stretched over the bounds; else tiled
    virtual void SHAPE_KeepPixels() {} // of that image: none are smoothed, from version 8
    virtual void SHAPE_BeginLinearGradient(bool hasAlpha)                                              = 0;
    virtual void SHAPE_AddLinearGradientColor(int red, int green, int blue, int alpha, int ratio)      = 0;
    virtual void SHAPE_EndLinearGradient(float degrees)                                                = 0;
    virtual void SHAPE_AddLineStyle(int red, int green, int blue, bool hasAlpha, int alpha, int width) = 0;

    // Of the shape's line: a CLineStyle::LineCap, a JoinStyle and a miter limit. Movies before version 8 have
    // only round ones.
    virtual void SHAPE_SetLineForm(int /*cap*/, int /*join*/, float /*miterLimit*/) {}

    // The matrix of the current shape's fill, from an image's pixels or from a gradient's square of +-16384
    // twips

    virtual void MATRIX_SetScale(float x, float y) = 0;
    virtual void MATRIX_SetSkew(float x, float y)  = 0;
    virtual void MATRIX_SetRotate(float degrees)   = 0;
    virtual void MATRIX_SetTranslate(int x, int y) = 0;

    // Files. Images of equal checksums are stored once; those in files are premultiplied. The setting is 0
    // for no loss, or a JPEG quality from 1 to 100.

    virtual int    AddImageFromFilename(const CString& file, DWORD checksum, int setting) = 0;
    virtual int    AddImage(const CBitmap&, DWORD checksum, int setting); // by default through a file
    virtual int    AddExternalSWF(const CString& file)       = 0;         // to be placed like a sprite
    virtual int    AddSoundFromFileName(const CString& file) = 0;
    virtual int    AddVideoFromFileName(const CString& file) = 0;
    virtual int    VIDEO_FrameCount()                        = 0; // these four of the video added last
    virtual double VIDEO_FramesPerSecond()                   = 0;
    virtual int    VIDEO_Width()                             = 0;
    virtual int    VIDEO_Height()                            = 0;

    // The main timeline. Placing answers a number for PLACE_Index.

    virtual int  PlaceShape(int id, int depth)  = 0;
    virtual int  PlaceSprite(int id, int depth) = 0;
    virtual int  PlaceButton(int id, int depth) = 0;
    virtual int  PlaceVideo(int id, int depth)  = 0;
    virtual void RemoveObject(int depth)        = 0;
    virtual void StartSound(int sound)          = 0;
    virtual void SetFrameActions(int script)    = 0;
    virtual void ShowFrame(int count)           = 0;
    virtual int  CurrentMaxDepth()              = 0; // -1: nothing has been placed

    // Sprites

    virtual int  AddSprite()                           = 0;
    virtual void SPRITE_Index(int id)                  = 0; // makes an earlier one current
    virtual int  SPRITE_PlaceShape(int id, int depth)  = 0;
    virtual int  SPRITE_PlaceSprite(int id, int depth) = 0;
    virtual int  SPRITE_PlaceButton(int id, int depth) = 0;
    virtual int  SPRITE_PlaceVideo(int id, int depth)  = 0;
    virtual void SPRITE_ShowFrame(int count)           = 0;
    virtual int  SPRITE_CurrentMaxDepth()              = 0;

    // The current placement

    virtual void PLACE_Index(int placement)       = 0; // makes an earlier one current
    virtual void PLACE_Name(const CString&)       = 0;
    virtual void PLACE_ClipDepth(int depth)       = 0; // it masks what lies above it, up to that depth
    virtual void PLACE_AutoRemoveDepth(bool)      = 0;
    virtual void PLACE_TransformColor(int, int red, int green, int blue, bool hasAlpha,
                                      int alpha)  = 0; // added
    virtual void PLACE_SetScale(float x, float y) = 0;
    virtual void PLACE_SetSkew(float x, float y)  = 0;
    virtual void PLACE_SetRotate(float degrees)   = 0;
    virtual void PLACE_SetTranslate(int x, int y) = 0;
    virtual bool PLACE_SetBlendMode(int) { return false; } // a Fill::BlendMode; false: the movie lacks it
    virtual bool HasBlendMode(int) { return true; }        // whether it is worth trying
    virtual void PLACE_SetScriptForEvent(int script, int spriteEvent, int key)       = 0;
    virtual void PLACE_CompileEvent(const CString& source, int spriteEvent, int key) = 0;

    // Buttons. The states are 0 up, 1 over, 2 down, 3 the area that answers.

    virtual int  AddButton()                                                          = 0;
    virtual void BUTTON_AddSprite(int id, int state)                                  = 0;
    virtual void BUTTON_AddShape(int id, int state)                                   = 0;
    virtual void BUTTON_SetScriptOnEvent(int buttonEvent, int script)                 = 0;
    virtual void BUTTON_CompileEvent(const CString& source, int buttonEvent, int key) = 0;

    // Scripts

    virtual int     AddScript()                                 = 0;
    virtual void    SCRIPT_Compile(const CString& source)       = 0;
    virtual int     SCRIPT_AddAndCompile(const CString& source) = 0; // equal sources are one script
    virtual CString ASCompilerLog()                         = 0; // of the last source given; empty: no error
    virtual int     SpriteEventFromAppEvent(int flashEvent) = 0;
    virtual int     ButtonEventFromSpriteEvent(int spriteEvent) = 0; // -1: buttons have no such event
};

} // namespace TovixGDI
