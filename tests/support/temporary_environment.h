// Environment variables that hold for one test.
//
//     TemporaryEnvironment home{{"HOME", folder.c_str()}, {"XDG_DATA_HOME", nullptr}};
//
// Null takes a variable away.
#pragma once

#include <cstdlib>
#include <initializer_list>
#include <optional>
#include <string>
#include <vector>

namespace tolmo {

// Changes environment variables on construction and puts the former values back on destruction.
// The environment belongs to the whole process, so objects that name the same variable must end in
// the reverse order of their creation.
class TemporaryEnvironment {
public:
    struct Variable {
        char const* name;
        char const* value;
    };

    TemporaryEnvironment(std::initializer_list<Variable> variables) {
        for (auto [name, value] : variables) {
            auto const* old = std::getenv(name);
            // Copied before `set`, which may invalidate the pointer from getenv. No value means
            // that the variable was unset, which differs from empty, and the destructor then
            // unsets it again.
            old_.push_back({name, old ? std::optional<std::string>(old) : std::nullopt});
            set(name, value);
        }
    }
    ~TemporaryEnvironment() {
        for (auto const& [name, value] : old_) set(name.c_str(), value ? value->c_str() : nullptr);
    }
    TemporaryEnvironment(TemporaryEnvironment const&) = delete;
    TemporaryEnvironment& operator=(TemporaryEnvironment const&) = delete;

private:
    struct Old {
        std::string name;
        std::optional<std::string> value;
    };
    static void set(char const* name, char const* value) { value ? setenv(name, value, 1) : unsetenv(name); }

    std::vector<Old> old_;
};

}  // namespace tolmo
