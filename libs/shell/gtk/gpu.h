// Keeps drivers for OpenGL out of the program.
//
//     int main() {
//         keep_opengl_out();
//         …
#pragma once

namespace tolmo {

// Pages are drawn without OpenGL on every machine, but WebKit would load a driver into this process all the same: over
// 20 MiB. The page's own process still loads one, since it can't start without. Call this before any other thread reads
// the environment.
void keep_opengl_out();

}  // namespace tolmo
