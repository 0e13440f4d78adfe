/*
 * Declares a writer that builds a Flash movie out of many small calls, with the movie itself held
 * in one Work object. The Add calls answer with an int that later calls take to place, name or
 * script what was added. Most calls prefixed SHAPE_, MATRIX_, PLACE_, SPRITE_ or BUTTON_ do not
 * say which object they alter: they work on a current one, so the order of calls decides the
 * result, and one object should be finished before the next is begun. The two maps look up images
 * and scripts by their content.
 */
#pragma once

#include "platform/base/Rect.h"
#include "src/movies/SWFExporter.h"

#include <memory>
#include <unordered_map>

namespace TovixGDI {

// The library's own movie writer. Before Init and after EndMovie nothing can be added: operations do nothing
// and answer -1. Sounds are PCM WAV or MP3 files, videos FLV files; what cannot be read gives -1 and a line
// in the log. EndMovie and SaveToFile throw CFileException for more than 65,535 characters, frames or depths,
// and when the file cannot be written. Copies work on the same movie.
class CSWFScoutExporter : public CSWFExporter {
public:
    static int     GetFLVDuration(const CString& file);     // milliseconds; 0 for a movie, or no video
    static CSize   GetFLVSize(const CString& file);         // pixels
    static CString TestActionScript(const CString& source); // the compiler's messages

    // Screen savers are for another system: this only logs.
    void ConvertSWF2SCR(const CString&, const CString&, const CString&, const CString&, const CString&);

    bool          Init() override;
    CSWFExporter* CreateSubExporter() override;
    void          BeginMovie(int left, int top, int right, int bottom, int, float rate, SWFVersion) override;
    void          BackgroundMode(bool transparent) override;
    void          SetBackgroundColor(int red, int green, int blue) override;
    void          Compressed(bool) override;
    void          EndMovie() override;
    void          SaveToFile(const CString& file) override;
    int           MinVersionSupported() override;
    // ExportSound in ScriptSnippet.cpp reads this right after AddSoundFromFileName and hands it to
    // ExportAssets, so it has to be asked before anything else is added.
    int           CurrentObjectID() override;
    void          ExportAssets(const CString& name, int id) override;

    int  AddShape() override;
    void SHAPE_MoveTo(int x, int y) override;
    void SHAPE_LineTo(int x, int y) override;
    // SWF outlines know only straight lines and quadratic curves, so a cubic cannot be stored as
    // it is given. The start point is passed in, not taken from the last drawing call.
    void SHAPE_CubicBesier(int x0, int y0, int x1, int y1, int x2, int y2, int x3, int y3) override;
    void SHAPE_Rectangle(int left, int top, int right, int bottom) override;
    void SHAPE_SetBounds(int left, int top, int right, int bottom) override;
    void SHAPE_SetSolidColor(int red, int green, int blue, bool hasAlpha, int alpha) override;
    void SHAPE_SetImageFill(int image, int mode) override;
    void SHAPE_KeepPixels() override;
    void SHAPE_BeginLinearGradient(bool hasAlpha) override;
    void SHAPE_AddLinearGradientColor(int red, int green, int blue, int alpha, int ratio) override;
    void SHAPE_EndLinearGradient(float degrees) override;
    void SHAPE_AddLineStyle(int red, int green, int blue, bool hasAlpha, int alpha, int width) override;
    // The miter limit has a meaning only for a miter join.
    void SHAPE_SetLineForm(int cap, int join, float miterLimit) override;

    void MATRIX_SetScale(float x, float y) override;
    void MATRIX_SetSkew(float x, float y) override;
    void MATRIX_SetRotate(float degrees) override;
    void MATRIX_SetTranslate(int x, int y) override;

