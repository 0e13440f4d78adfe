// What is known to fail today, and is to be mended. By default it is left out; TOVIX_TRY="word" takes in
// again what has that word in its line, and TOVIX_TRY=all everything. A line goes when what it names holds.
#pragma once

#include "tests/publication/Chance.h"

namespace test {

Names GetKnownFaults(const std::string& road); // traits of random pages
bool  IsTried(const std::string& line);

} // namespace test
