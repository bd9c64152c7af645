/*
 * Claims a list of layers, then either applies them all or discards them all. A LayerTransaction
 * owns the claims: commit takes the list out of it, and otherwise its destructor rolls back.
 */
#include "brask-tolmo-draft/transaction.h"

namespace tolmo {

Result<LayerTransaction> begin_layer_transaction(std::vector<ConfigLayer*> layers) {
    for (auto layer = layers.begin(); layer != layers.end(); ++layer) {
        if ((*layer)->try_begin()) continue;
        // Releases just the layers before the refused one; that one belongs to another
        // transaction. With {first, second} and second busy, only first is released.
        std::for_each(layers.begin(), layer, [](ConfigLayer* claimed) { claimed->release(); });
        return DraftBusy{std::string((*layer)->type_name())};
    }
    return LayerTransaction(std::move(layers));
}

void commit_layer_transaction(LayerTransaction transaction) {
    // Emptied first, so that the destructor of the parameter finds no layers and doesn't discard
    // or release them again.
    auto layers = std::exchange(transaction.layers_, {});
    // Every layer is applied before one is released, so no other transaction can claim a layer
    // halfway through the commit.
    for (auto* layer : layers) layer->apply();
    for (auto* layer : layers) layer->release();
}

LayerTransaction::~LayerTransaction() {
    for (auto* layer : layers_) {
        layer->discard();
        layer->release();
    }
}

}  // namespace tolmo
