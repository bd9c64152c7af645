#include <map>

#include "data/json.h"
#include "data/tree_builder.h"
#include "data/yaml.h"
#include "data/yaml_parser.h"
#include "data/yaml_scalar.h"

namespace tolmo {

namespace {

constexpr std::size_t deepest = 128;

class Reader {
public:
    explicit Reader(std::string_view text) : parser_(text) {}

    Result<Value> read() {
        YamlEvent event;
        while (parser_.next(event))
            if (!take(event)) return *std::move(failure_);
        if (parser_.failure()) return *parser_.failure();
        return tree_.take();
    }

private:
    struct Anchor {
        Value value;
        std::size_t weight;
        std::size_t height;  // 0 for a scalar
    };
    struct Open {
        std::string anchor;
        std::string tag;
        std::size_t weight_before;
        std::size_t height = 1;
    };

    bool take(YamlEvent const& event) {
        auto const weight_before = std::exchange(weight_, weight_ + weight(event.text));
        switch (event.kind) {
            case YamlEvent::Kind::scalar: {
                std::optional<Value> value;
                if (event.is_plain) value = resolve_plain_scalar(event.text);
                if (value)
                    tree_.add(*std::move(value));
                else
                    tree_.add_text(event.text);
                if (!event.anchor.empty() || !event.tag.empty())
                    finish({std::string(event.anchor), std::string(event.tag), weight_before, 0});
                return true;
            }
            case YamlEvent::Kind::alias:
                return add_alias(event.text);
            case YamlEvent::Kind::begin_list:
            case YamlEvent::Kind::begin_mapping:
                if (!check_depth(1)) return false;
                open_.push_back({std::string(event.anchor), std::string(event.tag), weight_before});
                tree_.begin();
                return true;
            case YamlEvent::Kind::end_list:
                tree_.end_list();
                break;
            case YamlEvent::Kind::end_mapping:
                if (auto twice = tree_.end_mapping())
                    return fail(fmt::format("duplicate entry with key {} in the mapping that ends",
                                            write_json(*twice)));
                break;
        }
        auto ended = std::move(open_.back());
        open_.pop_back();
        grow(ended.height);
        finish(std::move(ended));
        return true;
    }

    bool add_alias(std::string_view name) {
        auto found = anchors_.find(name);
        if (found == anchors_.end()) return fail(fmt::format("unknown anchor \"{}\"", name));
        auto const& anchor = found->second;
        if (!check_depth(anchor.height)) return false;
        grow(anchor.height);
        weight_ += anchor.weight;
        behind_aliases_ += anchor.weight;
        if (behind_aliases_ > most_behind_aliases) return fail("too many aliases");
        tree_.add(anchor.value);
        return true;
    }

    bool check_depth(std::size_t height) {
        if (tree_.depth() + height <= deepest) return true;
        return fail(fmt::format("nested deeper than {} levels", deepest));
    }
    // The list or mapping that is open holds something of this height.
    void grow(std::size_t height) {
        if (!open_.empty()) open_.back().height = std::max(open_.back().height, height + 1);
    }

    // Puts the tag on the value just read, and remembers it under its anchor.
    void finish(Open node) {
        if (!node.tag.empty()) {
            if (node.tag[0] != '!') node.tag.insert(0, 1, '!');
            tree_.last() = Value::tagged(node.tag, std::move(tree_.last()));
        }
        if (!node.anchor.empty())
            anchors_[node.anchor] = {tree_.last(), weight_ - node.weight_before, node.height};
    }

    bool fail(std::string const& problem) {
        failure_ = parser_.failure_here(problem);
        return false;
    }

    YamlParser parser_;
    std::optional<Failure> failure_;
    TreeBuilder tree_;
    std::vector<Open> open_;
    std::map<std::string, Anchor, std::less<>> anchors_;
    std::size_t weight_ = 0;
    std::size_t behind_aliases_ = 0;
};

}  // namespace

Result<Value> read_yaml(std::string_view text) { return Reader(text).read(); }

}  // namespace tolmo
