/*
 * Builds a tree of values from the parser's events. Reader::take() passes them on to the tree
 * builder, while open_ keeps the anchor and tag of each collection that hasn't ended, since these
 * apply to the finished value. Anchored values are kept by name and added again at each alias. A
 * running count of nodes limits how far aliases can blow up the tree, and the first failure ends
 * the reading.
 */
#include <map>

#include "base/tree_builder.h"
#include "base/yaml.h"
#include "base/yaml_parser.h"
#include "base/yaml_scalar.h"

namespace tolmo {

namespace {

constexpr std::size_t deepest = 128;
// Aliases share what they stand for, but whoever walks the tree meets it each time.
constexpr std::size_t most_alias_nodes = 1'000'000;

class Reader {
public:
    explicit Reader(std::string_view text) : parser_(text) {}

    Result<Value> read() {
        YamlEvent event;
        while (parser_.next(event)) TRY(take(event));
        // The loop also stops when the parser fails, so this must come before the tree is taken.
        if (parser_.failure()) return *parser_.failure();
        return tree_.take();
    }

private:
    struct Anchor {
        Value value;
        std::size_t nodes;
    };
    struct Open {
        std::string anchor;
        std::string tag;
        std::size_t nodes_before;
    };

    Result<void> take(YamlEvent const& event) {
        // End events count too, so [a, b] makes 4: its begin, two scalars and its end.
        ++nodes_;
        switch (event.kind) {
            case YamlEvent::Kind::scalar: {
                std::optional<Value> value;
                // The tag plays no part here: a plain scalar is resolved by its spelling, and
                // name() wraps the result afterwards.
                if (event.is_plain) value = resolve_plain_scalar(event.text);
                if (value)
                    tree_.add(*std::move(value));
                else
                    tree_.add_text(event.text);
                if (!event.anchor.empty() || !event.tag.empty())
                    name({std::string(event.anchor), std::string(event.tag), nodes_ - 1});
                break;
            }
            case YamlEvent::Kind::alias:
                return add_alias(event.text);
            case YamlEvent::Kind::begin_list:
            case YamlEvent::Kind::begin_mapping:
                if (tree_.depth() == deepest)
                    return parser_.failure_here(fmt::format("nested deeper than {} levels", deepest));
                open_.push_back({std::string(event.anchor), std::string(event.tag), nodes_ - 1});
                tree_.begin();
                break;
            case YamlEvent::Kind::end_list:
                tree_.end_list();
                end();
                break;
            case YamlEvent::Kind::end_mapping:
                if (auto twice = tree_.end_mapping()) {
                    auto key = write_yaml(*twice);
                    // Takes off the line break with which write_yaml() ends a value.
                    key.pop_back();
                    return parser_.failure_here(
                        fmt::format("duplicate entry with key {} in the mapping that ends", key));
                }
                end();
                break;
        }
        return {};
    }

    Result<void> add_alias(std::string_view anchor) {
        auto found = anchors_.find(anchor);
        if (found == anchors_.end())
            return parser_.failure_here(fmt::format("unknown anchor \"{}\"", anchor));
        // Adding to nodes_ as well lets an anchor around aliases count all that they stand for: if
        // a has 4 nodes, [*a, *a] has 1 + 2 * 5 + 1 = 12. Nested aliases thus reach the limit
        // quickly, and the check comes before the value is added.
        nodes_ += found->second.nodes;
        alias_nodes_ += found->second.nodes;
        if (alias_nodes_ > most_alias_nodes) return parser_.failure_here("too many aliases");
        tree_.add(found->second.value);
        return {};
    }

    void end() {
        // An anchor is known only once its collection has ended, so an alias can't refer to the
        // collection it stands in.
        name(std::move(open_.back()));
        open_.pop_back();
    }
    // Puts the tag on the value just finished, and remembers it under its anchor.
    void name(Open node) {
        // The tag comes first, so that aliases get it too.
        if (!node.tag.empty()) tree_.last() = Value::tagged(node.tag, std::move(tree_.last()));
        if (!node.anchor.empty()) anchors_[node.anchor] = {tree_.last(), nodes_ - node.nodes_before};
    }

    YamlParser parser_;
    TreeBuilder tree_;
    std::vector<Open> open_;
    std::map<std::string, Anchor, std::less<>> anchors_;
    std::size_t nodes_ = 0;
    std::size_t alias_nodes_ = 0;
};

}  // namespace

Result<Value> read_yaml(std::string_view text) { return Reader(text).read(); }

}  // namespace tolmo
