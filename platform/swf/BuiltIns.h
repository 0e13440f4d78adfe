#pragma once

namespace swf {

class Interpreter;

// Object, Function, Array, String, Number, Boolean, Math, MovieClip and the global functions
void InstallBuiltIns(Interpreter&);

} // namespace swf
