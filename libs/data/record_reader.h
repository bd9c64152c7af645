// Fills a record, or anything else with a Shape, from the events of a parser.
//
// Every function takes one event and returns false at the first failure, which `problem()` tells.
// A frame is kept for each list, mapping and record that is still open; what comes next goes into
// the slot that the innermost one names.
#pragma once

#include "data/shape.h"
#include "data/tree_builder.h"

namespace tolmo::shapes {

enum class Source { json, yaml, tree };

class RecordReader {
public:
    RecordReader(Shape const& shape, void* target, Source source)
        : source_(source), slot_{&shape, target, nullptr} {}

    // Null, a boolean or a number.
    bool plain(Value const& scalar) { return is_direct_ ? store_plain(slot_, scalar) : place_plain(scalar); }
    bool text(std::string_view text) {
        if (!is_direct_ || slot_.shape->kind != Shape::Kind::text) return place_text(text);
        *static_cast<Text*>(slot_.target) = texts_.make(text);
        return true;
    }
    // An unquoted YAML scalar: what it means depends on what is expected.
    bool unquoted(std::string_view text);

    bool begin_list();
    bool end_list();
    bool begin_mapping();
    bool key(std::string_view key);
    bool end_mapping();

    std::string const& problem() const { return problem_; }
    // Whether a key may come now that isn't a text.
    bool is_skipping() const { return skipping_ > 0; }

private:
    struct Slot {
        Shape const* shape;  // none: whatever comes is skipped
        void* target;
        FieldShape const* field;
    };
    struct Frame {
        enum class Kind : std::uint8_t {
            record,     // by key
            positions,  // a record given as a list
            list,
            map,
            word,  // a member of an enumeration given as {"member": null}
            tree,  // what becomes a Value, or is one until a choice is made
        };
        Kind kind;
        Slot slot;
        std::size_t last_field = RecordShape::no_field;
        std::uint64_t seen[RecordShape::most_fields / 64] = {};
        std::size_t items = 0;
    };

    bool is_in_tree() const { return !frames_.empty() && frames_.back().kind == Frame::Kind::tree; }
    bool place_plain(Value const& scalar);
    bool place_text(std::string_view text);
    bool other_key(Frame& frame, std::string_view key);
    static bool holds_other_keys(Slot const& slot);
    bool take_slot(Slot& slot);
    bool take_position(Frame& frame);
    bool push(Frame::Kind kind, Slot const& slot);
    bool begin(bool is_mapping);
    bool check_required(Frame const& frame);
    bool check_length(Frame const& frame);

    bool store_plain(Slot const& slot, Value const& scalar);
    bool store_text(Slot const& slot, std::string_view text);
    bool store_word(Slot const& slot, std::string_view text);
    bool store_kept(Slot const& slot, std::string_view text);

    bool begin_tree();
    bool end_in_tree(bool is_mapping);
    bool store_tree(Slot const& slot, Value const& value);
    bool store_choice(Slot const& slot, List const& parts, bool by_key);

    std::string expected(Slot const& slot) const;
    bool wrong_type(std::string_view found, Slot const& slot);
    bool fail(std::string problem) { return problem_ = std::move(problem), false; }

    Source source_;
    Slot slot_;               // where the next value goes, unless that is a new item of a list
    bool is_direct_ = false;  // a field or a named value, which needs no more looking
    std::vector<Frame> frames_;
    std::size_t skipping_ = 0;  // lists and mappings open within a skipped value
    TextPool texts_;
    TreeBuilder tree_;
    Text other_key_;
    std::string_view choice_;  // when the record is one of its cases
    std::string problem_;
};

// Feeds a tree to a reader as events.
bool play(Value const& value, RecordReader& reader);

}  // namespace tolmo::shapes
