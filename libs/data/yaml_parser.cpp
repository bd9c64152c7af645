/*
 * Wraps libyaml's parser as a source of simple events. The constructor hands over the text, and
 * each call of `next` frees the library's current event, parses another and translates it. The
 * views in a YamlEvent point into that library event, so they end with the following call. The
 * first failure is kept in `failure_`, and from then on `next` returns false.
 */
#include "data/yaml_parser.h"

#include <yaml.h>

#include <algorithm>

#include "base/broken_line.h"
#include "base/shortened.h"
#include "base/utf8.h"
#include "data/yaml.h"

namespace tolmo {

namespace {

// Beyond this the library takes very long, and its readers run out of stack.
constexpr std::size_t deepest = 300;

// `%TAG` lines name prefixes for tags. The library compares each with all others before its first
// event, and copies the prefix into every tag, so a small text could keep it busy for minutes.
constexpr std::size_t most_in_tag_lines = 100;

// A byte-order mark counts too, since a first line may stand behind one.
bool at_line_start(std::string_view before) {
    constexpr std::string_view breaks[] = {"\n",           "\r",           "\xc2\x85",
                                           "\xe2\x80\xa8", "\xe2\x80\xa9", "\xef\xbb\xbf"};
    return before.empty() || std::ranges::any_of(breaks, [&](auto end) { return before.ends_with(end); });
}

bool has_long_tag_lines(std::string_view text) {
    std::size_t total = 0;
    for (auto at = text.find("%TAG"); at != text.npos; at = text.find("%TAG", at + 1)) {
        if (!at_line_start(text.substr(0, at))) continue;
        auto line = text.substr(at, most_in_tag_lines);
        // Without a line feed in the window `find` gives `npos`, and the window's size is taken
        // instead. Lengths add up over the lines: 60 and 40 characters make 100 and are refused.
        total += std::min(line.find('\n'), line.size());
        if (total >= most_in_tag_lines) return true;
    }
    return false;
}

// The library leaves absent anchors and tags null, from which a string_view must not be made.
std::string_view view(yaml_char_t const* text) {
    return text ? std::string_view(reinterpret_cast<char const*>(text)) : std::string_view();
}

// The library counts lines and columns from 0, people from 1.
std::string place_of(yaml_mark_t mark) {
    return fmt::format("line {} column {}", mark.line + 1, mark.column + 1);
}

}  // namespace

struct YamlParser::Library {
    yaml_parser_t parser{};
    // Zeroed, so that it can be deleted before anything was parsed.
    yaml_event_t event{};
};

YamlParser::YamlParser(std::string_view text, After after, std::size_t first_line)
    : library_(std::make_unique<Library>()), text_(text), after_(after), first_line_(first_line) {
    auto* parser = &library_->parser;
    if (!yaml_parser_initialize(parser)) throw std::bad_alloc();
    parser->mark.line = first_line - 1;
    // Set before the first event, so `next` never lets the library start on such a text.
    if (has_long_tag_lines(text)) failure_ = Failure("too much in %TAG lines");
    // Once it is told the encoding, the library would count a byte-order mark as a column.
    constexpr std::string_view byte_order_mark = "\xef\xbb\xbf";
    if (text.starts_with(byte_order_mark)) text.remove_prefix(byte_order_mark.size());
    yaml_parser_set_encoding(parser, YAML_UTF8_ENCODING);
    // The library keeps pointers and copies nothing, so the text must outlive the parser.
    yaml_parser_set_input_string(parser, reinterpret_cast<unsigned char const*>(text.data()), text.size());
}

YamlParser::~YamlParser() {
    yaml_event_delete(&library_->event);
    yaml_parser_delete(&library_->parser);
}

bool YamlParser::advance() {
    // Frees the strings of the last event, which ends the views handed out for it.
    yaml_event_delete(&library_->event);
    return yaml_parser_parse(&library_->parser, &library_->event) || fail_in_library();
}

bool YamlParser::fail_in_library() {
    auto const& parser = library_->parser;
    if (parser.error == YAML_READER_ERROR) {  // which has no mark
        auto const* start = parser.input.string.start;
        auto const line =
            first_line_ +
            std::count(start, std::min(start + parser.problem_offset, parser.input.string.end), '\n');
        failure_ = fail("{} at line {}", parser.problem, line).with(BrokenLine{line});
        return false;
    }
    // A mark still at zero is taken as not set, and the place the parser has reached is used.
    bool const is_marked = parser.problem_mark.index > 0 || parser.problem_mark.line > 0;
    auto const mark = is_marked ? parser.problem_mark : parser.mark;
    std::string_view const problem = parser.problem ? parser.problem : "unreadable text";
    auto text = fmt::format("{} at {}", problem, place_of(mark));
    if (parser.context) text += fmt::format(", {} at {}", parser.context, place_of(parser.context_mark));
    failure_ = Failure(text).with(BrokenLine{mark.line + 1});
    // The library has no code for this case, so its wording is what tells it apart.
    if (problem.starts_with("mapping values are not allowed"))
        failure_ = failure_->with(MisplacedYamlMapping());
    return false;
}

Failure YamlParser::failure_here(std::string_view problem) const {
    return fail("{} at {}", shortened(problem, 700, 300), place())  // it may quote the text
        .with(BrokenLine{library_->event.start_mark.line + 1});
}

std::string YamlParser::place() const { return place_of(library_->event.start_mark); }

// Called once the document has ended, to look at what follows. With `must_end`, a failure that
// `advance` has just recorded is kept; otherwise a further document is the failure.
void YamlParser::end_document() {
    if (advance() && library_->event.type == YAML_STREAM_END_EVENT) return;
    if (after_ == After::must_end) {
        if (!failure_) failure_ = failure_here("a second document begins");
        return;
    }
    // Callers rely on the whole text being UTF-8, and the library hasn't seen the rest.
    auto const is_utf8 = require_utf8(text_);
    // This also clears a syntax error that `advance` may have met behind the document, since that
    // part is ignored.
    failure_ = is_utf8 ? std::nullopt : std::optional(is_utf8.failure());
}

bool YamlParser::next(YamlEvent& event) {
    if (failure_) return false;
    auto const& read = library_->event;
    if (!has_begun_) {
        has_begun_ = true;
        if (!advance() || !advance()) return false;  // the stream's start, then the document's
        // Prepared for an empty text, where the stream ends at once; the call after that finds the
        // same end event and returns false.
        event = {.kind = YamlEvent::Kind::scalar, .is_plain = true};
        if (read.type == YAML_STREAM_END_EVENT) return true;
    } else if (read.type == YAML_STREAM_END_EVENT) {
        return false;
    }
    if (!advance()) return false;
    switch (read.type) {
        case YAML_SCALAR_EVENT: {
            // `!!str 12` isn't plain, so that readers leave it as text. The length is taken from
            // the library, as a quoted scalar may contain a zero byte.
            auto const& scalar = read.data.scalar;
            event = {YamlEvent::Kind::scalar,
                     scalar.style == YAML_PLAIN_SCALAR_STYLE && view(scalar.tag) != "tag:yaml.org,2002:str",
                     {reinterpret_cast<char const*>(scalar.value), scalar.length},
                     view(scalar.anchor),
                     view(scalar.tag)};
            return true;
        }
        case YAML_ALIAS_EVENT:
            event = {.kind = YamlEvent::Kind::alias, .text = view(read.data.alias.anchor)};
            return true;
        case YAML_SEQUENCE_START_EVENT: {
            auto const& start = read.data.sequence_start;
            event = {
                .kind = YamlEvent::Kind::begin_list, .anchor = view(start.anchor), .tag = view(start.tag)};
            break;
        }
        case YAML_MAPPING_START_EVENT: {
            auto const& start = read.data.mapping_start;
            event = {
                .kind = YamlEvent::Kind::begin_mapping, .anchor = view(start.anchor), .tag = view(start.tag)};
            break;
        }
        case YAML_SEQUENCE_END_EVENT:
            event = {.kind = YamlEvent::Kind::end_list};
            --depth_;
            return true;
        case YAML_MAPPING_END_EVENT:
            event = {.kind = YamlEvent::Kind::end_mapping};
            --depth_;
            return true;
        default:
            end_document();
            return false;
    }
    // Only beginnings of lists and mappings get here: level 300 is accepted, 301 is a failure.
    if (++depth_ <= deepest) return true;
    failure_ = failure_here(fmt::format("nested deeper than {} levels", deepest));
    return false;
}

}  // namespace tolmo
