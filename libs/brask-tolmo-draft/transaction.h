// One change over several layers: all of their drafts are applied, or all are thrown away.
//
//     auto change = TRY(begin_layer_transaction({&settings, &runtime}));
//     …edit the drafts, return early on any failure…
//     commit_layer_transaction(std::move(change));
#pragma once

#include "brask-tolmo-draft/draft.h"
#include "data/record.h"

namespace tolmo {

// Another transaction holds a layer that this one wants.
struct DraftBusy {
    std::string layer;
    static constexpr auto fields = std::array{field<&DraftBusy::layer>()};

    std::string message() const {
        return fmt::format("configuration layer {} is being changed elsewhere", layer);
    }
};

// Holds its layers until it is committed; destroyed before that, it discards their drafts.
class LayerTransaction {
public:
    LayerTransaction(LayerTransaction&& other) noexcept : layers_(std::exchange(other.layers_, {})) {}
    LayerTransaction& operator=(LayerTransaction&& other) noexcept {
        layers_.swap(other.layers_);
        return *this;
    }
    ~LayerTransaction();

private:
    friend Result<LayerTransaction> begin_layer_transaction(std::vector<ConfigLayer*> layers);
    friend void commit_layer_transaction(LayerTransaction transaction);
    explicit LayerTransaction(std::vector<ConfigLayer*> layers) : layers_(std::move(layers)) {}

    std::vector<ConfigLayer*> layers_;
};

// Claims all layers or none; never waits. The layers outlive the transaction.
Result<LayerTransaction> begin_layer_transaction(std::vector<ConfigLayer*> layers);
void commit_layer_transaction(LayerTransaction transaction);

}  // namespace tolmo
