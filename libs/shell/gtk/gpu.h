// What depends on the machine's graphics card.
//
//     int main() {
//         keep_software_opengl_out();
//         …
#pragma once

namespace tolmo {

bool has_gpu();

// Without a graphics card, WebKit would load Mesa's software renderer into this process, which draws nothing
// with OpenGL: over 20 MiB. The page's own process still gets it, since it can't start without. Call this before
// any other thread reads the environment.
void keep_software_opengl_out();

}  // namespace tolmo
