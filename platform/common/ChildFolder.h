#pragma once

#include "platform/objects/RawData.h"

#include <functional>
#include <optional>
#include <span>
#include <string>

// Where an outside program works for us: a folder of mode 0700 below TMPDIR that goes with the object. The
// program is started without a copy of the host, and ends with it. It has no input and none of the host's
// descriptors, the folder is its working folder, HOME and TMPDIR, and of the host's environment it sees only
// PATH. Names are the caller's own, plain ones. When the folder cannot be made, every call fails.
class ChildFolder {
public:
    struct Limits {
        int    seconds = 120; // for all programs that one ReadRequest starts
        size_t memory = size_t(2) << 30, fileSize = size_t(1) << 30;

        // Called again and again meanwhile. False: the program is asked to end, and ended soon after.
        std::function<bool()> goesOn = {};
    };

    ChildFolder();
    ChildFolder(const ChildFolder&)            = delete;
    ChildFolder& operator=(const ChildFolder&) = delete;
    ~ChildFolder();

    bool                             Put(const char* name, std::span<const BYTE>);
    Kernel::CPtr<Kernel::RefRawData> Get(const char* name) const; // regular files only

    // Its exit status. Nothing: not installed, killed, or out of time. Its output is the file "out", its
    // complaints are "err". Whatever it has started ends with it. The environment is "NAME=value" each.
    std::optional<int> Run(std::span<const std::string> arguments, const Limits&,
                           std::span<const std::string> environment = {});

    // Why the last call gave nothing: "gs is not installed"
    const std::string& GetFailure() const { return failure; }

    std::string GetPath() const { return path; }

private:
    std::string path, failure;
};
