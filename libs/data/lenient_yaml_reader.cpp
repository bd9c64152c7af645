/*
 * Reads a record from YAML and leaves out the values that don't fit its shape. `parse` lays the
 * document out as one flat row of nodes, the check methods walk it along the shape and try its
 * pieces on `scratch`, and `play` then hands what wasn't lost to a RecordReader on the real
 * target. The steps have to run in this order, as the last one relies on the `is_lost` marks that
 * the checks set. Lost values go to the caller's list with their name and place.
 */
#include <map>

#include "base/white_space.h"
#include "data/lenient_yaml.h"
#include "data/record_reader.h"
#include "data/yaml_parser.h"

namespace tolmo::shapes {

namespace {

// A node of the document: a scalar, or a list or mapping with all that follows until its end.
struct Node {
    YamlEvent::Kind kind;
    bool is_plain;
    std::string text;
    std::string place;
    // For `[a, b]` it is 4. Added to the index of a node, it leads to what follows that node.
    std::size_t size = 1;  // in nodes, this one and its end included
    bool is_lost = false;

    bool is_list() const { return kind == YamlEvent::Kind::begin_list; }
    bool is_mapping() const { return kind == YamlEvent::Kind::begin_mapping; }
    bool is_end() const { return kind >= YamlEvent::Kind::end_list; }
};

class LenientReader {
public:
    explicit LenientReader(std::vector<LostValue>& lost) : lost_(lost) {}

    Result<void> read(std::string_view text, RecordShape const& shape, void* scratch, void* target) {
        // The repair before this may have blanked out the whole text; its first finding then
        // serves as the failure.
        if (!lost_.empty() && is_blank(text)) return fail("{}", lost_.front().problem);
        TRY(parse(text));
        if (!nodes_[0].is_mapping()) return read_whole(shape, target);
        if (auto problem = check_record(0, shape, scratch, "")) return fail("{}", *problem);
        return read_whole(shape, target);
    }

private:
    using Problem = std::optional<std::string>;  // none: at least a part can be read

    // What an alias stands for is copied to its place.
    Result<void> parse(std::string_view text) {
        YamlParser parser(text);
        YamlEvent event;
        std::vector<std::pair<std::size_t, std::string>> open;  // with their anchors
        std::map<std::string, std::size_t, std::less<>> anchors;
        std::size_t behind_aliases = 0;
        while (parser.next(event)) {
            // An alias without a known anchor, such as one inside the very list it names, stays a
            // node of its own, which `play_alone` refuses.
            auto const anchor =
                event.kind == YamlEvent::Kind::alias ? anchors.find(event.text) : anchors.end();
            if (anchor != anchors.end()) {
                // Sizes are relative, so a copied list or mapping holds together at its new index.
                // `nodes_` grows here, hence indices instead of references.
                for (std::size_t i = 0, size = nodes_[anchor->second].size; i < size; ++i) {
                    // Adds up over the whole document, so aliases to lists that are full of
                    // aliases can't multiply without bound.
                    behind_aliases += weight(nodes_[anchor->second + i].text);
                    if (behind_aliases > most_behind_aliases / 10)
                        return parser.failure_here("too many aliases");
                    nodes_.push_back(Node(nodes_[anchor->second + i]));
                }
                continue;
            }
            nodes_.push_back({event.kind, event.is_plain, std::string(event.text), parser.place()});
            if (nodes_.back().is_end()) {
                // The size is known only now, so the anchor of a list or mapping is entered at its
                // end. A later anchor of the same name replaces the earlier one.
                auto const& [begin, name] = open.back();
                nodes_[begin].size = nodes_.size() - begin;
                if (!name.empty()) anchors.insert_or_assign(name, begin);
                open.pop_back();
            } else if (nodes_.back().is_list() || nodes_.back().is_mapping()) {
                open.emplace_back(nodes_.size() - 1, event.anchor);
            } else if (!event.anchor.empty()) {
                anchors.insert_or_assign(std::string(event.anchor), nodes_.size() - 1);
            }
        }
        if (parser.failure()) return *parser.failure();
        return {};
    }

    Result<void> read_whole(RecordShape const& shape, void* target) {
        RecordReader reader(shape, target, Source::yaml);
        if (!play(0, reader)) return fail("{} at {}", reader.problem(), nodes_[0].place);
        return {};
    }

    // All of the node that isn't lost.
    bool play(std::size_t at, RecordReader& reader) {
        // Stops at the first thing the reader refuses, and `reader.problem()` then tells why. A
        // lost key takes its value with it. Plain and quoted scalars go different ways, as `1` may
        // be a number and `"1"` is text.
        auto const& node = nodes_[at];
        auto const end = at + node.size - 1;
        if (node.is_list()) {
            if (!reader.begin_list()) return false;
            for (auto item = at + 1; item < end; item += nodes_[item].size)
                if (!nodes_[item].is_lost && !play(item, reader)) return false;
            return reader.end_list();
        }
        if (node.is_mapping()) {
            if (!reader.begin_mapping()) return false;
            for (auto key = at + 1; key < end; key = after_value(key))
                if (!nodes_[key].is_lost && !(reader.key(nodes_[key].text) && play(value_of(key), reader)))
                    return false;
            return reader.end_mapping();
        }
        return node.is_plain ? reader.unquoted(node.text) : reader.text(node.text);
    }
    // With a key of size 1 at index 1 and its value of size 4 at 2, the next key or the mapping's
    // end is at 6.
    std::size_t value_of(std::size_t key) const { return key + nodes_[key].size; }
    std::size_t after_value(std::size_t key) const { return value_of(key) + nodes_[value_of(key)].size; }

