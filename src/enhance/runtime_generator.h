// The configuration that the core runs with, from the store to the core's file: built into the store's
// runtime layer, written as text, and saved where the core reads it. RuntimeUpdater has it checked in between, and is
// the only one that gives the core another configuration.
//
//     TRY(generator.generate_runtime_config(wait));        // into the layer's draft
//     auto const yaml = TRY(generator.render_runtime_yaml());
//     …check it…
//     auto const file = TRY(generator.write_runtime_file());
//
// It takes no lock: what must stay apart runs within a Change.
#pragma once

#include "base/files.h"
#include "config/config.h"
#include "enhance/enhance.h"

namespace tolmo {

class RuntimeGenerator {
public:
    // Takes out what needs one of these files or geo data that aren't there, and returns which.
    using LeaveOutGeoData = std::set<std::string>(Mapping& config, std::set<std::string_view> files);
    // Takes out the nodes of a subscription that the core refuses, and returns their names.
    using LeaveOutNodes = std::vector<std::string>(Mapping& config, IProfiles const& profiles);

    RuntimeGenerator(
        Config& config, EnhanceChain& chain,
        std::function<LeaveOutGeoData> leave_out_geo_data =
            [](auto&, auto const&) { return std::set<std::string>(); },
        std::function<LeaveOutNodes> leave_out_nodes = [](auto&,
                                                          auto&) { return std::vector<std::string>(); })
        : config_(config),
          chain_(chain),
          leave_out_geo_data_(std::move(leave_out_geo_data)),
          leave_out_nodes_(std::move(leave_out_nodes)) {}

    // Of processor time. A text can be made so that a build takes for ever; it counts as refused, like one that the core
    // checks for too long.
    Duration longest_build = std::chrono::seconds(10);

    // A failure leaves the layer as it was. The first one is for a list that isn't stored yet, or for other values than
    // the base configuration has.
    Result<> build_runtime_config(IProfiles const& profiles, Mapping const& base, Wait const& wait);
    Result<> generate_runtime_config(Wait const& wait);
    // Leaves out of the latest configuration what the core refuses by now, and what needs these files of geo data. To build it
    // again, the user's scripts would run again, and can give each node other values each time.
    Result<> leave_out_anew(std::set<std::string_view> const& files, Wait const& wait);

    // What the core would run with if this list's current profile were in use. Its scripts' failures aren't reported.
    Result<std::string> preview(IProfiles const& profiles, Wait const& wait) const;

    // What would become of the nodes of this list's current profile.
    Result<NodeUse> node_use(IProfiles const& profiles, Wait const& wait) const;

    // The nodes in the current profile's own text; none if that isn't a subscription.
    List nodes_of_subscription(IProfiles const& profiles) const;

    // The draft if there is one.
    Result<Mapping> latest_config() const;
    // The latest configuration as text. While a caller holds it, the same configuration, with its keys in the same order,
    // is not serialised again. It isn't kept for longer, since it can take megabytes.
    Result<std::shared_ptr<std::string const>> render_runtime_yaml();
    // Whatever has become of the file, it holds the latest configuration again, with the nodes that the user has chosen.
    // A core without the right to TUN gets it with TUN off; the store keeps what the user wants.
    Result<std::filesystem::path> write_runtime_file(bool may_have_tun = true);

private:
    Config& config_;
    EnhanceChain& chain_;
    std::function<LeaveOutGeoData> const leave_out_geo_data_;
    std::function<LeaveOutNodes> const leave_out_nodes_;

    void leave_out(IRuntime& runtime, IProfiles const& profiles,
                   std::set<std::string_view> const& files) const;
    Result<IRuntime> build(EnhanceChain& chain, IProfiles const& profiles, Mapping const& base,
                           Wait const& wait) const;

    struct Rendered {
        Mapping config;
        std::string yaml;
    };
    struct Written {
        Mapping config;
        FileStamp stamp;
    };
    std::mutex mutex_;
    std::weak_ptr<Rendered const> rendered_;
    std::optional<Written> written_;
};

}  // namespace tolmo
