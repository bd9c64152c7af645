// What the program is called and where it belongs.
#pragma once

#include <string_view>

#include "data/value.h"

namespace tolmo {

// What a publisher sets for the build (cmake/build_settings.cmake). Only the driver changes any of it.
// Addresses have no final "/".
struct PublisherSettings {
    std::string release_host;
    std::array<std::string, 2> release_mirrors;
    std::string update_key;
    std::string core_releases, core_asset;
    std::string netflix_token, disney_token;
    std::string muse_ai_origin{};
    std::string media_origin{};  // if set, the scheme and host of every media endpoint

    static PublisherSettings of_this_build();
};

// What a package is made with. Only Linux has a packaging step so far: cmake/package.cmake.
struct PackagingSettings {
    bool active = true;
    std::string_view targets = "all";
    bool updater_artifacts = false;
    bool use_local_tools_folder = false;
    std::array<std::string_view, 6> icons{"icons/32x32.png", "icons/128x128.png", "icons/128x128@2x.png",
                                          "icons/icon.icns", "icons/icon.ico",    "icons/Assets.car"};
    struct Windows {
        bool embed_webview_bootstrapper = true;
        bool silent_webview_install = true;
        bool allow_downgrades = true;
        bool tsp_time_stamping = false;
        bool bundle_c_runtime = false;
    } windows;
    std::string_view ios_minimum_version = "15.0";
};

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

    PackagingSettings packaging;
    PublisherSettings publisher;

    // By the name of what reads them:
    //   "deep-link"  the schemes whose links open the program
    //   "updater"    where release manifests are, the key that releases are signed with, and how the
    //                installer runs
    Mapping plugins;
};

ProductSettings product_settings(PublisherSettings publisher = PublisherSettings::of_this_build());

}  // namespace tolmo
