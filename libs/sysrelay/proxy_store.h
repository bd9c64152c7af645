// One place where a desktop keeps its proxy setting, as a table of keys. Internal to this library.
#pragma once

#include <map>

#include "platform/child.h"
#include "sysrelay/desktop_proxy.h"

namespace tolmo {

// Values are in the notation of the store's tool; equal values have equal texts.
struct ProxyKey {
    std::string name, value;
};
using StoredKeys = std::map<std::string, std::string>;

class ProxyStore {
public:
    virtual ~ProxyStore() = default;

    virtual std::string_view name() const = 0;
    // The keys that make up a setting, with the mode last.
    virtual std::vector<ProxyKey> keys_of(ProxySetting const& setting) const = 0;
    virtual std::string exceptions_key() const = 0;  // the hosts that clients reach without the proxy
    virtual DesktopProxy setting_of(StoredKeys keys) const = 0;

    // Returns at least the wanted keys, or nothing if this desktop has no such store.
    virtual Result<std::optional<StoredKeys>> read(std::vector<ProxyKey> const& wanted,
                                                   Wait const& wait) const = 0;
    virtual Result<> write(ProxyKey const& key, Wait const& wait) const = 0;
    // Writes without the session, whose end may have come first.
    virtual Result<> write_without_session(ProxyKey const& key, Wait const& wait) const {
        return write(key, wait);
    }
    // The files that hold it.
    virtual std::vector<std::filesystem::path> files(std::filesystem::path const& config_root) const = 0;
    // Tells running clients, if they don't notice by themselves.
    virtual void announce_change(Wait const&) const {}

protected:
    // Returns the tool's output, or nothing if it isn't installed. A failure holds its error output.
    static Result<std::optional<std::string>> run_tool(std::filesystem::path const& tool,
                                                       std::vector<std::string> arguments, Wait const& wait);
};

ProxyStore const& gsettings_store();
ProxyStore const& kde_store();

}  // namespace tolmo
