#include "brask-tolmo-runtime-bundle/bundle.h"

#include <algorithm>

#include <unistd.h>

#include "base/files.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-runtime-bundle/dashboard.h"
#include "brask-tolmo-runtime-bundle/providers.h"
#include "data/content.h"
#include "data/record.h"
#include "data/yaml.h"

namespace tolmo {

namespace fs = std::filesystem;

namespace {

using Kind = RuntimeBundleError::Kind;

// The service refuses a configuration that names any other.
bool is_readable_file(fs::path const& path) {
    std::error_code unknown;
    return fs::is_regular_file(path, unknown) && access(path.c_str(), R_OK) == 0;
}

// Gathers the files of one configuration.
class Collector {
public:
    explicit Collector(fs::path root) : root_(std::move(root)) {}

    // These two give the destination of the provider's file, or nothing when its path stays as it is.
    Result<std::optional<std::string>> add_remote_provider(std::string_view section, Value const& key,
                                                           Mapping const& provider) {
        auto* path = text_of(provider, "path");
        if (!path) return std::nullopt;
        auto* url = text_of(provider, "url");
        if (!url) {
            log_warn(LogCategory::Config, "remote provider {} declares no url; leaving its path to the core",
                     debug_text(key));
            return std::nullopt;
        }
        auto destination = TRY(runtime_destination(*path));
        if (claimed_.insert(destination).second) {
            auto* name = key.untagged().text();
            remote_providers.push_back(
                {name ? name->str() : "", url->str(), std::string(section), destination});
        }
        return destination;
    }

    Result<std::optional<std::string>> add_local_provider(Value const& key, Mapping const& provider) {
        auto* path = text_of(provider, "path");
        if (!path) return std::nullopt;
        auto destination = add_file(*path);
        if (!destination)
            log_warn(LogCategory::Config,
                     "local provider {} is unavailable at {:?}; leaving its path to the core",
                     debug_text(key), path->view());
        else if (auto const nodes = read_text(root_ / *destination);
                 nodes && (nodes->contains("certificate") || nodes->contains("private-key")))
            add_certificates(read_core_yaml(*nodes).value_or(Value()));
        return destination;
    }

    // The files that nodes and listeners name there, besides the keys of "ssh". Other nodes have the certificate's own text.
    void add_certificates(Value const& part) {
        for (auto const& item : list_in(part)) add_certificates(item);
        for (auto const& [key, value] : mapping_in(part))
            if (auto const* text = value.untagged().text(); !text)
                add_certificates(value);
            else if (key == Value("certificate") || key == Value("private-key"))
                (void)add_file(text->view());
    }

    void add_private_key(Mapping& proxy) {
        auto* type = text_of(proxy, "type");
        auto* key = text_of(proxy, "private-key");
        if (!type || *type != "ssh" || !key || key->empty()) return;
        if (key->view().find("PRIVATE KEY") != std::string_view::npos)
            return;  // the key itself, not its file
        auto file = resolve_local_provider(root_, *key);
        if (!file || !is_readable_file(*file)) {
            auto* name = text_of(proxy, "name");
            log_warn(
                LogCategory::Config,
                "ssh proxy {:?} private key is unavailable below the config root; leaving it to the core",
                name ? name->view() : "");
            return;
        }
        auto source = shown(*file);
        auto destination = hashed_destination("ssh-private-key", source, claimed_);
        assets.push_back({source, destination});
        proxy.set("private-key", destination);
    }

    Result<> add_geodata() {
        for (auto name : runtime_geodata_files)
            if (is_readable_file(root_ / name) && claimed_.emplace(name).second)
                assets.push_back({shown(TRY(resolve_existing(root_ / name))), std::string(name)});
        return {};
    }

    void add_dashboard_mark(Mapping const& config) {
        auto const name = dashboard_mark_file(config);
        if (name && is_readable_file(root_ / *name) && claimed_.insert(*name).second)
            assets.push_back({shown(root_ / *name), *name});
    }

