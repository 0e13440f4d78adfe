#pragma once

// For hosts that record what their user does as Lua 5.4 scripts. GenerateScript writes a change of line
// style; to play it back, run the bindings on your own Lua state and give the script a builder and
// `app:GetResource`. Make the builder of the recorded style's kind, then ClearLineStyle, or record Mask_Kind
// too: on a builder of no kind, dashes and nibs alone change nothing.
//
//     TovixRegression::LuaManager bindings;
//     TGDIRegisterRegressionBindings(bindings);
//     bindings.RunBindingFuncs(lua);

#include "src/scripting/EnumSequences.h"
#include "src/scripting/GDIFill.h"
#include "src/scripting/GDILineStyleChangeBuilder.h"
