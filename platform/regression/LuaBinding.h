#pragma once

#include "platform/common/Values.h"
#include "platform/regression/Regression.h"

#include <lua.hpp>

#include <cmath>
#include <functional>
#include <tuple>

// C++ functions as Lua functions. A Lua error jumps past destructors, so a call first takes all its arguments
// as plain values, and no error is raised while an object lives on the stack.

namespace TovixRegression::lua {

// A class whose objects Lua may hold has a name; an enumeration says how many values it has, from 0 on.
template <class T>
inline constexpr const char* typeName = nullptr;
template <class T>
inline constexpr int valueCount = 0;

template <>
inline constexpr const char* typeName<TCAngle> = "TCAngle";
template <>
inline constexpr const char* typeName<EnumSequence> = "EnumSequence";
template <>
inline constexpr const char* typeName<Resource> = "Resource";

template <class T>
concept UserType = typeName<T>
!= nullptr;

// Turns an exception into a Lua error.
template <class Action>
void Protected(lua_State* state, Action action) {
    try {
        return action();
    } catch (const std::exception&) {
    }
    luaL_error(state, "the call failed");
}

// ---- Objects. "delete" and the collector both leave an empty slot behind.

template <UserType T>
std::optional<T>& GetSlot(lua_State* state, int index) {
    return *static_cast<std::optional<T>*>(luaL_checkudata(state, index, typeName<T>));
}

template <UserType T>
int Delete(lua_State* state) {
    GetSlot<T>(state, 1).reset();
    return 0;
}

// The table of the type's methods, made when it is first asked for
template <UserType T>
void PushMethods(lua_State* state) {
    if (!luaL_newmetatable(state, typeName<T>))
        return;
    constexpr luaL_Reg endings[] = {{"delete", Delete<T>}, {"__gc", Delete<T>}, {}};
    luaL_setfuncs(state, endings, 0);
    lua_pushvalue(state, -1);
    lua_setfield(state, -2, "__index");
}

template <UserType T>
std::optional<T>& PushEmpty(lua_State* state) {
    auto* const slot = new (lua_newuserdatauv(state, sizeof(std::optional<T>), 0)) std::optional<T>;
    PushMethods<T>(state);
    lua_setmetatable(state, -2);
    return *slot;
}

// ---- Arguments

// Objects come as their slots: until the call, the collector may run a script's code that deletes them.
template <class T>
auto Check(lua_State* state, int index) {
    if constexpr (UserType<T>) {
        return &GetSlot<T>(state, index);
    } else if constexpr (std::is_same_v<T, bool>) {
        luaL_checktype(state, index, LUA_TBOOLEAN);
        return bool(lua_toboolean(state, index));
    } else if constexpr (std::is_floating_point_v<T>) {
        const lua_Number number = luaL_checknumber(state, index);
        luaL_argcheck(state, std::isfinite(number), index, "not a finite number");
        return T(number);
    } else {
        const lua_Integer number = luaL_checkinteger(state, index);
        luaL_argcheck(state,
                      std::is_enum_v<T> ? number >= 0 && number < valueCount<T> : number == int(number),
                      index, "out of range");
        return T(number);
    }
}

template <class T>
T& Unwrap(T& value) {
    return value;
}

template <class T>
T& Unwrap(std::optional<T>* slot) {
    return slot->value(); // throws for one that was deleted
}

template <class Result, class... Parameters, size_t... indices>
int Invoke(lua_State* state, auto function, std::index_sequence<indices...>) {
    if (lua_gettop(state) > int(sizeof...(indices))) // as of a number with a comma for its point
        luaL_error(state, "too many arguments");
    [[maybe_unused]] std::tuple arguments{Check<std::remove_cvref_t<Parameters>>(state, indices + 1)...};
    const auto call = [&] { return std::invoke(function, Unwrap(std::get<indices>(arguments))...); };
    if constexpr (std::is_void_v<Result>) {
        Protected(state, call);
    } else if constexpr (UserType<Result>) {
        std::optional<Result>& slot = PushEmpty<Result>(state);
        Protected(state, [&] { slot = call(); });
    } else {
        Result result{};
        Protected(state, [&] { result = call(); });
        if constexpr (std::is_same_v<Result, bool>)
            lua_pushboolean(state, result);
        else if constexpr (std::is_integral_v<Result>)
            lua_pushinteger(state, result);
        else
            lua_pushstring(state, result);
    }
    return !std::is_void_v<Result>;
}

template <class Result, class... Parameters>
int Call(lua_State* state, Result (*function)(Parameters...)) {
    return Invoke<Result, Parameters...>(state, function, std::index_sequence_for<Parameters...>());
}

template <class Result, class Class, class... Parameters>
int Call(lua_State* state, Result (Class::*member)(Parameters...)) {
    return Invoke<Result, Class, Parameters...>(state, member,
                                                std::index_sequence_for<Class, Parameters...>());
}

template <class Result, class Class, class... Parameters>
int Call(lua_State* state, Result (Class::*member)(Parameters...) const) {
    return Invoke<Result, Class, Parameters...>(state, member,
                                                std::index_sequence_for<Class, Parameters...>());
}

// Of a function or a member
template <auto function>
int Bind(lua_State* state) {
    return Call(state, function);
}

} // namespace TovixRegression::lua