    std::vector<RuntimeAsset> assets;
    std::vector<RemoteRuntimeProvider> remote_providers;

private:
    // A link in the core's folder may lead out of it. It keeps its name then, as the core finds it without the service.
    std::optional<std::string> add_file(std::string_view path) {
        auto const file = canonical_path(root_ / path);
        if (!file || !is_readable_file(*file)) return std::nullopt;
        auto destination = destination_below(root_, *file);
        if (!destination) destination = destination_below(root_, (root_ / path).lexically_normal());
        if (!destination) return std::nullopt;
        if (claimed_.insert(*destination).second) assets.push_back({shown(*file), *destination});
        return *destination;
    }

    fs::path const root_;
    ClaimedDestinations claimed_;
};

// Visits all that the core downloads first: a local provider may read it, and then there is nothing to copy.
Result<> add_providers(Collector& collector, Mapping& config) {
    for (bool const remote : {true, false})
        for (auto section : provider_sections) {
            auto* value = config.edit(section);
            auto* providers = value ? value->edit_untagged().mapping() : nullptr;
            if (!providers) continue;
            for (auto [key, provider_value] : providers->edit()) {
                auto* provider = provider_value.edit_untagged().mapping();
                if (!provider || is_remote(*provider) != remote) continue;
                auto const destination = TRY(remote ? collector.add_remote_provider(section, key, *provider)
                                                    : collector.add_local_provider(key, *provider));
                if (destination) provider->set("path", *destination);
            }
        }
    return {};
}

void add_private_keys(Collector& collector, Value* proxies) {
    auto* list = proxies ? proxies->edit_untagged().list() : nullptr;
    if (!list) return;
    auto is_ssh = [](Value const& proxy) { return proxy.untagged()["type"].untagged() == Value("ssh"); };
    if (std::ranges::none_of(*list, is_ssh)) return;  // edit() would copy the shared list
    for (auto& proxy : list->edit())
        if (is_ssh(proxy)) collector.add_private_key(*proxy.edit_untagged().mapping());
}

}  // namespace

Result<ServiceRuntimeBundle> build_service_runtime_bundle(Mapping config, fs::path const& config_root) {
    Collector collector(TRY(resolve_existing(config_root)));
    TRY(add_providers(collector, config));
    for (auto [key, value] : config.edit()) {
        auto* name = key.untagged().text();
        if (name && *name == "proxies") add_private_keys(collector, &value);
        auto* providers = name && *name == "proxy-providers" ? value.edit_untagged().mapping() : nullptr;
        if (!providers) continue;
        for (auto [provider_key, provider] : providers->edit())
            if (auto* inside = provider.edit_untagged().mapping())
                add_private_keys(collector, inside->edit("payload"));
    }
    collector.add_certificates(config);
    TRY(collector.add_geodata());
    collector.add_dashboard_mark(config);
    return ServiceRuntimeBundle{std::move(collector.assets), std::move(collector.remote_providers),
                                std::move(config)};
}

Result<ServiceRuntimeBundle> load_service_runtime_bundle(fs::path const& file, fs::path const& config_root) {
    auto text = read_text(file);
    if (!text) return bundle_failure(Kind::ReadRuntimeConfig, shown(file), text.failure());
    auto config = read_core_yaml(*text);
    if (!config) return bundle_failure(Kind::ParseRuntimeConfig, shown(file), config.failure());
    if (!config->mapping())
        return bundle_failure(Kind::ParseRuntimeConfig, shown(file), fail("it holds no mapping"));
    return build_service_runtime_bundle(std::move(*config->mapping()), config_root);
}

Result<std::vector<RemoteRuntimeProvider>> collect_remote_providers(Mapping const& config,
                                                                    fs::path const& config_root) {
    Collector collector(TRY(resolve_existing(config_root)));
    for (auto section : provider_sections)
        if (auto* providers = config[section].untagged().mapping())
            for (auto const& [key, value] : *providers)
                if (auto* provider = value.untagged().mapping(); provider && is_remote(*provider))
                    TRY(collector.add_remote_provider(section, key, *provider));
    return std::move(collector.remote_providers);
}

}  // namespace tolmo
