#include "brask-tolmo-profile-script/config_pieces.h"

#include "base/json.h"

namespace tolmo {

std::vector<std::string> to_pieces(Mapping const& config) {
    std::vector<std::string> pieces;
    for (auto const& [key, value] : config) {
        auto* list = value.list();
        if (!list || list->size() <= engine::most_items_in_piece) {
            pieces.push_back(write_json(Mapping{{key, value}}));
            continue;
        }
        for (std::size_t from = 0; from < list->size(); from += engine::most_items_in_piece) {
            auto* first = list->begin() + from;
            auto* last = std::min(first + engine::most_items_in_piece, list->end());
            pieces.push_back(write_json(Mapping{{key, List(std::vector<Value>(first, last))}}));
        }
    }
    if (pieces.empty()) pieces.push_back("{}");  // none would mean that there is no configuration
    return pieces;
}

Result<Mapping> join_pieces(engine::Texts const& pieces) {
    Mapping joined;
    for (auto text : pieces) {
        auto piece = TRY(read_json(text));
        if (!piece.mapping()) return fail("the configuration must be an object");
        for (auto const& [key, value] : *piece.mapping()) {
            auto& place = joined.edit_or_add(key);
            auto* begun = place.list();
            auto* more = value.list();
            if (begun && more)
                begun->edit().insert(begun->edit().end(), more->begin(), more->end());
            else
                place = value;
        }
    }
    return joined;
}

}  // namespace tolmo
