/*
 * Gives each Tailscale node, under "proxies" or in a provider's "payload", a "state-dir" below its
 * profile's download folder. The name is a digest of the "state-dir" that was written, so nodes of
 * a profile share a folder if they wrote the same. Call it once per configuration: a second call
 * would hash the first one's result.
 */
#include "brask-tolmo-runtime-bundle/tailscale_logins.h"

#include <algorithm>

#include "brask-tolmo-runtime-bundle/normalize.h"
#include "brask-tolmo-runtime-bundle/providers.h"
#include "platform/digest.h"

namespace tolmo {

namespace {

void set_login_folders(Mapping& parent, std::string_view list, std::string_view profile) {
    auto const is_tailscale = [](Value const& node) {
        return node.untagged()["type"].untagged() == Value("tailscale");
    };
    auto* value = parent.edit(list);
    auto* nodes = value ? value->edit_untagged().list() : nullptr;
    if (!nodes || std::ranges::none_of(*nodes, is_tailscale)) return;  // edit() would copy the shared list
    for (auto& node : nodes->edit())
        if (is_tailscale(node)) {
            // Needs no check for null: a node with a "type" is a mapping.
            auto& fields = *node.edit_untagged().mapping();
            auto const written = text_or_empty(fields, "state-dir");
            fields.set("state-dir",
                       fmt::format("{}/login-{}", download_folder(profile), sha256_hex(written)));
        }
}

}  // namespace

void set_tailscale_login_folders(Mapping& config, std::string_view profile) {
    set_login_folders(config, "proxies", profile);
    for_each_provider(config, [&](Mapping& provider) { set_login_folders(provider, "payload", profile); });
}

}  // namespace tolmo
