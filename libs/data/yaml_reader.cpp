/*
 * Builds a Value from the parser's events, for either of two dialects. Each event is first added
 * to running totals of weight, bytes and lines; then it puts a scalar into the tree, opens or
 * closes a collection, or repeats what an anchor holds. The stack `open_` goes along with the open
 * levels of the tree builder and knows whether a key or a value comes next. The totals before and
 * after a node give its cost, which each alias to it is charged again.
 */
#include <algorithm>
#include <map>

#include "base/base64.h"
#include "base/utf8.h"
#include "data/json.h"
#include "data/tree_builder.h"
#include "data/yaml_parser.h"
#include "data/yaml_scalar.h"

namespace tolmo {

namespace {

// Lower than the parser's own limit, and also applied to aliases, whose levels the parser can't
// see.
constexpr std::size_t deepest = 128;
constexpr std::size_t bytes_per_value = 50;

// `core` ignores further documents, resolves scalars by the core's rules and drops tags; `own`
// refuses a second document and keeps foreign tags.
enum class Dialect : std::uint8_t { own, core };

// Makes `!!float 3` a real number; what isn't an integer passes unchanged.
std::optional<Value> as_real(std::optional<Value> number) {
    return number && number->integer() ? Value(*number->number()) : number;
}

class Reader {
public:
    Reader(std::string_view text, Dialect dialect, std::size_t most_bytes = SIZE_MAX)
        : parser_(text, dialect == Dialect::core ? YamlParser::After::ignored : YamlParser::After::must_end),
          dialect_(dialect),
          most_bytes_(most_bytes) {}

    Result<Value> read() {
        YamlEvent event;
        while (parser_.next(event)) {
            if (!take(event)) return *std::move(failure_);
            // Checked after each event, so the total may exceed the bound by one event before
            // reading stops.
            if (bytes_ > most_bytes_) return parser_.failure_here("too large");
        }
        // `next` returns false at the end as well as at a failure, so the two are told apart here.
        if (parser_.failure()) return *parser_.failure();
        return tree_.take();
    }

private:
    // A finished node with the totals of all below it, so that an alias can be charged without
    // walking the value.
    struct Anchor {
        Value value;
        std::size_t weight;
        std::size_t bytes;
        std::size_t lines;
        std::size_t height;  // 0 for a scalar
    };
    struct Open {
        std::string anchor;
        std::string tag;
        // These three are the totals from before the node's first event; `finish` subtracts them.
        std::size_t weight_before;
        std::size_t bytes_before;
        std::size_t lines_before;
        std::size_t height = 1;
        bool is_mapping = false;
        bool is_in_key = false;
        bool has_key = false;                       // for the next value
        std::optional<Failure> merge_failure = {};  // for its key `<<`, if there is one
    };