    // An item of a list, or the key of an entry. `at` is the value at fault.
    void lose(Node& item_or_key, std::size_t at, std::string const& where, std::string const& problem) {
        item_or_key.is_lost = true;
        add_lost_value(lost_, where, fmt::format("{} at {}", problem, nodes_[at].place));
    }

    // `scratch` is a value of this shape; what is read into it is of no use.
    Problem check(std::size_t at, Shape const* shape, void* scratch, std::string const& where) {
        // Expects a node that `is_collection` accepts for this shape. Lists and maps return no
        // problem of their own, since they just lose items; a record can be refused as a whole.
        if (shape->kind == Shape::Kind::optional) {
            auto const& optional = shape->as<OptionalShape>();
            return check(at, optional.inner, optional.emplace(scratch), where);
        }
        if (shape->kind == Shape::Kind::record)
            return check_record(at, shape->as<RecordShape>(), scratch, where);
        if (shape->kind == Shape::Kind::list) {
            auto const& list = shape->as<ListShape>();
            // Counts lost items too, so `[2]` is the third item in the document.
            std::size_t number = 0;
            for (auto item = at + 1; item < at + nodes_[at].size - 1; item += nodes_[item].size) {
                auto const name = fmt::format("{}[{}]", where, number++);
                if (auto problem = check_value(item, list.item, list.append(scratch), name))
                    lose(nodes_[item], item, name, *problem);
            }
            return {};
        }
        auto const& map = shape->as<MapShape>();
        check_entries(at, where, [&](std::size_t key, std::string const& name) {
            return check_value(value_of(key), map.item, map.insert(scratch, nodes_[key].text), name);
        });
        return {};
    }

    Problem check_record(std::size_t at, RecordShape const& record, void* scratch, std::string const& where) {
        std::vector<bool> has(record.fields.size());
        check_entries(at, where, [&](std::size_t key, std::string const& name) -> Problem {
            auto const position = record.find(nodes_[key].text, RecordShape::no_field);
            if (position == RecordShape::no_field) return check_entry(key, record, scratch);
            auto const& field = record.fields[position];
            if (has[position]) return fmt::format("duplicate field `{}`", nodes_[key].text);
            has[position] = true;
            auto problem = is_collection(value_of(key), field.shape)
                               ? check(value_of(key), field.shape, member(scratch, field), name)
                               : check_entry(key, record, scratch);
            // A required field whose value is lost counts as missing, so the record fails after
            // the loop. An optional one stays marked, and a second entry for it is still a
            // duplicate.
            if (problem) has[position] = !field.is_required;
            return problem;
        });
        for (std::size_t i = 0; i < has.size(); ++i)
            if (record.fields[i].is_required && !has[i])
                return fmt::format("missing field `{}`", record.fields[i].key_read);
        return {};
    }

    template <class Check>
    void check_entries(std::size_t at, std::string const& where, Check const& check) {
        for (auto key = at + 1; key < at + nodes_[at].size - 1; key = after_value(key)) {
            auto const is_text = nodes_[key].kind == YamlEvent::Kind::scalar;
            auto const name = place_below(where, nodes_[key].text);
            // The mark goes on the key, but the place reported is that of the value, unless the
            // key itself is at fault.
            if (auto problem = is_text ? check(key, name) : Problem("key must be a string"))
                lose(nodes_[key], is_text ? value_of(key) : key, name, *problem);
        }
    }

    // A list or mapping that suits the shape is checked part by part; anything else is read in one
    // go and stands or falls as a whole.
    Problem check_value(std::size_t at, Shape const* shape, void* scratch, std::string const& where) {
        if (is_collection(at, shape)) return check(at, shape, scratch, where);
        RecordReader reader(*shape, scratch, Source::yaml);
        return play_alone(at, reader);
    }
    // Through its record, which knows how a field is kept in files.
    Problem check_entry(std::size_t key, RecordShape const& record, void* scratch) {
        RecordReader reader(record, scratch, Source::yaml);
        // The mapping is begun for this one entry and not ended; `check_record` looks for missing
        // fields itself.
        if (!reader.begin_mapping() || !reader.key(nodes_[key].text)) return reader.problem();
        return play_alone(value_of(key), reader);
    }
    Problem play_alone(std::size_t at, RecordReader& reader) {
        // `play` would take an alias for a scalar with the anchor's name as its text.
        for (auto i = at; i < at + nodes_[at].size; ++i)
            if (nodes_[i].kind == YamlEvent::Kind::alias) return "unknown anchor";
        return play(at, reader) ? Problem() : reader.problem();
    }

    // Whether the node is a list or mapping of which a part can be lost.
    bool is_collection(std::size_t at, Shape const* shape) const {
        // Without this an optional list would be read in one go, and one bad item would cost the
        // whole list.
        if (shape->kind == Shape::Kind::optional) shape = shape->as<OptionalShape>().inner;
        if (nodes_[at].is_list()) return shape->kind == Shape::Kind::list;
        return nodes_[at].is_mapping() &&
               (shape->kind == Shape::Kind::record || shape->kind == Shape::Kind::map);
    }

    std::vector<LostValue>& lost_;
    std::vector<Node> nodes_;
};

}  // namespace

Result<void> read_yaml_leniently(std::string_view text, RecordShape const& shape, void* scratch, void* target,
                                 std::vector<LostValue>& lost) {
    // The repair runs before the body of `read`, which looks at what it added to `lost`. The
    // repaired text is a temporary that lives until `read` returns.
    return LenientReader(lost).read(without_broken_blocks(text, lost), shape, scratch, target);
}

}  // namespace tolmo::shapes
