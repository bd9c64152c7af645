// brask-tolmo-picture reads a picture from its standard input and writes it to its standard output as a PNG. A picture of a
// kilobyte can ask for all of a machine's memory, so this is a process with limits, see draw_picture().
//
//     brask-tolmo-picture svg 48 256 <icon.svg >icon.png        # the longer side has 48 to 256 pixels
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include <gdk-pixbuf/gdk-pixbuf.h>
#include <link.h>
#include <sys/prctl.h>

#include "confine/confine.h"

namespace {

int fail(GError const* error) {
    std::fprintf(stderr, "%s\n", error ? error->message : "it is incomplete");
    return 1;
}

struct Sides {
    int least, most;
};

// Before the decoder draws. The smaller side may be next to nothing.
void fit(GdkPixbufLoader* loader, int width, int height, Sides* sides) {
    int const longer = std::max({width, height, 1});
    auto const scale = static_cast<double>(std::clamp(longer, sides->least, sides->most)) / longer;
    auto const scaled = [&](int length) {
        return std::max(1, static_cast<int>(std::lround(length * scale)));
    };
    gdk_pixbuf_loader_set_size(loader, scaled(width), scaled(height));
}

// Newer versions of gdk-pixbuf have glycin decode each picture, which starts a process in a sandbox of its own.
bool uses_glycin() {
    auto const is_glycin = [](dl_phdr_info* library, std::size_t, void*) -> int {
        return std::strstr(library->dlpi_name, "/libglycin") != nullptr;
    };
    return dl_iterate_phdr(is_glycin, nullptr) != 0;
}

gboolean write(char const* bytes, gsize size, GError**, gpointer) {
    return std::fwrite(bytes, 1, size, stdout) == size;
}

}  // namespace

// Nothing is freed, since the process ends.
int main(int count, char** arguments) {
    if (count != 4) return 2;
    prctl(PR_SET_DUMPABLE, 0);  // GLib aborts when it gets no more memory, which is worth no report
    Sides sides{std::atoi(arguments[2]), std::atoi(arguments[3])};
    GError* error = nullptr;
    auto* loader = gdk_pixbuf_loader_new_with_type(arguments[1], &error);
    if (!loader) return fail(error);
    constexpr char const* fonts[] = {"/usr", "/etc/fonts",
                                     "/var/cache/fontconfig"};  // for the letters in an SVG
    if (!uses_glycin() && !tolmo::confine(fonts)) return 3;
    g_signal_connect(loader, "size-prepared", G_CALLBACK(fit), &sides);
    std::array<unsigned char, 1 << 16> part;
    while (auto const size = std::fread(part.data(), 1, part.size(), stdin))
        if (!gdk_pixbuf_loader_write(loader, part.data(), size, &error)) return fail(error);
    if (!gdk_pixbuf_loader_close(loader, &error)) return fail(error);
    auto* picture = gdk_pixbuf_loader_get_pixbuf(loader);
    if (!picture || !gdk_pixbuf_save_to_callback(picture, write, nullptr, "png", &error, nullptr))
        return fail(error);
    return std::fflush(stdout) == 0 ? 0 : 1;
}
