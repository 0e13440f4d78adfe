#pragma once

// The host's thread that the calling one works for: itself, unless the library has started it. Numbers are
// never given twice, as those of the system are.
class AskingThread {
public:
    static unsigned Get();
    static void     Set(unsigned); // by a thread of the library, before it does another's work
};
