#pragma once

#include "platform/objects/Object.h"

#include <array>

namespace TovixGDI {

// The scripts that an object of a movie runs on its events. Each object has a clip of its own, in which they
// run: gotoAndStop(2) turns to a frame of the object, _root.gotoAndStop(2) to one of the movie. There _x and
// _y count from where the object was placed.
class CScriptOptions : public TCObject {
    TOVIX_CLASS(CScriptOptions)
public:
    // Buttons have those up to Event_DragOut.
    enum FlashEvent : int {
        Event_Press,
        Event_Release,
        Event_ReleaseOutside,
        Event_RollOut,
        Event_RollOver,
        Event_DragOver,
        Event_DragOut,
        Event_KeyPress, // a script for each key
        Event_KeyUp,
        Event_KeyDown,
        Event_EnterFrame,
        Event_MouseUp,
        Event_MouseDown,
        Event_MouseMove,
        Event_Load,
        Event_Unload,
        Event_Initialize,
        Event_Construct,
        Event_Data,
        Event_Count
    };

    bool operator==(const CScriptOptions& other) const {
        return sources == other.sources && keyed == other.keyed;
    }

    // The key counts for Event_KeyPress only, where an empty source removes it.
    CString GetSourceForEvent(FlashEvent, int key) const;
    void    SetSourceForEvent(FlashEvent, const CString& source, int key);

    // The keys of Event_KeyPress; or those that documents keep for Event_KeyUp and, for all others,
    // Event_KeyDown
    int GetKeyEventCount(FlashEvent) const;
    int GetKeyEventCode(FlashEvent, int index) const;

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    struct KeyScripts {
        std::vector<int16_t> keys;
        CStringArray         sources; // as many

        bool operator==(const KeyScripts&) const = default;
    };

    const KeyScripts& GetKeyScripts(FlashEvent) const;

    std::array<CString, Event_Count> sources;
    std::array<KeyScripts, 3>        keyed; // press, up, down
};

} // namespace TovixGDI
