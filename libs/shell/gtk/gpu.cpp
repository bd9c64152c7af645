#include "shell/gtk/gpu.h"

#include <cstdlib>

#include <EGL/egl.h>

namespace tolmo {

void keep_opengl_out() {
    constexpr char drivers[] = "__EGL_VENDOR_LIBRARY_FILENAMES";
    if (getenv(drivers)) return;
    setenv(drivers, "/dev/null", 1);
    eglQueryString(EGL_NO_DISPLAY, EGL_EXTENSIONS);  // reads the list of drivers, once for the whole process
    unsetenv(drivers);
}

}  // namespace tolmo
