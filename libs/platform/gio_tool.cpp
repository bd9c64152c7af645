#include "platform/gio_tool.h"

#include "base/system_error.h"

namespace tolmo {

Result<ProgramResult> run_gio_tool(Program program, Wait const& wait) {
    auto ran = run_program(program, wait);
    if (ran || !is_system_error(ran.failure(), ENOENT)) return ran;
    if (program.path != "gsettings" && program.path != "gio") return ran;
    program.path = TRY(sibling_program("brask-tolmo-gio"));
    return run_program(std::move(program), wait);
}

}  // namespace tolmo
