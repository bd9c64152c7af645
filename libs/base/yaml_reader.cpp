#include <map>

#include <yaml.h>

#include "base/tree_builder.h"
#include "base/yaml.h"
#include "base/yaml_scalar.h"

namespace tolmo {

namespace {

constexpr std::size_t deepest = 128;
constexpr std::size_t most_alias_nodes = 1'000'000;

std::string_view view(yaml_char_t const* text) {
    return text ? std::string_view(reinterpret_cast<char const*>(text)) : std::string_view();
}

class Parser {
public:
    explicit Parser(std::string_view text) {
        yaml_parser_initialize(&parser_);
        yaml_parser_set_encoding(&parser_, YAML_UTF8_ENCODING);
        yaml_parser_set_input_string(&parser_, reinterpret_cast<unsigned char const*>(text.data()),
                                     text.size());
    }
    Parser(Parser const&) = delete;
    ~Parser() {
        yaml_event_delete(&event_);
        yaml_parser_delete(&parser_);
    }

    Result<yaml_event_t const*> next() {
        yaml_event_delete(&event_);
        if (yaml_parser_parse(&parser_, &event_)) return &event_;
        auto text =
            fmt::format("{} at {}", parser_.problem ? parser_.problem : "unreadable text",
                        parser_.problem_mark.index ? place(parser_.problem_mark) : place(parser_.mark));
        if (parser_.context) text += fmt::format(", {} at {}", parser_.context, place(parser_.context_mark));
        return fail("{}", text);
    }
    static std::string place(yaml_mark_t mark) {
        return fmt::format("line {} column {}", mark.line + 1, mark.column + 1);
    }

private:
    yaml_parser_t parser_{};
    yaml_event_t event_{};
};

class Reader {
public:
    explicit Reader(std::string_view text) : parser_(text) {}

    Result<Value> read() {
        TRY(parser_.next());  // the stream's start
        if (TRY(parser_.next())->type == YAML_STREAM_END_EVENT) return Value();
        do {
            TRY(take(*TRY(parser_.next())));
        } while (tree_.depth() > 0);
        TRY(parser_.next());  // the document's end
        auto const* event = TRY(parser_.next());
        if (event->type != YAML_STREAM_END_EVENT)
            return fail("a second document begins at {}", Parser::place(event->start_mark));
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

    Result<void> take(yaml_event_t const& event) {
        ++nodes_;
        switch (event.type) {
            case YAML_SCALAR_EVENT:
                add_scalar(event);
                break;
            case YAML_ALIAS_EVENT:
                return add_alias(event);
            case YAML_SEQUENCE_START_EVENT:
                return begin(event, event.data.sequence_start.anchor, event.data.sequence_start.tag);
            case YAML_MAPPING_START_EVENT:
                return begin(event, event.data.mapping_start.anchor, event.data.mapping_start.tag);
            case YAML_SEQUENCE_END_EVENT:
                tree_.end_list();
                end();
                break;
            case YAML_MAPPING_END_EVENT:
                if (auto twice = tree_.end_mapping()) {
                    auto key = write_yaml(*twice);
                    key.pop_back();
                    return fail("duplicate entry with key {} in the mapping that ends at {}", key,
                                Parser::place(event.start_mark));
                }
                end();
                break;
            default:
                return fail("unexpected end at {}", Parser::place(event.start_mark));
        }
        return {};
    }

    void add_scalar(yaml_event_t const& event) {
        auto const& scalar = event.data.scalar;
        std::string_view text(reinterpret_cast<char const*>(scalar.value), scalar.length);
        auto tag = view(scalar.tag);
        std::optional<Value> value;
        if (scalar.style == YAML_PLAIN_SCALAR_STYLE && tag != "tag:yaml.org,2002:str")
            value = resolve_plain_scalar(text);
        tree_.add(value ? *std::move(value) : Value(text));
        name({std::string(view(scalar.anchor)), std::string(tag), nodes_ - 1});
    }

    Result<void> add_alias(yaml_event_t const& event) {
        auto found = anchors_.find(view(event.data.alias.anchor));
        if (found == anchors_.end())
            return fail("unknown anchor \"{}\" at {}", view(event.data.alias.anchor),
                        Parser::place(event.start_mark));
        nodes_ += found->second.nodes;
        alias_nodes_ += found->second.nodes;
        if (alias_nodes_ > most_alias_nodes)
            return fail("too many aliases at {}", Parser::place(event.start_mark));
        tree_.add(found->second.value);
        return {};
    }

    Result<void> begin(yaml_event_t const& event, yaml_char_t const* anchor, yaml_char_t const* tag) {
        if (tree_.depth() == deepest)
            return fail("nested deeper than {} levels at {}", deepest, Parser::place(event.start_mark));
        open_.push_back({std::string(view(anchor)), std::string(view(tag)), nodes_ - 1});
        tree_.begin();
        return {};
    }
    void end() {
        name(std::move(open_.back()));
        open_.pop_back();
    }
    // Puts the tag on the value just finished, and remembers it under its anchor.
    void name(Open node) {
        if (!node.tag.empty() && !node.tag.starts_with("tag:yaml.org,2002:") && node.tag != "!")
            tree_.last() = Value::tagged(node.tag, std::move(tree_.last()));
        if (!node.anchor.empty()) anchors_[node.anchor] = {tree_.last(), nodes_ - node.nodes_before};
    }

    Parser parser_;
    TreeBuilder tree_;
    std::vector<Open> open_;
    std::map<std::string, Anchor, std::less<>> anchors_;
    std::size_t nodes_ = 0;
    std::size_t alias_nodes_ = 0;
};

}  // namespace

Result<Value> read_yaml(std::string_view text) { return Reader(text).read(); }

}  // namespace tolmo
