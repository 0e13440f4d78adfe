#pragma once

#include "platform/base/Types.h"
#include "platform/objects/RefCount.h"

#include <functional>
#include <span>
#include <variant>

// An object of another program, whose members are called by name. The host serves it, over whatever connects
// it with that program. All throw a std::exception when the program fails or lacks the member.
struct IDispatch : Kernel::CRefCount {
    using Value = std::variant<std::monostate, bool, int32_t, CString, Kernel::CPtr<IDispatch>,
                               std::vector<Kernel::CPtr<IDispatch>>>;
    enum Kind { Method, Get, Put };

    virtual Value Invoke(std::string_view member, Kind, std::span<const Value> arguments) = 0;

    // Its events become method calls on the sink, on any thread, until the cookie is given back.
    virtual int  Advise(Kernel::CPtr<IDispatch> sink) = 0;
    virtual void Unadvise(int cookie)                 = 0;
};

namespace TovixGDI {

// Calls such an object, and throws as it does; without one, a CException.
class COleDynamicDispatchDriver : public Kernel::CRefCount {
public:
    using Value = IDispatch::Value;

    explicit COleDynamicDispatchDriver(Kernel::CPtr<IDispatch> driven = nullptr)
        : object(std::move(driven)) {}

    const Kernel::CPtr<IDispatch>& GetDispatch() const { return object; }
    void AttachDispatch(Kernel::CPtr<IDispatch> driven) { object = std::move(driven); }
    void ReleaseDispatch() { object = nullptr; }

    Value InvokeMethod(std::string_view name, std::initializer_list<Value> arguments = {}) const;
    Value GetProperty(std::string_view name) const { return Invoke(name, IDispatch::Get, {}); }
    void  SetProperty(std::string_view name, const Value& value) const {
         Invoke(name, IDispatch::Put, {&value, 1});
    }

    // A number for a name, good for this driver
    int   ConvertToDISPID(std::string_view name);
    Value GetProperty(int id) const { return GetProperty(names.at(id - 1)); }
    void  SetProperty(int id, const Value& value) const { SetPropertyHelper(id, {&value, 1}); }
    void  SetPropertyHelper(int id, std::span<const Value> values) const {
         Invoke(names.at(id - 1), IDispatch::Put, values);
    }

private:
    IDispatch& Require() const;
    Value      Invoke(std::string_view name, IDispatch::Kind, std::span<const Value>) const;

    Kernel::CPtr<IDispatch>  object;
    std::vector<std::string> names;
};

} // namespace TovixGDI
