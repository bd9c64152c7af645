// The files of the web interface, which the program carries compressed inside itself.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "shell/page.h"

namespace tolmo {

// The file at a path like "/page.js". A path that doesn't look like a file's, such as "/profiles",
// is one of the page's own views and gives "/index.html".
std::optional<PageFile> page_file(std::string_view path);

struct CarriedFile {
    std::string_view path, type;
    std::size_t size;  // when unpacked
    std::string_view packed;
};
// Written by carry.mjs.
std::span<CarriedFile const> carried_files();

}  // namespace tolmo
