// What the program is called and where it belongs.
#pragma once

#include <string_view>

#include "data/value.h"

namespace tolmo {

struct ProductSettings {
    std::string_view name = "Nimbro";
    std::string_view package = "brask-tolmo";
    std::string_view description = "brask tolmo";
    std::string_view version;
    std::string_view authors;     // handles, separated by colons
    std::string_view identifier;  // names the user's data folder

    // Where the page comes from while it is being written.
    std::string_view development_url = "http://localhost:3000/";

    // The builds of the core that lie beside the program.
    std::array<std::string_view, 2> cores{"sidecar/tolmo-mihomo", "sidecar/tolmo-mihomo-alpha"};

    // By the name of what reads them:
    //   "deep-link"  the schemes whose links open the program
    //   "updater"    where release manifests are, the key that releases are signed with, and how the
    //                installer runs
    Mapping plugins;
};

ProductSettings product_settings();

}  // namespace tolmo
