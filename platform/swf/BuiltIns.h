#pragma once

namespace TovixSWF {

class Interpreter;

// Object, Function, Array, String, Number, Boolean, Math, Matrix, drawing, and the global functions
void InstallBuiltIns(Interpreter&);

// For the one above: MovieClip, Key, Mouse, Color, TextFormat, and names that are only told to be missing
void InstallStage(Interpreter&);

} // namespace TovixSWF
