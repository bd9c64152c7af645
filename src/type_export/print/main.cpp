// brask-tolmo-types prints the page's TypeScript, and with --json the descriptions of the program's own commands.
// It is a tool of the build, and never shipped.
#include <cstdio>

#include "cmd/commands.h"
#include "config/tolmo.h"
#include "type_export/print/json.h"
#include "type_export/print/typescript.h"

int main(int count, char** arguments) {
    using namespace tolmo;
    bool const as_json = count == 2 && arguments[1] == std::string_view("--json");
    if (count > 1 && !as_json) {
        fmt::print(stderr, "usage: brask-tolmo-types [--json]\n");
        return 2;
    }
    auto const all =
        collect_command_descriptions(all_commands(), as_json ? Plugins::left_out : Plugins::included);
    fmt::print("{}", as_json ? print_json(all) : print_typescript(all));
    if (auto const settings = with_absent_values(ITolmo()); !as_json)
        fmt::print("{}", print_constant("absentSettings", "What a setting counts as that isn't set.",
                                        shape_of<ITolmo>().as<RecordShape>(), &settings));
    return std::fflush(stdout) == 0 ? 0 : 1;
}
