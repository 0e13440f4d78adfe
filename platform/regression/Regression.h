#pragma once

#include "platform/objects/ClassProperty.h"

#include <optional>
#include <string>

struct lua_State;

// What the library needs of a host that records its user's actions as Lua scripts, and plays them back. The
// library runs no script itself.

namespace TovixRegression {

// The values of an enumeration, with their names in scripts
class EnumSequenceGenerator {
public:
    virtual ~EnumSequenceGenerator() = default;

    virtual int         GetCount() const          = 0;
    virtual int         GetValue(int index) const = 0;
    virtual const char* GetLabel(int index) const = 0;
};

// Borrows its generator. An index outside it throws.
class EnumSequence {
public:
    explicit EnumSequence(const EnumSequenceGenerator& generator) : generator(&generator) {}

    int         GetCount() const { return generator->GetCount(); }
    int         GetValue(int index) const { return generator->GetValue(index); }
    const char* GetLabel(int index) const { return generator->GetLabel(index); }

private:
    const EnumSequenceGenerator* generator;
};

// What a script cannot spell out, and asks its host for by name
class Resource {
public:
    static constexpr int propertyTree = 2; // a type

    Resource() = default;
    Resource(int type, std::string xml); // not valid when that is no XML

    bool               IsValid() const { return !rootName.empty(); }
    int                GetType() const { return type; }
    const std::string& GetRootName() const { return rootName; }

    // The object reads its properties from a tree of its own, so two readers share nothing. False: it failed.
    bool ReadInto(IPropHandler&) const;

private:
    int         type = 0;
    std::string xml, rootName;
};

// Keeps the resources of a script that is being recorded
class RecordTarget {
public:
    virtual ~RecordTarget() = default;

    // Answers the name by which the script is to ask for it; none: it could not be kept.
    virtual std::optional<std::string> RecordResource(int type, const char* name, std::string_view bytes) = 0;
};

class LuaManager {
public:
    using BindingFunc = int (*)(lua_State*); // called as a Lua function

    void RegisterBindingFunc(BindingFunc);

    // On the host's state, of Lua 5.4. False: one of them raised an error.
    bool RunBindingFuncs(lua_State*) const;

private:
    std::vector<BindingFunc> functions;
};

// For the host's `app:GetResource`. It may raise a Lua error when there is no memory.
void PushResource(lua_State*, const Resource&);

} // namespace TovixRegression
