#pragma once

#include <cstdlib>
#include <optional>
#include <string>

namespace test {

// Of the environment, for the life of a scope
class Variable {
public:
    Variable(const char* variable, const std::string& value) : name(variable) {
        if (const char* present = std::getenv(name))
            before = present;
        setenv(name, value.c_str(), true);
    }
    ~Variable() { before ? setenv(name, before->c_str(), true) : unsetenv(name); }

private:
    const char*                name;
    std::optional<std::string> before;
};

} // namespace test
