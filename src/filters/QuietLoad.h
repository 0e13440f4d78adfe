#pragma once

#include <optional>

namespace TovixGDI {

// While one lives, the filters that this thread calls ask the user nothing, or do, whatever the manager's
// mode.
class QuietLoad {
public:
    explicit QuietLoad(bool quiet);
    QuietLoad(const QuietLoad&) = delete;
    ~QuietLoad();

private:
    std::optional<bool> outer;
};

} // namespace TovixGDI
