/*
 * Assembles the product's settings from the constants of the build. of_this_build() copies the
 * publisher's values into strings of their own, and product_settings() adds the plugins' settings.
 * The update addresses and the key among them come from the publisher that was passed in, so a
 * caller with another publisher gets a matching updater.
 */
#include "context/product.h"

#include "build_settings.h"
#include "utils/deep_link.h"

namespace tolmo {

namespace {

// The manifest itself, then a copy for users who reach the host only through a mirror. Its own
// links lead through a mirror too.
List update_endpoints(PublisherSettings const& publisher) {
    // The slash after the host is added here, so a host that ended in one would give a double
    // slash.
    auto file = [&](std::string_view name) {
        return fmt::format("{}/brask-tolmo-nox/brask-tolmo-nox/releases/download/updater/{}",
                           publisher.release_host, name);
    };
    List endpoints = List::of(file("update.json"));
    // A mirror goes before the whole address, host included, as in
    // "mirror/host/.../update-proxy.json".
    for (auto const& mirror : publisher.release_mirrors)
        endpoints.append(fmt::format("{}/{}", mirror, file("update-proxy.json")));
    return endpoints;
}

}  // namespace

PublisherSettings PublisherSettings::of_this_build() {
    using std::string;
    namespace build = build_settings;
    return {.release_host = string(build::release_host),
            .release_mirrors = {string(build::release_mirrors[0]), string(build::release_mirrors[1])},
            .update_key = string(build::update_key),
            .core_releases = string(build::core_releases),
            .core_asset = string(build::core_asset),
            .netflix_token = string(build::netflix_token),
            .disney_token = string(build::disney_token),
            .muse_ai_origin = string(build::muse_ai_origin)};
}

ProductSettings product_settings(PublisherSettings publisher) {
    ProductSettings settings;
    // Copied, not moved: the endpoints and the key are still read from publisher below.
    settings.publisher = publisher;
    settings.version = build_settings::version;
    settings.authors = build_settings::authors;
    settings.identifier = build_settings::identifier;
    List schemes;
    for (auto scheme : deep_link_schemes) schemes.append(scheme);
    settings.plugins = {
        {"deep-link", Mapping{{"desktop", Mapping{{"schemes", schemes}}}}},
        {"updater", Mapping{{"endpoints", update_endpoints(publisher)},
                            {"pubkey", publisher.update_key},
                            {"windows", Mapping{{"installMode", "passive"}}}}},
    };
    return settings;
}

}  // namespace tolmo
