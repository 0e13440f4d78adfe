// Objects as their trees tell them, and others of the same class that differ in every value
#pragma once

#include "platform/objects/ClassProperty.h"

#include <gtest/gtest.h>

#include <map>
#include <memory>

namespace test {

using Object = std::shared_ptr<IPropHandler>;
using Values =
    std::map<std::string, std::string>; // by place. A part that is missing has a class without a name.

Object Held(IPropHandler*); // counted or not

void   Write(TCClassPropertySession&, const IPropHandler&);
Object Read(TCClassPropertySession&);

std::string ToXml(const IPropHandler&, bool withDefaults);
Object      FromXml(const std::string&);
Values      ValuesOf(const IPropHandler&);

// None of its values is the given object's, but for those that its class lets nobody change.
Object Vary(const IPropHandler&, Values& unchanged);

} // namespace test