    bool take(YamlEvent const& event) {
        auto const weight_before = std::exchange(weight_, weight_ + weight(event.text));
        auto const bytes_before = bytes_, lines_before = lines_;
        std::size_t const lines = 1 + std::ranges::count(event.text, '\n');  // each with its indentation
        lines_ += lines;
        // For `a`, a line feed and `b` inside two open collections: 50 + 3 + 2 lines * 4 = 61.
        bytes_ += bytes_per_value + event.text.size() + lines * indentation();
        switch (event.kind) {
            case YamlEvent::Kind::scalar: {
                // The failure is made now, while the parser still stands at `<<`, and used only if
                // the mapping turns out wrong at its end. Where `<<` was no key, `can_merge` finds
                // nothing to object to.
                if (event.text == "<<" && event.is_plain && !open_.empty())
                    open_.back().merge_failure =
                        parser_.failure_here("expected a mapping or a list of mappings for merging");
                if (dialect_ == Dialect::core && event.tag == binary_tag) {
                    if (!add_binary(event.text)) return false;
                } else if (auto value = resolve(event)) {
                    tree_.add(*std::move(value));
                } else {
                    tree_.add_text(event.text);
                }
                // Scalars never enter `open_`, so they are finished at once, with height 0.
                if (!event.anchor.empty() || !event.tag.empty())
                    finish({std::string(event.anchor), own_tag(event.tag), weight_before, bytes_before,
                            lines_before, 0});
                // The role doesn't matter for a scalar, but the call is needed to switch the
                // parent between key and value.
                begin_value();
                return true;
            }
            case YamlEvent::Kind::alias:
                return add_alias(event.text);
            case YamlEvent::Kind::begin_list:
            case YamlEvent::Kind::begin_mapping: {
                // Must come before the push, as it asks the collection around this one.
                auto const role = begin_value();
                if (!check_depth(1) || !check_key(role == Role::key_in_key)) return false;
                open_.push_back({std::string(event.anchor), own_tag(event.tag), weight_before, bytes_before,
                                 lines_before});
                open_.back().is_mapping = event.kind == YamlEvent::Kind::begin_mapping;
                open_.back().is_in_key = role != Role::value;
                tree_.begin();
                return true;
            }
            case YamlEvent::Kind::end_list:
                tree_.end_list();
                break;
            case YamlEvent::Kind::end_mapping:
                if (auto twice = tree_.end_mapping())
                    return fail(fmt::format("duplicate entry with key {} in the mapping that ends",
                                            write_json(*twice)));
                break;
        }
        // Taken off the stack first, so that `grow` reaches the parent and not the collection
        // itself.
        auto ended = std::move(open_.back());
        open_.pop_back();
        if (ended.merge_failure && !can_merge()) return failure_ = ended.merge_failure, false;
        grow(ended.height);
        finish(std::move(ended));
        return true;
    }

    // Of the collection that has just ended. The core refuses a wrong one, too.
    bool can_merge() {
        // In the `own` dialect `<<` is an ordinary key, so anything may stand there.
        auto const* mapping = dialect_ == Dialect::core ? tree_.last().mapping() : nullptr;
        auto const* source = mapping ? mapping->find("<<") : nullptr;
        auto const is_mapping = [](Value const& value) { return value.mapping() != nullptr; };
        return !source || is_mapping(*source) ||
               (source->list() && std::ranges::all_of(*source->list(), is_mapping));
    }

    // What a scalar is, if it isn't text.
    std::optional<Value> resolve(YamlEvent const& event) const {
        if (dialect_ == Dialect::own) return event.is_plain ? resolve_plain_scalar(event.text) : std::nullopt;
        if (event.tag.empty() || event.tag == "!")
            return event.is_plain ? resolve_core_scalar(event.text) : std::nullopt;
        // `!!int "12"` is a number, quoted or not.
        for (std::string_view type : {"int", "float", "bool", "null"})
            if (event.tag.starts_with(yaml_tag_prefix) && event.tag.substr(yaml_tag_prefix.size()) == type)
                return type == "float" ? as_real(resolve_core_scalar(event.text))
                                       : resolve_core_scalar(event.text);
        // Any other tag leaves the scalar as text, even if it looks like a number.
        return std::nullopt;
    }

    // `!!binary aGVsbG8=`
    bool add_binary(std::string_view text) {
        std::string base64(text);
        // Block scalars spread base64 over several lines.
        std::erase(base64, '\n');
        auto const bytes = from_base64(base64);
        if (!bytes || find_invalid_utf8(*bytes)) return fail("a !!binary value that is no text");
        tree_.add_text(*bytes);
        return true;
    }

    // To the core, tags matter only as above.
    std::string own_tag(std::string_view tag) const {
        bool const is_dropped = dialect_ == Dialect::core || tag == "!" || tag.starts_with(yaml_tag_prefix);
        return std::string(is_dropped ? "" : tag);
    }

