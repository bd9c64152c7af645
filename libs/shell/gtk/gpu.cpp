#include "shell/gtk/gpu.h"

#include <filesystem>

#include <EGL/egl.h>

namespace tolmo {

bool has_gpu() {
    std::error_code error;
    for (auto const& device : std::filesystem::directory_iterator("/dev/dri", error))
        if (device.path().filename().string().starts_with("render")) return true;
    return false;
}

void keep_software_opengl_out() {
    constexpr char drivers[] = "__EGL_VENDOR_LIBRARY_FILENAMES";
    if (has_gpu() || getenv(drivers)) return;
    setenv(drivers, "/dev/null", 1);
    eglQueryString(EGL_NO_DISPLAY, EGL_EXTENSIONS);  // reads the list of drivers, once for the whole process
    unsetenv(drivers);
}

}  // namespace tolmo
