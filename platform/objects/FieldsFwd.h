#pragma once

namespace fields {

template <class Class>
class List; // see Fields.h

} // namespace fields
