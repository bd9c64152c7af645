/*
 * Parses JSON with the event parser of Boost.JSON. The parser calls Handler, which joins texts
 * that come in pieces and passes values and container ends to a TreeBuilder. read_json takes the
 * finished tree out of the handler, or turns the error into a message with its position.
 */
#include <boost/json/basic_parser_impl.hpp>

#include "base/json.h"
#include "base/tree_builder.h"

namespace tolmo {

namespace {

using boost::json::error_code;

// Each callback returns true, which tells the parser to go on. Keys are added like values, so
// names and values reach the tree in turns.
struct Handler {
    // -1 becomes the largest std::size_t, so sizes have no limit of their own; only the depth is
    // limited, in read_json.
    static constexpr std::size_t max_object_size = -1;
    static constexpr std::size_t max_array_size = -1;
    static constexpr std::size_t max_key_size = -1;
    static constexpr std::size_t max_string_size = -1;

    TreeBuilder tree;
    // The beginning of a key or string that arrives in pieces; empty between texts.
    std::string parts;

    bool add(Value value) {
        tree.add(std::move(value));
        return true;
    }
    bool add_part(std::string_view part) {
        parts += part;
        return true;
    }
    // Ends a text. With "ab" in parts and "c" as the rest, "abc" is added; without the clear, the
    // next text would start with it.
    bool add_text(std::string_view rest) {
        if (parts.empty()) return add(rest);
        parts += rest;
        add(parts);
        parts.clear();
        return true;
    }

    bool on_document_begin(error_code&) { return true; }
    bool on_document_end(error_code&) { return true; }
    // The beginning doesn't say whether a list or a mapping follows; the call at the end decides.
    bool on_object_begin(error_code&) { return tree.begin(), true; }
    bool on_object_end(std::size_t, error_code&) { return tree.end_mapping(), true; }
    bool on_array_begin(error_code&) { return tree.begin(), true; }
    bool on_array_end(std::size_t, error_code&) { return tree.end_list(), true; }
    bool on_key_part(boost::json::string_view text, std::size_t, error_code&) { return add_part(text); }
    bool on_key(boost::json::string_view text, std::size_t, error_code&) { return add_text(text); }
    bool on_string_part(boost::json::string_view text, std::size_t, error_code&) { return add_part(text); }
    bool on_string(boost::json::string_view text, std::size_t, error_code&) { return add_text(text); }
    bool on_number_part(boost::json::string_view, error_code&) { return true; }
    bool on_int64(std::int64_t number, boost::json::string_view, error_code&) { return add(number); }
    bool on_uint64(std::uint64_t number, boost::json::string_view, error_code&) { return add(number); }
    bool on_double(double number, boost::json::string_view, error_code&) { return add(number); }
    bool on_bool(bool yes, error_code&) { return add(yes); }
    bool on_null(error_code&) { return add({}); }
    bool on_comment_part(boost::json::string_view, error_code&) { return true; }
    bool on_comment(boost::json::string_view, error_code&) { return true; }
};

}  // namespace

Result<Value> read_json(std::string_view text) {
    boost::json::parse_options options;
    options.max_depth = 128;
    boost::json::basic_parser<Handler> parser(options);
    error_code error;
    // false says that no more input follows, so a document that breaks off is an error. The result
    // is the number of bytes consumed.
    auto read = parser.write_some(false, text.data(), text.size(), error);
    // The parser stops behind the first value and leaves the rest to its caller: white space may
    // follow, but "{} x" is refused.
    if (!error && text.find_first_not_of(" \t\r\n", read) != text.npos)
        error = boost::json::error::extra_data;
    if (!error) return parser.handler().tree.take();

    auto before = text.substr(0, read);
    auto line = std::ranges::count(before, '\n') + 1;
    // The column counts bytes from 1. After "{\n  " it is 4 - 2 + 1 = 3; on the first line rfind
    // gives npos, and npos + 1 wraps to 0.
    return fail("{} at line {} column {}", error.message(), line,
                before.size() - (before.rfind('\n') + 1) + 1);
}

}  // namespace tolmo