    int    AddImageFromFilename(const CString& file, DWORD checksum, int setting) override;
    int    AddImage(const CBitmap&, DWORD checksum, int setting) override;
    int    AddExternalSWF(const CString& file) override;
    int    AddSoundFromFileName(const CString& file) override;
    int    AddVideoFromFileName(const CString& file) override;
    // These four take no id, so they can only tell about a video that the writer itself remembers.
    int    VIDEO_FrameCount() override;
    double VIDEO_FramesPerSecond() override;
    int    VIDEO_Width() override;
    int    VIDEO_Height() override;

    int  PlaceShape(int id, int depth) override;
    int  PlaceSprite(int id, int depth) override;
    int  PlaceButton(int id, int depth) override;
    int  PlaceVideo(int id, int depth) override;
    // Takes a depth and not an id: in SWF one character can stand at several depths, but each
    // depth holds at most one.
    void RemoveObject(int depth) override;
    void StartSound(int sound) override;
    void SetFrameActions(int script) override;
    void ShowFrame(int count) override;
    int  CurrentMaxDepth() override;

    int  AddSprite() override;
    // The SPRITE_ calls below take the id of what is placed, not of the sprite that receives it.
    void SPRITE_Index(int id) override;
    int  SPRITE_PlaceShape(int id, int depth) override;
    int  SPRITE_PlaceSprite(int id, int depth) override;
    int  SPRITE_PlaceButton(int id, int depth) override;
    int  SPRITE_PlaceVideo(int id, int depth) override;
    void SPRITE_ShowFrame(int count) override;
    int  SPRITE_CurrentMaxDepth() override;

    void PLACE_Index(int placement) override;
    void PLACE_Name(const CString&) override;
    // In SWF this turns the object into a mask: placed at depth 3 with clip depth 7, it clips what
    // stands at depths 4 to 7.
    void PLACE_ClipDepth(int depth) override;
    void PLACE_AutoRemoveDepth(bool) override;
    void PLACE_TransformColor(int, int red, int green, int blue, bool hasAlpha, int alpha) override;
    void PLACE_SetScale(float x, float y) override;
    void PLACE_SetSkew(float x, float y) override;
    void PLACE_SetRotate(float degrees) override;
    void PLACE_SetTranslate(int x, int y) override;
    bool PLACE_SetBlendMode(int) override;
    bool HasBlendMode(int) override;
    void PLACE_SetScriptForEvent(int script, int spriteEvent, int key) override;
    void PLACE_CompileEvent(const CString& source, int spriteEvent, int key) override;

    int  AddButton() override;
    void BUTTON_AddSprite(int id, int state) override;
    void BUTTON_AddShape(int id, int state) override;
    // The event comes first here, but the script comes first in PLACE_SetScriptForEvent. Both are
    // int, so the compiler does not notice a swap.
    void BUTTON_SetScriptOnEvent(int buttonEvent, int script) override;
    void BUTTON_CompileEvent(const CString& source, int buttonEvent, int key) override;

    int     AddScript() override;
    void    SCRIPT_Compile(const CString& source) override;
    int     SCRIPT_AddAndCompile(const CString& source) override;
    CString ASCompilerLog() override;
    int     SpriteEventFromAppEvent(int flashEvent) override;
    int     ButtonEventFromSpriteEvent(int spriteEvent) override;

private:
    struct Work;

    // Const, yet it gives a Work that can be changed, as a shared_ptr does not pass its constness
    // on. Callers must test for null.
    Work* Open() const; // null: nothing can be added

    // These change the current one, if there is one.
    void OnShape(auto change);
    void OnFillMatrix(auto change);
    void OnPlacement(auto change);

    template <class Read>
    int AddImage(DWORD checksum, int quality, Read);

    std::shared_ptr<Work>            work;
    // The checksum alone is the key, so one checksum has one id whatever the setting. Copies of
    // the writer share work but each has its own maps, so an entry made later in one is not seen
    // in the other.
    std::unordered_map<DWORD, int>   images;  // by checksum
    // The whole text is the key: sources that differ by a single space are two entries.
    std::unordered_map<CString, int> scripts; // by source
};

} // namespace TovixGDI
