/*
 * Splits an absolute URL into its encoded parts and joins them again. parse_url() cuts one view
 * shorter and shorter: the scheme off the front, then the fragment and the query off the end, so
 * that what remains is the authority and the path. The table of special schemes decides how the
 * rest is read: with them a backslash separates like a slash, and a host is a domain or an IP
 * address in normal form. With other schemes the host is just encoded, and may be empty or
 * missing. Url::text() relies on a missing part being distinct from an empty one.
 */
#include "http/url.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <memory>
#include <vector>

#include <arpa/inet.h>
#include <idn2.h>

#include "base/ascii_lower.h"
#include "base/utf8.h"
#include "http/encoding.h"

namespace tolmo::http {

namespace {

// What has to be encoded in each part, besides control characters and all that isn't ASCII.
constexpr std::string_view in_fragment = " \"<>`";
// "%" is in none of these sets, so that codes in the input aren't encoded twice.
constexpr std::string_view in_query = " \"#<>";
constexpr std::string_view in_special_query = " \"#<>'";
constexpr std::string_view in_path = " \"#<>?`{}";
// Holds all that would end the user or the password early when the URL is read again: a user "a@b"
// becomes "a%40b".
constexpr std::string_view in_user = " \"#<>?`{}/:;=@[\\]^|";

constexpr std::string_view digits = "0123456789";

// Schemes whose addresses always name a host; the others may hold anything.
struct Scheme {
    std::string_view name;
    // The default port, which parsed URLs leave out. None for "file", whose URLs have no port at
    // all; parse_url() tells it from the others by that.
    std::optional<std::uint16_t> port;
};
constexpr std::array<Scheme, 6> special_schemes = {
    {{"http", 80}, {"https", 443}, {"ws", 80}, {"wss", 443}, {"ftp", 21}, {"file", std::nullopt}}};

// Compares exactly, so the scheme has to be in lower case. The result points into the table and
// stays valid.
Scheme const* special(std::string_view scheme) {
    auto const* found = std::ranges::find(special_schemes, scheme, &Scheme::name);
    return found == special_schemes.end() ? nullptr : found;
}

bool is_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

// Unlike percent_encode, leaves codes that are already there.
std::string encode(std::string_view text, std::string_view encoded) {
    std::string result;
    for (char c : text) {
        // Bytes of UTF-8 fail one of the two bounds whether `char` is signed or not: "é" becomes
        // "%C3%A9".
        if (c > 0x1F && c < 0x7F && !encoded.contains(c))
            result += c;
        else
            result += fmt::format("%{:02X}", static_cast<unsigned char>(c));
    }
    return result;
}

// Takes the text up to the first of some characters off the front.
std::string_view take_until(std::string_view& text, std::string_view ends) {
    // Without any of the characters, this takes everything. The one that was found stays in front
    // of the text, so that callers can see which it was or whether there was one.
    auto taken = text.substr(0, text.find_first_of(ends));
    text.remove_prefix(taken.size());
    return taken;
}

// Takes what follows a character off the end, if there is such a character.
std::optional<std::string_view> take_after(std::string_view& text, char begin) {
    // The first such character counts, so "a#b#c" gives "b#c". If nothing follows it, the result
    // is empty, but not missing.
    auto at = text.find(begin);
    if (at == text.npos) return std::nullopt;
    auto taken = text.substr(at + 1);
    text = text.substr(0, at);
    return taken;
}

// One part of an IPv4 address: decimal, octal with "0" in front, or hexadecimal with "0x".
std::optional<std::uint64_t> read_number(std::string_view part) {
    int base = 10;
    if (part.size() > 1 && part[0] == '0') {
        base = ascii_lower(part[1]) == 'x' ? 16 : 8;
        part.remove_prefix(base == 16 ? 2 : 1);
        // A bare "0x" counts as zero.
        if (part.empty()) return 0;
    }
    std::uint64_t number = 0;
    auto [end, error] = std::from_chars(part.data(), part.data() + part.size(), number, base);
    // A number too large for 64 bits passes here, since all its digits were read; "08" doesn't, as
    // 8 is no octal digit.
    if (end != part.data() + part.size() || error == std::errc::invalid_argument) return std::nullopt;
    // The largest value stands for an overflow, and fails the caller's check of the range.
    return error == std::errc() ? number : ~0ULL;
}

// A name whose last part is a number is an IPv4 address, with up to four parts; the last fills the rest.
Result<std::string> read_ipv4_or_name(std::string name) {
    // These views point into `name`, which must stay unchanged while they are in use.
    std::vector<std::string_view> parts;
    // Runs at least once, so that there is a last part even if the name is empty.
    for (std::string_view rest = name; parts.empty() || !rest.empty();) {
        parts.push_back(take_until(rest, "."));
        if (!rest.empty()) {
            rest.remove_prefix(1);
            if (rest.empty()) break;  // one dot at the end is allowed
        }
    }
    auto last = parts.back();
    // Digits alone make it an address even if they can't be read: "a.09" is an error, not a name.
    // "a.0x1" is taken for an address, too, and then fails at "a".
    if (last.empty() || (last.find_first_not_of(digits) != last.npos && !read_number(last))) return name;

    std::uint64_t address = 0;
    auto const invalid = fail("invalid IPv4 address");
    // Has to come before the loop, where 5 less the number of parts would reach zero or wrap
    // around.
    if (parts.size() > 4) return invalid;
    for (auto const& part : parts) {
        auto number = part.empty() ? std::nullopt : read_number(part);
        // Found by its place and not its value, as parts may be equal. In "127.1" the last of two
        // parts has 8 * (5 - 2) = 24 bits, so 127 << 24 | 1 gives 127.0.0.1.
        auto bits = &part == &parts.back() ? 8 * (5 - parts.size()) : 8;
        if (!number || *number >> bits != 0) return invalid;
        address = address << bits | *number;
    }
    return fmt::format("{}.{}.{}.{}", address >> 24, address >> 16 & 255, address >> 8 & 255, address & 255);
}

// The shortest form: the longest run of zeros becomes "::".
Result<std::string> read_ipv6(std::string const& text) {
    // In network byte order, which doesn't matter for the comparisons with zero; ntohs() follows
    // when they are printed.
    std::array<std::uint16_t, 8> groups;
    if (inet_pton(AF_INET6, text.c_str(), groups.data()) != 1) return fail("invalid IPv6 address");

    // A gap at the end of the array means none. Starting with a size of 1 leaves a single zero
    // group as it is, and of equal runs the first wins. 1:0:0:2:0:0:0:3 has its gap at 4 with size
    // 3, and becomes [1:0:0:2::3].
    std::size_t gap = groups.size(), gap_size = 1;
    for (std::size_t from = 0, to; from < groups.size(); from = to + 1) {
        for (to = from; to < groups.size() && groups[to] == 0;) ++to;
        if (to - from > gap_size) gap = from, gap_size = to - from;
    }
    std::string address = "[";
    for (std::size_t at = 0; at < groups.size(); ++at) {
        if (at == gap) {
            address += "::";
            // One less, since the loop adds one itself.
            at += gap_size - 1;
            continue;
        }
        if (address.back() != '[' && address.back() != ':') address += ':';
        address += fmt::format("{:x}", ntohs(groups[at]));
    }
    return address + "]";
}

Result<std::string> read_host(std::string_view text, bool is_special) {
    // Lets "%" pass, which a host of another scheme may hold as part of a code; for domains it is
    // refused further down.
    auto is_forbidden = [](std::string_view name) {
        return name.find_first_of(" #/:<>?@[\\]^|") != name.npos || name.contains('\0');
    };
    // A null character would end the text early for inet_pton(), which would then accept whatever
    // followed.
    if (text.starts_with('[') && text.ends_with(']') && !text.contains('\0'))
        return read_ipv6(std::string(text.substr(1, text.size() - 2)));
    if (text.starts_with('[')) return fail("invalid IPv6 address");

    auto const invalid = fail("invalid character in the host name");
    if (!is_special) {
        if (is_forbidden(text)) return invalid;
        return encode(text, "");
    }
    // Decoded before the check, so that "a%2Fb" can't bring in a slash unseen.
    auto name = percent_decode(text);
    if (is_forbidden(name)) return invalid;
    name = TRY(domain_to_ascii(name));
    // Other scripts have their own forms of these characters, which have become ASCII only now.
    auto is_control = [](unsigned char c) { return c < 0x20 || c == 0x7F || c == '%'; };
    if (is_forbidden(name) || std::ranges::any_of(name, is_control)) return invalid;
    if (name.empty()) return fail("empty host");
    return read_ipv4_or_name(std::move(name));
}

// "user:password@host:port"
Result<> read_authority(Url& url, std::string_view text, Scheme const* scheme) {
    // The last "@" begins the host: "a@b@c" is user "a@b" at host "c".
    auto at = text.rfind('@');
    if (at != text.npos) {
        auto user = text.substr(0, at);
        text.remove_prefix(at + 1);
        // The password goes first, because take_after() also cuts it off `user`. In "u:p:q" it is
        // "p:q", stored as "p%3Aq".
        url.password = encode(take_after(user, ':').value_or(""), in_user);
        url.user = encode(user, in_user);
        if (text.empty()) return fail("empty host");
    }

    auto colon = text.rfind(':');
    // A colon with "]" after it belongs to an IPv6 address, as in "[::1]", and begins no port.
    if (colon != text.npos && text.find(']', colon) == text.npos) {
        auto port = text.substr(colon + 1);
        text = text.substr(0, colon);
        if (text.empty()) return fail("empty host");
        std::uint16_t number = 0;
        // "host:" is allowed and the same as no port.
        if (!port.empty()) {
            auto [end, error] = std::from_chars(port.data(), port.data() + port.size(), number);
            if (end != port.data() + port.size() || error != std::errc()) return fail("invalid port number");
            if (!scheme || scheme->port != number) url.port = number;
        }
    }
    url.host = text.empty() && !scheme ? "" : TRY(read_host(text, scheme != nullptr));
    return {};
}

// Resolves "." and "..", also where they are encoded.
std::string read_path(std::string_view text, std::string_view separators) {
    std::vector<std::string> segments;
    // Without this, "/a" would begin with an empty segment and become "//a".
    if (!text.empty() && separators.contains(text.front())) text.remove_prefix(1);
    for (bool last = false; !last;) {
        auto segment = encode(take_until(text, separators), in_path);
        last = text.empty();
        if (!last) text.remove_prefix(1);

        auto dots = ascii_lower(std::string_view(segment).substr(0, 7));  // longer than "%2e%2e"
        // Works on a copy: ".%2E" is recognized as "..", while a segment such as "a%2eb" keeps its
        // code.
        for (auto code = dots.find("%2e"); code != dots.npos; code = dots.find("%2e"))
            dots.replace(code, 3, 1, '.');
        // At the root there is nothing to remove, so "/../a" is "/a". Dots at the end leave an
        // empty segment for the final slash: "/a/b/.." becomes "/a/".
        if (dots == ".." && !segments.empty()) segments.pop_back();
        if (dots != "." && dots != "..")
            segments.push_back(std::move(segment));
        else if (last)
            segments.emplace_back();
    }
    std::string path;
    // Even an empty text has one empty segment, which makes its path "/".
    for (auto const& segment : segments) path += "/" + segment;
    return path;
}

}  // namespace

// A name in plain ASCII is just put in lower case and never reaches libidn2. Others are normalized
// and converted, or fail.
Result<std::string> domain_to_ascii(std::string const& name) {
    if (std::ranges::all_of(name, [](unsigned char c) { return c < 0x80; })) return ascii_lower(name);
    char* ascii = nullptr;
    // Nontransitional processing keeps letters such as "ß" distinct instead of turning them into
    // "ss".
    auto flags = IDN2_NFC_INPUT | IDN2_NONTRANSITIONAL;
    // libidn2 takes a C string, and would convert just what precedes a null character.
    if (name.contains('\0') || find_invalid_utf8(name) ||
        idn2_to_ascii_8z(name.c_str(), &ascii, flags) != IDN2_OK)
        return fail("invalid international domain name");
    std::unique_ptr<char, decltype(&idn2_free)> owner(ascii, idn2_free);
    return std::string(ascii);
}

Result<Url> parse_url(std::string_view input) {
    while (!input.empty() && static_cast<unsigned char>(input.front()) <= ' ') input.remove_prefix(1);
    while (!input.empty() && static_cast<unsigned char>(input.back()) <= ' ') input.remove_suffix(1);
    // A copy, since characters are erased from its middle. `rest` and all that is cut from it
    // point into it, so it must not change after that.
    std::string text(input);
    std::erase_if(text, [](char c) { return c == '\t' || c == '\n' || c == '\r'; });

    Url url;
    std::string_view rest = text;
    auto scheme = take_until(rest, ":/?#");
    auto in_scheme = [](char c) {
        return is_letter(c) || digits.contains(c) || c == '+' || c == '-' || c == '.';
    };
    // A text that reaches "/", "?" or "#" before any colon has no scheme: "a/b:c" is relative.
    if (!rest.starts_with(':') || scheme.empty() || !is_letter(scheme[0]) ||
        !std::ranges::all_of(scheme, in_scheme))
        return fail("relative URL without a base");
    url.scheme = ascii_lower(std::string(scheme));
    rest.remove_prefix(1);
    auto const* known = special(url.scheme);

    // The fragment has to go before the query, since it may hold a "?", and both before the path,
    // since they may hold slashes.
    if (auto fragment = take_after(rest, '#')) url.fragment = encode(*fragment, in_fragment);
    if (auto query = take_after(rest, '?')) url.query = encode(*query, known ? in_special_query : in_query);

    std::string_view const separators = known ? "/\\" : "/";
    // The search finds nothing if the rest is empty or all separators; its size is then the count.
    auto slashes = std::min(rest.find_first_not_of(separators), rest.size());
    if (known && known->port) {
        rest.remove_prefix(slashes);  // however many there are
        TRY(read_authority(url, take_until(rest, separators), known));
    } else if (known) {
        if (slashes >= 2) rest.remove_prefix(2);
        auto host = slashes >= 2 ? take_until(rest, separators) : "";
        url.host = host.empty() ? "" : TRY(read_host(host, true));
        if (url.host == "localhost") url.host = "";
    } else if (slashes >= 2) {
        rest.remove_prefix(2);
        TRY(read_authority(url, take_until(rest, separators), known));
    } else if (slashes == 0) {
        url.path = encode(rest, "");  // such as "mailto:me"
        return url;
    }
    if (known || !rest.empty()) url.path = read_path(rest, separators);
    return url;
}

std::string Url::text() const {
    auto text = scheme + ":";
    if (host) {
        text += "//";
        if (!user.empty() || !password.empty()) {
            text += user;
            if (!password.empty()) text += ":" + password;
            text += "@";
        }
        text += *host;
        if (port) text += fmt::format(":{}", *port);
    } else if (path.starts_with("//")) {
        // "foo:" with the path "//a" becomes "foo:/.//a"; read_path() drops the dot again, which
        // gives back the same path.
        text += "/.";  // or the path would begin with a host
    }
    text += path;
    // An empty query still writes its "?", as "a?" and "a" are different URLs.
    if (query) text += "?" + *query;
    if (fragment) text += "#" + *fragment;
    return text;
}

}  // namespace tolmo::http
