// What the Flash render context and its device share. Inner to this folder.
#pragma once

#include "platform/base/Resources.h"
#include "platform/base/Text.h"
#include "platform/base/TextIds.h"
#include "src/colour/Colour.h"
#include "src/devices/RasterMemory.h"
#include "src/fills/Fill.h"
#include "src/movies/SWFExporter.h"
#include "src/movies/ScriptSnippet.h"
#include "src/render/Device.h"

namespace TovixGDI {

constexpr PictureLimit playersLimit{0xFFFFFF, 8191}; // they show nothing of larger pictures

// 255 for none, and for one that is graded
inline int GetFlatLevel(const CFill& transparency) {
    return transparency.IsSolid() ? transparency.GetLastColour()->GetIntensity() : 255;
}

inline CString CannotInclude(const CString& file) {
    return Format(LoadLocalisedString(TextId::NotInMovie), file);
}

inline CString ExpandSnippet(const CString& code, CSWFExporter& writer) {
    CScriptSnippet snippet;
    snippet.SetCode(code);
    return snippet.GenerateCode(&writer);
}

// A script with an error is empty; the device, if there is one, gets a warning.
inline int CompileScript(const CString& source, CSWFExporter& writer, const CDevice* device) {
    const int script = writer.SCRIPT_AddAndCompile(source);
    if (const CString messages = writer.ASCompilerLog(); device && !messages.empty())
        device->OutputWarning(Format(LoadLocalisedString(TextId::ScriptNotInMovie), messages));
    return script;
}

} // namespace TovixGDI
