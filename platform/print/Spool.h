#pragma once

#include "platform/print/Printer.h"

#include <cstdio>

namespace TovixDC {

// A job while it is written: in a temporary file without a name, which goes with it
class Spool {
public:
    Spool();

    bool IsOpen() const { return file != nullptr; }
    bool Write(std::string_view);

    // The whole job or nothing: the file appears complete, and a job that broke off is cancelled.
    bool CopyTo(const CString& path);
    bool SendTo(const Printer&, const std::string& title);

    static bool HasQueue(const std::string& name);

private:
    template <class Take>
    bool ForEachBlock(Take);

    std::unique_ptr<std::FILE, int (*)(std::FILE*)> file{nullptr, std::fclose};
};

} // namespace TovixDC
