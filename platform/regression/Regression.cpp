#include "platform/regression/Regression.h"

#include "platform/regression/LuaBinding.h"

#include <pugixml.hpp>

#include <algorithm>

namespace TovixRegression {

Resource::Resource(int kind, std::string text) : type(kind), xml(std::move(text)) {
    if (pugi::xml_document tree; tree.load_buffer(xml.data(), xml.size()))
        rootName = tree.document_element().name();
}

bool Resource::ReadInto(IPropHandler& object) const {
    const auto session = TCClassPropertySession::Create();
    return IsValid() && session->ReadProperties(nullptr, xml) &&
           object.SetProperties(session->GetFork(nullptr, false));
}

void LuaManager::RegisterBindingFunc(BindingFunc function) {
    if (function && std::ranges::count(functions, function) == 0)
        functions.push_back(function);
}

bool LuaManager::RunBindingFuncs(lua_State* lua) const {
    return std::ranges::all_of(functions, [lua](BindingFunc function) {
        lua_pushcfunction(lua, function);
        const bool done = lua_pcall(lua, 0, 0, 0) == LUA_OK;
        if (!done)
            lua_pop(lua, 1);
        return done;
    });
}

void PushResource(lua_State* lua, const Resource& resource) {
    std::optional<Resource>& slot = lua::PushEmpty<Resource>(lua);
    lua::Protected(lua, [&] { slot = resource; });
}

} // namespace TovixRegression
