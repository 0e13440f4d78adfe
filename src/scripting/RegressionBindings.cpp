// What scripts see of the library
#include "platform/regression/LuaBinding.h"
#include "src/scripting/EnumSequences.h"
#include "src/scripting/GDILineStyleChangeBuilder.h"

#include <cstring>

namespace TovixRegression::lua {

using namespace TovixGDI;

// GetLineStyleChangeBuilder also looks for the builder's userdata under this name.
template <>
inline constexpr const char* typeName<GDILineStyleChangeBuilder> = "GDILineStyleChangeBuilder";

// These counts are one past the last enumerator, so a new one added behind it must be named here
// instead.
template <>
inline constexpr int valueCount<LineStyle::Style> = LineStyle::Style_None + 1;
template <>
inline constexpr int valueCount<CLineStyle::JoinStyle> = CLineStyle::Join_Beveled + 1;
template <>
inline constexpr int valueCount<CLineStyle::MultiStyle> = CLineStyle::Multi_ThinInnerOuter + 1;
template <>
inline constexpr int valueCount<CLineStyle::LineCap> = CLineStyle::Projecting + 1;
template <>
inline constexpr int valueCount<LineEnd::Type> = LineEnd::typeCount;

} // namespace TovixRegression::lua

namespace TovixGDI {
namespace {

using namespace TovixRegression;
using Builder = GDILineStyleChangeBuilder;
using lua::Bind;

// Takes the number as it is. GenerateScript writes the angle's own number, so it comes back
// unchanged.
TCAngle MakeAngle(int hundredths) { return hundredths; }

// One that was deleted is merely no longer valid.
int IsValid(lua_State* state) {
    // There are two ways to be invalid: the slot is empty, or it holds a builder without a body,
    // as Create returns when memory runs out.
    const std::optional<Builder>& builder = lua::GetSlot<Builder>(state, 1);
    lua_pushboolean(state, builder && builder->IsValid());
    return 1;
}

// (builder, count, table). The lengths lie in Lua's memory, where an error loses nothing.
int SetDashSpacings(lua_State* state) {
    // Only pointers and numbers are kept as locals, because a Lua error may leave the function
    // without running destructors.
    std::optional<Builder>* const builder = lua::Check<Builder>(state, 1);
    const int                     count   = lua::Check<int>(state, 2);
    luaL_checktype(state, 3, LUA_TTABLE);
    // The count may be less than the table's length: 2 with {4,2,7} takes 4 and 2. The limits also
    // keep the size below small and positive.
    luaL_argcheck(state, count >= 0 && count <= 0xFFFF && size_t(count) <= lua_rawlen(state, 3), 2,
                  "out of range");

    // The block stays on the stack until the return, so Lua cannot collect it while values points
    // into it.
    int* const values = static_cast<int*>(lua_newuserdatauv(state, count * sizeof(int), 0));
    for (int i = 0; i < count; ++i) {
        // Lua counts from 1. Each element is popped again, so the stack does not grow with the
        // count.
        lua_rawgeti(state, 3, i + 1);
        values[i] = lua::Check<int>(state, lua_gettop(state));
        lua_pop(state, 1);
    }
    // Declared outside, so that the answer is pushed only after the protected call is over. It
    // stays false for a wrong kind or a refused length.
    bool done = false;
    lua::Protected(state, [&] { done = lua::Unwrap(builder).SetDashSpacings(count, values); });
    lua_pushboolean(state, done);
    return 1;
}

// Makes two entries from one name, so the builder must have both methods. The dash spacings are
// listed by hand, since their setter has to read a Lua table.
#define ATTRIBUTE(Name)                                                                                      \
    {"Set" #Name, Bind<&Builder::Set##Name>}, { "Clear" #Name, Bind<&Builder::Clear##Name> }

// Recorded scripts call the nib's angle the pen's.
constexpr luaL_Reg builderMethods[] = {{"IsValid", IsValid},
                                       {"Clone", Bind<&Builder::Clone>},
                                       ATTRIBUTE(LineStyle),
                                       ATTRIBUTE(Width),
                                       ATTRIBUTE(JoinStyle),
                                       ATTRIBUTE(Miter),
                                       ATTRIBUTE(DrawnBeforeFill),
                                       ATTRIBUTE(Scalable),
                                       ATTRIBUTE(MultiStyle),
                                       ATTRIBUTE(IsInternalEnds),
                                       ATTRIBUTE(LineCap),
                                       ATTRIBUTE(EndScale),
                                       ATTRIBUTE(StartLineEnd),
                                       ATTRIBUTE(FinishLineEnd),
                                       ATTRIBUTE(Offset),
                                       ATTRIBUTE(InnerOuterWidth),
                                       ATTRIBUTE(NibAngle),
                                       ATTRIBUTE(PressureProfile),
                                       ATTRIBUTE(Stroke),
                                       {"SetPenAngle", Bind<&Builder::SetNibAngle>},
                                       {"SetDashSpacings", SetDashSpacings},
                                       {"ClearDashSpacings", Bind<&Builder::ClearDashSpacings>},
                                       {}};

#undef ATTRIBUTE

constexpr luaL_Reg sequenceMethods[] = {{"GetCount", Bind<&EnumSequence::GetCount>},
                                        {"GetValue", Bind<&EnumSequence::GetValue>},
                                        {"GetLabel", Bind<&EnumSequence::GetLabel>},
                                        {}};
// Just the end mark: scripts can hold and pass on such values, but get no methods from here.
constexpr luaL_Reg noMethods[]       = {{}};

template <class T>
void AddType(lua_State* state, const luaL_Reg* methods) {
    // Leaves the method table on the stack, where luaL_setfuncs fills it; the pop restores the
    // stack.
    lua::PushMethods<T>(state);
    luaL_setfuncs(state, methods, 0);
    lua_pop(state, 1);
}

// The table must be on top of the stack. Once the value is pushed, it lies at -2.
void AddConstant(lua_State* state, const char* name, int value) {
    lua_pushinteger(state, value);
    lua_setfield(state, -2, name);
}

// Into a global table, which the host may have begun
template <EnumSequence (*getSequence)()>
void AddEnumeration(lua_State* state, const char* table, const char* function) {
    std::optional<EnumSequence> sequence;
    lua::Protected(state, [&] { sequence = getSequence(); });

    lua_pushglobaltable(state);
    // Takes the table if it exists and makes it otherwise, so several enumerations can fill
    // "LineStyle" one after another.
    luaL_getsubtable(state, -1, table);
    // Labels carry the table's name, and the constant must not: for "LineStyle.Round", 9 letters
    // and the dot are skipped, which leaves "Round".
    for (int i = 0; i < sequence->GetCount(); ++i)
        AddConstant(state, sequence->GetLabel(i) + std::strlen(table) + 1, sequence->GetValue(i));
    lua_pushcfunction(state, Bind<getSequence>);
    lua_setfield(state, -2, function);
    // Removes the enumeration's table and the global table.
    lua_pop(state, 2);
}

int OpenBindings(lua_State* state) {
    AddType<TCAngle>(state, noMethods);
    AddType<Resource>(state, noMethods);
    AddType<EnumSequence>(state, sequenceMethods);
    AddType<Builder>(state, builderMethods);
    lua_register(state, "_GDILineStyleChangeBuilder", Bind<&Builder::Create>);
    lua_register(state, "_TCAngleDeg100", Bind<MakeAngle>);

    AddEnumeration<Fill::EnumSequenceBlendMode>(state, "Fill", "EnumSequenceBlendMode");
    // These four share one table, so a constant's name must not occur in two of them, or the later
    // value replaces the earlier.
    AddEnumeration<LineStyle::EnumSequenceStyle>(state, "LineStyle", "EnumSequenceStyle");
    AddEnumeration<LineStyle::EnumSequenceJoinStyle>(state, "LineStyle", "EnumSequenceJoinStyle");
    AddEnumeration<LineStyle::EnumSequenceMultiStyle>(state, "LineStyle", "EnumSequenceMultiStyle");
    AddEnumeration<LineStyle::EnumSequenceLineCap>(state, "LineStyle", "EnumSequenceLineCap");
    AddEnumeration<LineEnd::EnumSequenceType>(state, "LineEnd", "EnumSequenceType");

    // Recorded scripts name these three by their keywords.
    lua_getglobal(state, "LineEnd");
    // A second name for the same value. The LineEnd table must exist by now, so this follows its
    // enumeration.
    for (const LineEnd::Type end : {LineEnd::FinFilledArrow, LineEnd::FinArrow, LineEnd::LongFinArrow})
        AddConstant(state, Kernel::EnumTraits<LineEnd::Type>::c_names[end], end);
    // No results: the LineEnd table still on the stack is dropped by Lua.
    return 0;
}

} // namespace

void TGDIRegisterRegressionBindings(LuaManager& manager) { manager.RegisterBindingFunc(OpenBindings); }

Builder GetLineStyleChangeBuilder(lua_State* state, int index) {
    // luaL_testudata answers null for anything else instead of raising an error. A deleted builder
    // gives an empty handle; a live one shares its body with the script, so changes made by the
    // host show there.
    return luaL_testudata(state, index, lua::typeName<Builder>)
               ? lua::GetSlot<Builder>(state, index).value_or(Builder())
               : Builder();
}

} // namespace TovixGDI
