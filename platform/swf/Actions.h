#pragma once

#include <cstdint>

namespace TovixSWF {

// The byte code of scripts. Operands are pushed left to right, but arguments and array items last to first,
// and then their count. Setting leaves nothing on the stack; every call leaves a value.
enum class Action : uint8_t {
    End           = 0x00,
    NextFrame     = 0x04,
    PrevFrame     = 0x05,
    Play          = 0x06,
    Stop          = 0x07,
    StopSounds    = 0x09,
    AddNumbers    = 0x0A,
    Subtract      = 0x0B,
    Multiply      = 0x0C,
    Divide        = 0x0D,
    EqualNumbers  = 0x0E,
    LessNumbers   = 0x0F,
    And           = 0x10,
    Or            = 0x11,
    Not           = 0x12,
    EqualTexts    = 0x13,
    Pop           = 0x17,
    ToInteger     = 0x18,
    GetVariable   = 0x1C,
    SetVariable   = 0x1D,
    SetTargetFrom = 0x20,
    Join          = 0x21,
    GetProperty   = 0x22,
    SetProperty   = 0x23,
    CloneClip     = 0x24,
    RemoveClip    = 0x25,
    Trace         = 0x26,
    StartDrag     = 0x27, // the clip, whether by its middle, whether within a box, and the box before them
    StopDrag      = 0x28,
    Throw         = 0x2A,
    Random        = 0x30,
    GetTimer      = 0x34,
    DeleteMember  = 0x3A,
    Delete        = 0x3B,
    DefineLocal   = 0x3C,
    Call          = 0x3D,
    Return        = 0x3E,
    Modulo        = 0x3F,
    New           = 0x40,
    DeclareLocal  = 0x41,
    MakeArray     = 0x42,
    MakeObject    = 0x43,
    TypeOf        = 0x44,
    Add           = 0x47,
    Less          = 0x48,
    Equal         = 0x49,
    ToNumber      = 0x4A,
    ToText        = 0x4B,
    Duplicate     = 0x4C,
    Swap          = 0x4D,
    GetMember     = 0x4E,
    SetMember     = 0x4F,
    Increment     = 0x50,
    Decrement     = 0x51,
    CallMethod    = 0x52,
    NewMethod     = 0x53,
    InstanceOf    = 0x54,
    Enumerate     = 0x55, // pushes null, then the names
    BitAnd        = 0x60,
    BitOr         = 0x61,
    BitXor        = 0x62,
    ShiftLeft     = 0x63,
    ShiftRight    = 0x64,
    ShiftUnsigned = 0x65,
    Identical     = 0x66,
    Greater       = 0x67,

    // From here on a length of 16 bits follows, and that many bytes.
    GotoFrame  = 0x81, // counted from 0; stops
    GetUrl     = 0x83,
    Store      = 0x87, // in a register, without popping
    Pool       = 0x88,
    SetTarget  = 0x8B,
    GotoLabel  = 0x8C,
    Function2  = 0x8E, // the body follows outside the action's length; so with With and Function
    With       = 0x94,
    Push       = 0x96,
    Jump       = 0x99, // from the action's end
    GetUrlFrom = 0x9A,
    Function   = 0x9B,
    JumpIf     = 0x9D,
    GotoFrom   = 0x9F // a frame counted from 1, or a label; flag 1: play
};

constexpr bool HasData(Action action) { return uint8_t(action) >= 0x80; }

// The kinds of values in a Push. A double has its two halves swapped.
enum class Pushed : uint8_t { Text, Float, Null, Undefined, Register, Truth, Double, Whole, Pool8, Pool16 };

} // namespace TovixSWF
