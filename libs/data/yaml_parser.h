// The events of a YAML text's document.
//
//     YamlParser parser(text);
//     YamlEvent event;
//     while (parser.next(event)) …
//     if (parser.failure()) …
#pragma once

#include <memory>
#include <optional>
#include <string_view>

#include "base/failure.h"

namespace tolmo {

struct YamlEvent {
    enum class Kind : std::uint8_t { scalar, alias, begin_list, begin_mapping, end_list, end_mapping };
    Kind kind;
    bool is_plain;            // a scalar without quotes
    std::string_view text;    // of a scalar, or an alias' anchor; until the next event
    std::string_view anchor;  // empty when there is none
    std::string_view tag;     // in full: "tag:yaml.org,2002:str" for `!!str`
};

// Aliases are cheap to write and can stand for a great deal: what they stand for is counted, and at
// this much the reader gives up.
constexpr std::size_t most_behind_aliases = 50'000'000;
inline std::size_t weight(std::string_view text) { return 16 + text.size(); }

// What YAML's own tags begin with.
constexpr std::string_view yaml_tag_prefix = "tag:yaml.org,2002:";

class YamlParser {
public:
    // Whether a second document is a failure, or ignored with all that follows.
    enum class After : std::uint8_t { must_end, ignored };
    // `first_line` is the number of the text's first line, where it is a part of a longer one.
    explicit YamlParser(std::string_view text, After after = After::must_end, std::size_t first_line = 1);
    ~YamlParser();

    // False at the end of the document, and at a failure. An empty document has one event, an empty
    // plain scalar.
    bool next(YamlEvent& event);
    std::optional<Failure> const& failure() const { return failure_; }

    // A failure at the event met last: "… at line 3 column 7".
    Failure failure_here(std::string_view problem) const;
    std::string place() const;  // of that event: "line 3 column 7"

private:
    struct Library;
    bool advance();
    bool fail_in_library();
    void end_document();

    std::unique_ptr<Library> library_;
    std::string_view const text_;
    After const after_;
    std::size_t const first_line_;
    std::size_t depth_ = 0;
    bool has_begun_ = false;
    std::optional<Failure> failure_;
};

}  // namespace tolmo
