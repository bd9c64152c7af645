// The configuration that the core runs with, from the store to the core's file: built into the store's
// runtime layer, written as text, and saved where the core reads it. RuntimeUpdater has it checked in between, and is
// the only one that gives the core another configuration.
//
//     TRY(generator.generate_runtime_config(wait));        // into the layer's draft
//     auto const yaml = TRY(generator.render_runtime_yaml());
//     …check it…
//     auto const file = TRY(generator.write_runtime_file(*yaml));
//
// It takes no lock: what must stay apart runs within a Change.
#pragma once

#include "config/config.h"
#include "enhance/enhance.h"

namespace tolmo {

struct RuntimeText {
    Mapping config;
    std::string yaml;
};

class RuntimeGenerator {
public:
    RuntimeGenerator(Config& config, EnhanceChain& chain) : config_(config), chain_(chain) {}

    // A failure leaves the layer as it was. The first one is for a list that isn't stored yet.
    Result<> build_runtime_config(IProfiles const& profiles, Wait const& wait);
    Result<> generate_runtime_config(Wait const& wait);

    // Of the draft if there is one. The text is cached: the same configuration, with its keys in the same
    // order, is serialised only once.
    Result<std::shared_ptr<RuntimeText const>> render_runtime();
    Result<std::shared_ptr<std::string const>> render_runtime_yaml();
    Result<std::filesystem::path> write_runtime_file(std::string_view yaml);
    // For a core that is about to start, perhaps long after the check: whatever has become of the file, it holds the
    // latest configuration again. A core without the right to TUN gets it with TUN off; the store keeps what the user
    // wants.
    Result<std::filesystem::path> restore_runtime_file(bool may_have_tun = true);

private:
    Config& config_;
    EnhanceChain& chain_;

    std::mutex mutex_;
    std::shared_ptr<RuntimeText const> rendered_;
};

}  // namespace tolmo
