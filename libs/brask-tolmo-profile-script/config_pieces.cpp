/*
 * Cuts a configuration into mappings of one key each and joins such pieces again. A long list is
 * spread over several pieces that repeat its key, and joining appends lists under the same key, so
 * the order of the pieces has to be kept. A piece may also come back as "#" and its place among
 * those sent, which spares its text.
 */
#include "brask-tolmo-profile-script/config_pieces.h"

#include <charconv>

#include "data/json.h"

namespace tolmo {

namespace {

Result<Mapping> read_piece(std::string_view text, std::vector<Mapping> const& sent) {
    if (text.starts_with('#')) {
        // The place starts out of range, and from_chars() leaves it so when there is no number or
        // one too large for the type. Thus "#" and "#x" fail, while "#2" gives the third piece.
        std::size_t place = sent.size();
        std::from_chars(text.data() + 1, text.data() + text.size(), place);
        if (place >= sent.size()) return fail("there is no piece {}", text);
        return sent[place];
    }
    auto piece = TRY(read_json(text));
    if (!piece.mapping()) return fail("the configuration must be an object");
    return std::move(*piece.mapping());
}

// Two lists are joined; in any other case the later value replaces the earlier.
void append(Value& into, Value const& value) {
    auto* begun = into.list();
    auto* more = value.list();
    if (begun && more)
        begun->edit().insert(begun->edit().end(), more->begin(), more->end());
    else
        into = value;
}

}  // namespace

std::vector<Mapping> cut_into_pieces(Mapping const& config) {
    std::vector<Mapping> pieces;
    for (auto const& [key, value] : config) {
        auto* list = value.list();
        // An empty list goes this way too and so keeps its key; the loop below would give no piece
        // for it.
        if (!list || list->size() <= engine::most_items_in_piece) {
            pieces.push_back({{key, value}});
            continue;
        }
        // With a limit of 2, {"k":[1,2,3]} becomes {"k":[1,2]} and {"k":[3]}.
        for (std::size_t from = 0; from < list->size(); from += engine::most_items_in_piece) {
            auto* first = list->begin() + from;
            auto* last = std::min(first + engine::most_items_in_piece, list->end());
            pieces.push_back({{key, List(std::vector<Value>(first, last))}});
        }
    }
    if (pieces.empty()) pieces.emplace_back();
    return pieces;
}

Result<Mapping> join_pieces(engine::Texts const& received, std::vector<Mapping> const& sent) {
    Mapping joined;
    for (auto text : received)
        for (auto const& [key, value] : TRY(read_piece(text, sent))) append(joined.edit_or_add(key), value);
    return joined;
}

}  // namespace tolmo
