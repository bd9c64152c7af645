/*
 * Parses JSON with Boost.JSON's event parser and passes the events on to a sink. `parse` runs the
 * parser over the whole text; Handler joins texts that arrive in pieces, corrects real numbers and
 * calls the sink, which builds a tree, drops everything or fills a record. A sink stops the
 * parsing by returning false. `parse` turns any failure into a message with line and column, so it
 * has the same form for trees and records.
 */
#include <boost/json/basic_parser_impl.hpp>
#include <charconv>
#include <cmath>

#include "data/json.h"
#include "data/json_syntax.h"
#include "data/record.h"
#include "data/record_reader.h"

namespace tolmo {

namespace {

using boost::system::error_code;

// What a sink takes for each event; RecordReader is one too.
struct TreeSink {
    // `begin` is the same for lists and mappings; the end call decides which of them the collected
    // values become. Keys are added like texts, so a mapping's keys and values alternate in the
    // builder.
    TreeBuilder tree;

    bool plain(Value scalar) { return tree.add(std::move(scalar)), true; }
    bool text(std::string_view text) { return tree.add_text(text), true; }
    bool key(std::string_view text) { return tree.add_text(text), true; }
    bool begin_mapping() { return tree.begin(), true; }
    bool end_mapping() { return tree.end_mapping(), true; }
    bool begin_list() { return tree.begin(), true; }
    bool end_list() { return tree.end_list(), true; }
};

// Refuses nothing, just like TreeSink, so `is_json` and `read_json` accept the same texts.
struct NoSink {
    bool plain(Value const&) { return true; }
    bool text(std::string_view) { return true; }
    bool key(std::string_view) { return true; }
    bool begin_mapping() { return true; }
    bool end_mapping() { return true; }
    bool begin_list() { return true; }
    bool end_list() { return true; }
};

template <class Sink>
struct Handler {
    // -1 becomes the largest std::size_t, so these limits never take effect.
    static constexpr std::size_t max_object_size = -1;
    static constexpr std::size_t max_array_size = -1;
    static constexpr std::size_t max_key_size = -1;
    static constexpr std::size_t max_string_size = -1;

    Sink& sink;
    std::string parts;  // of a text with escapes, which arrives in pieces

    // Boost.JSON expects an error code whenever a handler returns false.
    bool go_on(bool good, error_code& error) {
        if (!good) [[unlikely]]
            error = boost::json::error::exception;  // the sink knows what is wrong
        return good;
    }
    bool add_part(std::string_view part) { return parts += part, true; }
    std::string take_parts(std::string_view rest) {
        parts += rest;
        return std::exchange(parts, {});
    }

    bool on_document_begin(error_code&) { return true; }
    bool on_document_end(error_code&) { return true; }
    bool on_object_begin(error_code& error) { return go_on(sink.begin_mapping(), error); }
    bool on_object_end(std::size_t, error_code& error) { return go_on(sink.end_mapping(), error); }
    bool on_array_begin(error_code& error) { return go_on(sink.begin_list(), error); }
    bool on_array_end(std::size_t, error_code& error) { return go_on(sink.end_list(), error); }
    bool on_key_part(boost::json::string_view text, std::size_t, error_code&) { return add_part(text); }
    bool on_key(boost::json::string_view text, std::size_t, error_code& error) {
        // Without escapes the sink gets the parser's view and no joined string is made. Joined
        // parts live in a temporary string that ends with this call, so a sink must copy what it
        // keeps.
        return go_on(parts.empty() ? sink.key(text) : sink.key(take_parts(text)), error);
    }
    bool on_string_part(boost::json::string_view text, std::size_t, error_code&) { return add_part(text); }
    bool on_string(boost::json::string_view text, std::size_t, error_code& error) {
        return go_on(parts.empty() ? sink.text(text) : sink.text(take_parts(text)), error);
    }
    bool on_number_part(boost::json::string_view, error_code&) { return true; }
    bool on_int64(std::int64_t number, boost::json::string_view, error_code& error) {
        return go_on(sink.plain(number), error);
    }
    bool on_uint64(std::uint64_t number, boost::json::string_view, error_code& error) {
        return go_on(sink.plain(number), error);
    }
    bool on_double(double number, boost::json::string_view text, error_code& error) {
        // The parser's own number can be off by a last bit.
        std::from_chars(text.data(), text.data() + text.size(), number);
        // 1e999 doesn't fit a double: `from_chars` then leaves `number` as the parser had it, and
        // an infinite one is refused here.
        if (std::isfinite(number)) return go_on(sink.plain(number), error);
        error = boost::json::error::exponent_overflow;
        return false;
    }
    bool on_bool(bool yes, error_code& error) { return go_on(sink.plain(yes), error); }
    bool on_null(error_code& error) { return go_on(sink.plain({}), error); }
    bool on_comment_part(boost::json::string_view, error_code&) { return true; }
    bool on_comment(boost::json::string_view, error_code&) { return true; }
};

// The same limit for `read_json` and `is_json`; inside `parse` the parameter of this name hides
// it.
constexpr std::size_t deepest = 127;
constexpr std::string_view blanks = " \t\r\n";

std::string describe(error_code code, std::string_view text, std::size_t at) {
    using boost::json::error;
    if (code == error::extra_data) return "trailing characters";
    if (code == error::exponent_overflow) return "number out of range";
    if (code == error::too_deep) return "recursion limit exceeded";
    auto fault = describe_json_fault(text, at);
    return fault.empty() ? code.message() : std::string(fault);
}

template <class Sink>
Result<void> parse(std::string_view text, Sink& sink, std::size_t deepest) {
    boost::json::parse_options options;
    options.max_depth = deepest;
    boost::json::basic_parser<Handler<Sink>> parser(options, sink);
    error_code error;
    // `false` says that no more text follows, so a value cut off at the end is an error.
    auto at = parser.write_some(false, text.data(), text.size(), error);
    if (!error) {
        // With nothing but blanks left, the search gives npos, the largest std::size_t, which
        // `min` turns into the text's size.
        at = std::min(text.find_first_not_of(blanks, at), text.size());
        if (at == text.size()) return {};
        error = boost::json::error::extra_data;
    }
    std::string problem;
    // TreeSink and NoSink have no `problem`, so for them the error code is described.
    if constexpr (requires { sink.problem(); }) problem = sink.problem();
    if (problem.empty()) problem = describe(error, text, at);

    auto line_start = text.substr(0, at).rfind('\n') + 1;
    return fail("{} at line {} column {}", problem, std::ranges::count(text.substr(0, at), '\n') + 1,
                at - line_start + 1);
}

}  // namespace

Result<Value> read_json(std::string_view text) {
    TreeSink sink;
    TRY(parse(text, sink, deepest));
    return sink.tree.take();
}

bool is_json(std::string_view text) {
    NoSink sink;
    return parse(text, sink, deepest).ok();
}

Result<void> shapes::read_json(std::string_view text, Shape const& shape, void* target) {
    RecordReader reader(shape, target, Source::json);
    // What is skipped may nest deeper than what is kept, but the parser needs stack for it.
    return parse(text, reader, 4000);
}

}  // namespace tolmo
