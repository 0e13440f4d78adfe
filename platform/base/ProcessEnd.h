#pragma once

// The library's objects of static life stay when the process ends, for threads may still draw then. So what
// owns threads, files or a host's objects gives them back here:
//     static const bool ends = AtProcessEnd([] { manager.Stop(); });
bool AtProcessEnd(void (*)()); // true
