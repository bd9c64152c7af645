/*
 * Reads WebDAV answers with expat. parse() builds a tree of elements from the whole text, and the
 * public functions walk it with child() and children(), which accept a null parent, so lookups
 * chain without checks in between. The pointers they return lead into the tree, so the root has to
 * outlive them. read_listing() and find_failed_status() pass a parse failure on, while
 * read_error_document() returns empty texts.
 */
#include "webdav/multistatus.h"

#include <algorithm>
#include <ctime>
#include <limits>
#include <memory>

#include <expat.h>
#include <locale.h>

#include "base/number.h"
#include "base/white_space.h"
#include "http/status.h"

namespace tolmo::webdav {

using http::is_success;

namespace {

struct Element {
    std::string name;  // "DAV:\nhref": the namespace, a line break and the local name
    std::string text;  // without that of its children
    std::vector<Element> children;
};

constexpr std::size_t greatest_depth = 256;  // elements are destroyed recursively

struct Parser {
    std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> expat;
    std::vector<Element> open{Element()};  // the document, its root, and so on down to the innermost one
    bool declares_entities = false;

    void stop() { XML_StopParser(expat.get(), XML_FALSE); }
};

// Returns the root.
Result<Element> parse(std::string_view xml) {
    // XML_Parse() takes the length as an int.
    if (xml.size() > std::numeric_limits<int>::max()) return fail("the XML document is too large");
    // UTF-8, whatever it declares: the caller has decoded it.
    Parser parser{{XML_ParserCreateNS("UTF-8", '\n'), XML_ParserFree}};
    auto* expat = parser.expat.get();
    if (!expat) throw std::bad_alloc();

    XML_SetUserData(expat, &parser);
    // Expat reports a declaration before the entity can be used, so stopping here keeps its
    // content out of the tree.
    XML_SetEntityDeclHandler(expat, [](void* data, auto...) {
        auto& parser = *static_cast<Parser*>(data);
        parser.declares_entities = true;
        parser.stop();
    });
    auto on_start = [](void* data, char const* name, char const**) {
        auto& parser = *static_cast<Parser*>(data);
        parser.open.push_back({.name = name});
        // `open` counts the document too, so 255 nested elements pass and the next one stops the
        // parser.
        if (parser.open.size() > greatest_depth) parser.stop();
    };
    auto on_end = [](void* data, char const*) {
        auto& open = static_cast<Parser*>(data)->open;
        auto closed = std::move(open.back());
        open.pop_back();
        // The document at the bottom is never closed, so even the root finds a parent here.
        open.back().children.push_back(std::move(closed));
    };
    XML_SetElementHandler(expat, on_start, on_end);
    XML_SetCharacterDataHandler(expat, [](void* data, char const* text, int size) {
        // Appends, since expat may deliver one text in several pieces, for instance around a
        // predefined entity or a CDATA section.
        static_cast<Parser*>(data)->open.back().text.append(text, size);
    });
    bool const is_xml = XML_Parse(expat, xml.data(), xml.size(), XML_TRUE) == XML_STATUS_OK;
    // Stopping makes XML_Parse() fail as well, so this reason has to be looked at first.
    if (parser.declares_entities) return fail("the XML document declares entities");
    if (!is_xml) return fail("the answer is not an XML document");
    // A well-formed document has exactly one root, so front() exists once the parse has succeeded.
    return std::move(parser.open.front().children.front());
}

bool is_dav(Element const& element, std::string_view name) {
    return element.name == fmt::format("DAV:\n{}", name);
}

std::vector<Element const*> children(Element const* parent, std::string_view name) {
    std::vector<Element const*> found;
    if (!parent) return found;
    for (Element const& element : parent->children)
        if (is_dav(element, name)) found.push_back(&element);
    return found;
}

// Null if there is none, or no parent.
Element const* child(Element const* parent, std::string_view name) {
    auto found = children(parent, name);
    return found.empty() ? nullptr : found.front();
}

std::string text_of(Element const* element) { return element ? std::string(trimmed(element->text)) : ""; }

Result<std::vector<Element const*>> responses_of(Element const& root) {
    if (!is_dav(root, "multistatus")) return fail("the answer is not a multistatus document");
    return children(&root, "response");
}

// From "HTTP/1.1 200 OK"; 0 for what is no such line.
int status_code(Element const* status) {
    auto line = text_of(status);
    // "HTTP/1.1 200 OK" leaves "200 OK" here, which the next line cuts to "200".
    auto code = trimmed(std::string_view(line).substr(find_white_space(line)));
    return parse_decimal<std::uint16_t>(code.substr(0, find_white_space(code))).value_or(0);
}

// The three forms of RFC 9110, and the first one with "+0000" for "GMT", as some servers write it.
std::optional<std::chrono::sys_seconds> parse_http_date(std::string const& text) {
    // Day and month names are English in these dates, whatever the locale of the process. The
    // object is created once and kept.
    static locale_t const english = newlocale(LC_ALL_MASK, "C", nullptr);
    for (auto const* form : {"%a, %d %b %Y %H:%M:%S GMT", "%a, %d %b %Y %H:%M:%S +0000",
                             "%A, %d-%b-%y %H:%M:%S GMT", "%a %b %d %H:%M:%S %Y"}) {
        // Fresh for each form, since a failed attempt may have filled in some fields.
        std::tm time{};
        auto const* end = strptime_l(text.c_str(), form, &time, english);
        // The form has to use up the whole text. timegm() reads the fields as UTC, where mktime()
        // would apply the local time zone.
        if (end && !*end) return std::chrono::sys_seconds(std::chrono::seconds(timegm(&time)));
    }
    return std::nullopt;
}

// Nothing for a folder.
Result<std::optional<File>> read_response(Element const* response) {
    auto href = text_of(child(response, "href"));
    if (href.empty()) return fail("an entry of the listing has no href");
    auto propstats = children(response, "propstat");
    // Properties are grouped by status, so a propstat with 404 for those the server lacks can come
    // before the one with 200.
    auto found = std::ranges::find_if(
        propstats, [](Element const* at) { return is_success(status_code(child(at, "status"))); });
    if (found == propstats.end()) return fail("the listing has no properties for {}", href);

    Element const* properties = child(*found, "prop");
    bool const is_folder = child(child(properties, "resourcetype"), "collection");
    auto date = text_of(child(properties, "getlastmodified"));
    // A folder may lack a date, but one that it does have must be readable, so folders are left
    // out only after the date has been parsed.
    if (is_folder && date.empty()) return std::nullopt;
    auto last_modified = parse_http_date(date);
    if (!last_modified) return fail("the listing has no valid date for {}", href);
    if (is_folder) return std::nullopt;
    return File{std::move(href), *last_modified};
}

}  // namespace

Result<std::vector<File>> read_listing(std::string_view xml) {
    auto root = TRY(parse(xml));
    auto responses = TRY(responses_of(root));
    std::vector<File> files;
    // One entry that can't be read fails the whole listing; a folder is merely left out.
    for (Element const* response : responses)
        if (auto file = TRY(read_response(response))) files.push_back(*std::move(file));
    return files;
}

Result<std::optional<int>> find_failed_status(std::string_view xml) {
    auto root = TRY(parse(xml));
    auto responses = TRY(responses_of(root));
    for (Element const* response : responses) {
        auto holders = children(response, "propstat");
        // A response can carry a status of its own instead of propstats, so it's examined like
        // them, as the last one.
        holders.push_back(response);
        // A missing status is passed over, but an unreadable one counts as failed and is returned
        // as 0.
        for (Element const* holder : holders)
            if (Element const* status = child(holder, "status"); status && !is_success(status_code(status)))
                return status_code(status);
    }
    return std::nullopt;
}

ErrorDocument read_error_document(std::string_view xml) {
    ErrorDocument error;
    auto root = parse(xml);
    if (!root) return error;
    // Found by their local name alone, since each kind of server has a namespace of its own for these two.
    for (Element const& element : root->children) {
        // A name without a namespace has no line break: rfind() gives npos, npos + 1 is 0, and the
        // whole name remains.
        auto const name = element.name.substr(element.name.rfind('\n') + 1);
        if (name == "exception") error.exception = text_of(&element);
        if (name == "message") error.message = text_of(&element);
    }
    return error;
}

}  // namespace tolmo::webdav