    // An anchor is registered only when its node is finished, so an alias inside that node can't
    // refer to it and no cycle arises.
    bool add_alias(std::string_view name) {
        auto found = anchors_.find(name);
        if (found == anchors_.end()) return fail("unknown anchor");
        auto const& anchor = found->second;
        bool const is_in_key = begin_value() != Role::value;
        // Scalars have height 0 and may stand anywhere in a key; only lists and mappings are
        // refused there.
        if (!check_depth(anchor.height) || !check_key(is_in_key && anchor.height > 0)) return false;
        grow(anchor.height);
        // Costs multiply through nested aliases. `&a x` weighs 17, and a list of ten `*a` weighs
        // 16 + 10 * (17 + 17) + 16 = 372, which an alias to that list adds in full.
        weight_ += anchor.weight;
        // The node's lines are indented again by the depth at which the alias stands.
        bytes_ += anchor.bytes + anchor.lines * indentation();
        lines_ += anchor.lines;
        behind_aliases_ += anchor.weight;
        if (behind_aliases_ > most_behind_aliases) return fail("too many aliases");
        tree_.add(anchor.value);
        return true;
    }

    // What the next value is to what is open.
    enum class Role : std::uint8_t { value, key, within_key, key_in_key };
    // Call it exactly once for each value, since it flips `has_key`: in `{a: 1}` the first call
    // finds no key waiting and returns `key`, the second returns `value`.
    Role begin_value() {
        if (open_.empty()) return Role::value;
        auto& parent = open_.back();
        bool const is_key = parent.is_mapping && !parent.has_key;
        parent.has_key = is_key;
        if (parent.is_in_key) return is_key ? Role::key_in_key : Role::within_key;
        return is_key ? Role::key : Role::value;
    }
    // To compare lists or mappings that are keys of each other takes longer with each level, up to for ever.
    bool check_key(bool is_nested) { return !is_nested || fail("a list or mapping as a key in another key"); }

    std::size_t indentation() const { return 2 * open_.size(); }

    bool check_depth(std::size_t height) {
        // At depth 100 an alias of height 28 still fits, one of 29 doesn't.
        if (tree_.depth() + height <= deepest) return true;
        return fail(fmt::format("nested deeper than {} levels", deepest));
    }
    // The list or mapping that is open holds something of this height.
    void grow(std::size_t height) {
        // A list of scalars has height 1, a list around it 2.
        if (!open_.empty()) open_.back().height = std::max(open_.back().height, height + 1);
    }

    // Puts the tag on the value just read, and remembers it under its anchor.
    void finish(Open node) {
        if (!node.tag.empty()) {
            if (node.tag[0] != '!') node.tag.insert(0, 1, '!');
            // The tag goes on before the anchor is stored, so aliases repeat the tagged value.
            tree_.last() = Value::tagged(node.tag, std::move(tree_.last()));
        }
        if (!node.anchor.empty())
            anchors_[node.anchor] = {tree_.last(), weight_ - node.weight_before, bytes_ - node.bytes_before,
                                     lines_ - node.lines_before, node.height};
    }

    // Returns false so that callers can leave with `return fail(…)`; `read` relies on `failure_`
    // being set whenever `take` returns false.
    bool fail(std::string const& problem) {
        failure_ = parser_.failure_here(problem);
        return false;
    }

    static constexpr std::string_view binary_tag = "tag:yaml.org,2002:binary";

    YamlParser parser_;
    Dialect const dialect_;
    std::size_t const most_bytes_;
    std::size_t bytes_ = 0, lines_ = 0;
    std::optional<Failure> failure_;
    TreeBuilder tree_;
    std::vector<Open> open_;
    // `std::less<>` allows a lookup by string_view without building a string.
    std::map<std::string, Anchor, std::less<>> anchors_;
    std::size_t weight_ = 0;
    // Counts only what aliases repeat, so a long text without them never meets this limit.
    std::size_t behind_aliases_ = 0;
};

}  // namespace

Result<Value> read_yaml(std::string_view text) { return Reader(text, Dialect::own).read(); }
Result<Value> read_core_yaml(std::string_view text) { return Reader(text, Dialect::core).read(); }
// The other two readers leave `most_bytes` at its default, SIZE_MAX, which sets no bound in
// practice.
Result<Value> read_core_yaml_within(std::size_t most_bytes, std::string_view text) {
    return Reader(text, Dialect::core, most_bytes).read();
}

}  // namespace tolmo
