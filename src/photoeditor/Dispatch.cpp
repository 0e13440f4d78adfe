#include "src/photoeditor/Dispatch.h"

#include "platform/base/Errors.h"

#include <algorithm>

namespace TovixGDI {

IDispatch& COleDynamicDispatchDriver::Require() const {
    if (!object)
        throw CException("The driver has no object");
    return *object;
}

// The call may bring an event that lets go of the object.
IDispatch::Value COleDynamicDispatchDriver::Invoke(std::string_view name, IDispatch::Kind kind,
                                                   std::span<const Value> arguments) const {
    return Kernel::CPtr<IDispatch>(&Require())->Invoke(name, kind, arguments);
}

IDispatch::Value COleDynamicDispatchDriver::InvokeMethod(std::string_view             name,
                                                         std::initializer_list<Value> arguments) const {
    return Invoke(name, IDispatch::Method, {arguments.begin(), arguments.size()});
}

int COleDynamicDispatchDriver::ConvertToDISPID(std::string_view name) {
    const size_t at = std::ranges::find(names, name) - names.begin();
    if (at == names.size()) {
        Require();
        names.emplace_back(name);
    }
    return int(at) + 1;
}

} // namespace TovixGDI
