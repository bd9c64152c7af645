#include "context/product.h"

#include "build_settings.h"

namespace tolmo {

namespace {

// The manifest itself, then a copy for those who reach the host only through a mirror. Its own
// links lead through a mirror too.
List update_endpoints() {
    auto file = [](std::string_view name) {
        return fmt::format("{}/brask-tolmo-nox/brask-tolmo-nox/releases/download/updater/{}",
                           build_settings::release_host, name);
    };
    List endpoints = List::of(file("update.json"));
    for (auto mirror : build_settings::release_mirrors)
        endpoints.append(fmt::format("{}/{}", mirror, file("update-proxy.json")));
    return endpoints;
}

}  // namespace

ProductSettings product_settings() {
    ProductSettings settings;
    settings.version = build_settings::version;
    settings.authors = build_settings::authors;
    settings.identifier = build_settings::identifier;
    settings.plugins = {
        {"deep-link", Mapping{{"desktop", Mapping{{"schemes", List::of("brask", "brask-tolmo")}}}}},
        {"updater", Mapping{{"endpoints", update_endpoints()},
                            {"pubkey", build_settings::update_key},
                            {"windows", Mapping{{"installMode", "passive"}}}}},
    };
    return settings;
}

}  // namespace tolmo
