// The engine's walls. JavaScript itself has no way to files, the network or other processes. Should a
// script ever break out of the engine, it finds none either.
#pragma once

namespace tolmo::engine {

// From here on the process can only compute, take memory, start threads of its own and use the files
// that are open. That holds for all its threads and can't be undone. False if it could not be done.
bool confine();

}  // namespace tolmo::engine
