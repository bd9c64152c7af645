#include "webdav/multistatus.h"

#include <algorithm>
#include <ctime>
#include <limits>
#include <memory>

#include <libxml/parser.h>
#include <locale.h>

#include "base/number.h"
#include "base/white_space.h"
#include "http/status.h"

namespace tolmo::webdav {

using http::is_success;

namespace {

using Document = std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)>;
using Element = xmlNode const*;

std::string_view view(xmlChar const* text) { return text ? reinterpret_cast<char const*>(text) : ""; }

Result<Document> parse(std::string_view xml) {
    [[maybe_unused]] static bool const is_initialized = (xmlInitParser(), true);
    if (xml.size() > std::numeric_limits<int>::max()) return fail("the XML document is too large");
    std::unique_ptr<xmlParserCtxt, decltype(&xmlFreeParserCtxt)> parser(xmlNewParserCtxt(),
                                                                        xmlFreeParserCtxt);
    if (!parser) throw std::bad_alloc();

    bool declares_entities = false;
    parser->_private = &declares_entities;
    parser->sax->entityDecl = [](void* context, xmlChar const*, int, xmlChar const*, xmlChar const*,
                                 xmlChar*) {
        auto* parser = static_cast<xmlParserCtxt*>(context);
        *static_cast<bool*>(parser->_private) = true;
        xmlStopParser(parser);
    };
    // Otherwise libxml2 goes on after a fatal error. For each error in a comment it copies the whole comment, which can
    // take minutes.
    parser->sax->serror = [](void* context, auto* error) {
        if (error->level == XML_ERR_FATAL) xmlStopParser(static_cast<xmlParserCtxt*>(context));
    };
    constexpr int options = XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING | XML_PARSE_NOCDATA |
                            XML_PARSE_IGNORE_ENC | XML_PARSE_COMPACT;
    Document document(xmlCtxtReadMemory(parser.get(), xml.data(), xml.size(), nullptr, "UTF-8", options),
                      xmlFreeDoc);
    if (declares_entities) return fail("the XML document declares entities");
    if (!document) return fail("the answer is not an XML document");
    return document;
}

bool is_dav(Element node, std::string_view name) {
    return node && node->type == XML_ELEMENT_NODE && view(node->name) == name && node->ns &&
           view(node->ns->href) == "DAV:";
}

std::vector<Element> children(Element parent, std::string_view name) {
    std::vector<Element> found;
    for (Element node = parent ? parent->children : nullptr; node; node = node->next)
        if (is_dav(node, name)) found.push_back(node);
    return found;
}

// Null if there is none, or no parent.
Element child(Element parent, std::string_view name) {
    auto found = children(parent, name);
    return found.empty() ? nullptr : found.front();
}

std::string text_of(Element element) {
    std::string text;
    for (Element node = element ? element->children : nullptr; node; node = node->next)
        if (node->type == XML_TEXT_NODE) text += view(node->content);
    return std::string(trimmed(text));
}

Result<std::vector<Element>> responses_of(Document const& document) {
    Element root = xmlDocGetRootElement(document.get());
    if (!is_dav(root, "multistatus")) return fail("the answer is not a multistatus document");
    return children(root, "response");
}

// From "HTTP/1.1 200 OK"; 0 for what is no such line.
int status_code(Element status) {
    auto line = text_of(status);
    auto code = trimmed(std::string_view(line).substr(find_white_space(line)));
    return parse_decimal<std::uint16_t>(code.substr(0, find_white_space(code))).value_or(0);
}

// The three forms of RFC 9110, and the first one with "+0000" for "GMT", as some servers write it.
std::optional<std::chrono::sys_seconds> parse_http_date(std::string const& text) {
    static locale_t const english = newlocale(LC_ALL_MASK, "C", nullptr);
    for (auto const* form : {"%a, %d %b %Y %H:%M:%S GMT", "%a, %d %b %Y %H:%M:%S +0000",
                             "%A, %d-%b-%y %H:%M:%S GMT", "%a %b %d %H:%M:%S %Y"}) {
        std::tm time{};
        auto const* end = strptime_l(text.c_str(), form, &time, english);
        if (end && !*end) return std::chrono::sys_seconds(std::chrono::seconds(timegm(&time)));
    }
    return std::nullopt;
}

// Nothing for a folder.
Result<std::optional<File>> read_response(Element response) {
    auto href = text_of(child(response, "href"));
    if (href.empty()) return fail("an entry of the listing has no href");
    auto propstats = children(response, "propstat");
    auto found = std::ranges::find_if(
        propstats, [](Element at) { return is_success(status_code(child(at, "status"))); });
    if (found == propstats.end()) return fail("the listing has no properties for {}", href);

    Element properties = child(*found, "prop");
    bool const is_folder = child(child(properties, "resourcetype"), "collection");
    auto date = text_of(child(properties, "getlastmodified"));
    if (is_folder && date.empty()) return std::nullopt;
    auto last_modified = parse_http_date(date);
    if (!last_modified) return fail("the listing has no valid date for {}", href);
    if (is_folder) return std::nullopt;
    return File{std::move(href), *last_modified};
}

}  // namespace

Result<std::vector<File>> read_listing(std::string_view xml) {
    auto document = TRY(parse(xml));
    auto responses = TRY(responses_of(document));
    std::vector<File> files;
    for (Element response : responses)
        if (auto file = TRY(read_response(response))) files.push_back(*std::move(file));
    return files;
}

Result<std::optional<int>> find_failed_status(std::string_view xml) {
    auto document = TRY(parse(xml));
    auto responses = TRY(responses_of(document));
    for (Element response : responses) {
        auto holders = children(response, "propstat");
        holders.push_back(response);
        for (Element holder : holders)
            if (Element status = child(holder, "status"); status && !is_success(status_code(status)))
                return status_code(status);
    }
    return std::nullopt;
}

ErrorDocument read_error_document(std::string_view xml) {
    ErrorDocument error;
    auto document = parse(xml);
    Element root = document ? xmlDocGetRootElement(document->get()) : nullptr;
    // Found by their name alone, since each kind of server has a namespace of its own for these two.
    for (Element node = root ? root->children : nullptr; node; node = node->next) {
        if (view(node->name) == "exception") error.exception = text_of(node);
        if (view(node->name) == "message") error.message = text_of(node);
    }
    return error;
}

}  // namespace tolmo::webdav
