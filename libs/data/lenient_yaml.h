// Reads records from documents that people edit: a value that can't be read costs no more than itself.
//
//     std::vector<LostValue> lost;
//     auto settings = TRY(read_yaml_leniently<Settings>(text, lost));
//     for (auto const& [where, problem] : lost) …      // "items[2].updated", "invalid type: … at line 9 column 12"
#pragma once

#include "data/record.h"

namespace tolmo {

struct LostValue {
    std::string where;  // empty if it has no name
    std::string problem;
};

// Beyond a hundred, a single "…" stands for all others: a small text can have very many, below long names.
void add_lost_value(std::vector<LostValue>& lost, std::string_view where, std::string_view problem);
// "items[2]" and "updated" give "items[2].updated", with "…" in the middle of a long one.
std::string place_below(std::string_view where, std::string_view key);

namespace shapes {
// `scratch` and `target` are new records.
Result<void> read_yaml_leniently(std::string_view text, RecordShape const& shape, void* scratch, void* target,
                                 std::vector<LostValue>& lost);
}  // namespace shapes

// A wrong value is left out and added to `lost`. A nested record that lacks a required field is lost as a whole.
// Fails if the text is no mapping.
template <Record T>
Result<T> read_yaml_leniently(std::string_view text, std::vector<LostValue>& lost) {
    if (auto whole = read_yaml<T>(text)) return whole;
    T record{}, scratch{};
    auto const& shape = shape_of<T>().template as<RecordShape>();
    TRY(shapes::read_yaml_leniently(text, shape, &scratch, &record, lost));
    return record;
}

// Blanks out the smallest entries of a text that aren't valid YAML: "name: a: b" costs the name. Lines keep their
// numbers. An entry in block style ends where the next line begins that is indented no deeper; of a collection in
// flow style, `{…}` or `[…]`, all is lost.
std::string without_broken_blocks(std::string_view text, std::vector<LostValue>& lost);

}  // namespace tolmo
