#pragma once

namespace TovixFields {

template <class Class>
class List; // see Fields.h

} // namespace TovixFields
