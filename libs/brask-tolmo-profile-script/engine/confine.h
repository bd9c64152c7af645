// The engine's seccomp sandbox. JavaScript has no API for files, the network or other processes; the sandbox
// also denies them to a script that exploits a bug in the engine.
#pragma once

namespace tolmo::engine {

// From here on the process can only compute, allocate memory, start threads of its own and use the files
// that are open. That holds for all its threads and can't be undone. Returns false on failure.
bool confine();

}  // namespace tolmo::engine
