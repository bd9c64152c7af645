// The configuration that the core runs with, from the store to the core's file: built into the store's
// runtime layer, written as text, and saved where the core reads it.
//
//     TRY(generator.generate_runtime_config(wait));        // into the layer's draft
//     auto file = TRY(generator.generate_runtime_file());
//     …tell the core, then apply or discard the draft…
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
    Result<std::filesystem::path> generate_runtime_file();

private:
    Config& config_;
    EnhanceChain& chain_;

    std::mutex mutex_;
    std::shared_ptr<RuntimeText const> rendered_;
};

}  // namespace tolmo
