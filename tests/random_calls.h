// Random requests for the driven program: every command of web/src/program.ts that doesn't end it, and what a
// user can do to the tray and the window.
//
//     RandomCalls calls(program, server.url("/sub"), seed);
//     auto const [name, succeeded] = calls.make_one();
//
// Arguments are picked by their name from plausible values. In one call of five, a part of them is garbage.
#pragma once

#include <random>

#include "tests/driven_program.h"

namespace tolmo {

class RandomCalls {
public:
    // `url` serves a subscription. For one thread.
    RandomCalls(DrivenProgram& program, std::string url, unsigned seed);

    struct Outcome {
        std::string name;
        bool succeeded;
    };
    Outcome make_one();

    // A profile with the group "Main", whose nodes are `node` and "Spare".
    static std::string profile(std::string_view node);

private:
    struct Signature {
        std::string command;
        std::vector<std::string> parameters;
    };
    static std::vector<Signature> read_signatures();

    Outcome call(Signature const& signature);
    Outcome use_desktop();
    Value argument(std::string_view command, std::string_view name);
    Value any_of(Value const& list, std::string_view member);
    Value damaged(Value value);

    bool one_in(unsigned count) { return random_() % count == 0; }
    Value pick(List const& values) { return values[random_() % values.size()]; }

    DrivenProgram& program_;
    std::string const url_;
    std::mt19937 random_;
    Value const plausible_;
    std::vector<Signature> const signatures_ = read_signatures();
};

}  // namespace tolmo
