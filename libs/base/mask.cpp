/*
 * Hides the parts of addresses that may be secret: logins, telling path segments and the values of
 * parameters. mask_urls_in_text finds the addresses in a text and gives them to mask_url, which
 * splits off the query. mask_address handles what comes before it, and mask_parts goes through
 * segments and parameters.
 */
#include "base/mask.h"

#include <algorithm>

#include "base/white_space.h"

namespace tolmo {

namespace {

constexpr std::string_view hidden = "***";

// Judges by shape alone. More than 16 bytes are always suspect; from 6 on, a digit or a capital
// after a small letter is enough. So "sub123" and "apiKey" are hidden, "v2" and "subscribe" are
// not.
bool may_be_secret(std::string_view word) {
    constexpr std::size_t longest_name = 16, shortest_secret = 6;
    auto const is_digit = [](char c) { return c >= '0' && c <= '9'; };
    auto const begins_anew = [](char a, char b) { return a >= 'a' && a <= 'z' && b >= 'A' && b <= 'Z'; };
    return word.size() > longest_name ||
           (word.size() >= shortest_secret && (std::ranges::any_of(word, is_digit) ||
                                               std::ranges::adjacent_find(word, begins_anew) != word.end()));
}

// Masks what stands between separators, part by part.
template <class MaskPart>
std::string mask_parts(std::string_view text, char separator, MaskPart mask_part) {
    std::string masked;
    for (;;) {
        // Without another separator find gives npos and the part is all that is left, which ends
        // the loop. Empty parts are kept, so "a//b" retains both slashes.
        auto part = text.substr(0, text.find(separator));
        masked += mask_part(part);
        if (part.size() == text.size()) return masked;
        masked += separator;
        text.remove_prefix(part.size() + 1);
    }
}

std::string mask_address(std::string_view address) {
    auto begin = address.find("://");
    if (begin == address.npos) return std::string(address);
    begin += 3;
    auto path = std::min(address.find('/', begin), address.size());
    auto host = address.substr(begin, path - begin);

    std::string masked(address.substr(0, begin));
    // The last "@" counts, as a password may contain one itself: "a@b@host" becomes "***@host".
    // The "@" stays in host and is written with it.
    if (auto at = host.rfind('@'); at != host.npos) {
        masked += hidden;
        host.remove_prefix(at);
    }
    masked += host;
    return masked += mask_parts(address.substr(path), '/', [](std::string_view segment) {
               return may_be_secret(segment) ? hidden : segment;
           });
}

// Where the next http or https address begins, or the end. Looks for what both begin with, so that a text with many
// addresses of one kind isn't searched to its end for the other kind each time.
std::size_t find_address(std::string_view text) {
    constexpr std::string_view scheme = "http";
    for (auto at = text.find(scheme); at != text.npos; at = text.find(scheme, at + scheme.size()))
        if (auto const rest = text.substr(at + scheme.size());
            rest.starts_with("://") || rest.starts_with("s://"))
            return at;
    return text.size();
}

// White space ends an address, and so do quotes and brackets that may enclose it; the backslash is
// there for escaped quotes, as in JSON.
std::size_t address_size(std::string_view text) {
    constexpr std::string_view closing = "\"')]\\";
    std::size_t at = 0;
    while (at < text.size() && !closing.contains(text[at]) && !begins_with_white_space(text.substr(at))) ++at;
    return at;
}

}  // namespace

std::string mask_url(std::string_view url) {
    auto query = url.find('?');
    // Some providers write "/sub&token=x". An "&" before the path is part of a login.
    if (auto scheme = url.find("://"); query == url.npos && scheme != url.npos)
        query = url.find('&', url.find('/', scheme + 3));
    auto address = url.substr(0, query);
    auto masked = mask_address(address);
    if (address.size() == url.size()) return masked;
    // Here query is a valid index, since without a query the line above has returned. The
    // separator is kept, be it "?" or "&".
    return masked + url[query] +
           mask_parts(url.substr(address.size() + 1), '&', [](std::string_view parameter) {
               auto name = parameter.substr(0, parameter.find('='));
               // The name stays readable and the value goes: "token=x" becomes "token=***".
               if (name.size() < parameter.size()) return std::string(name) + "=***";
               return std::string(may_be_secret(name) ? hidden : name);  // "/sub?TOKEN"
           });
}

std::string mask_urls_in_text(std::string_view text) {
    std::string masked;
    for (;;) {
        auto begin = find_address(text);
        masked += text.substr(0, begin);
        text.remove_prefix(begin);
        if (text.empty()) return masked;
        auto url = text.substr(0, address_size(text));
        masked += mask_url(url);
        text.remove_prefix(url.size());
    }
}

}  // namespace tolmo
