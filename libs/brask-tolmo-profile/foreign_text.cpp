#include "brask-tolmo-profile/foreign_text.h"

#include "base/base64.h"
#include "base/white_space.h"

namespace tolmo {

namespace {

// "vmess://…"
bool begins_with_link(std::string_view text) {
    auto const scheme = text.substr(0, text.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789+-"));
    return !scheme.empty() && text.substr(scheme.size()).starts_with("://");
}

// The first line may tell how much traffic is left.
bool has_line_with_link(std::string_view text) {
    for (text = trimmed(text); !begins_with_link(text); text.remove_prefix(text.find('\n') + 1))
        if (!text.contains('\n')) return false;
    return true;
}

// Such lists come in either alphabet, with or without padding and line breaks.
std::string decode_base64(std::string_view text) {
    std::string plain;
    for (char c : trimmed(text))
        if (c != '\n' && c != '\r') plain += c == '-' ? '+' : c == '_' ? '/' : c;
    while (plain.ends_with('=')) plain.pop_back();
    plain.resize(plain.size() / 4 * 4);  // the beginning is enough
    return from_base64(plain).value_or("");
}

}  // namespace

std::optional<ForeignText> recognise_foreign_text(std::string_view text) {
    if (trimmed(text).starts_with('<')) return ForeignText::web_page;
    if (has_line_with_link(text) || has_line_with_link(decode_base64(text))) return ForeignText::link_list;
    return std::nullopt;
}

std::string_view describe(ForeignText kind) {
    return kind == ForeignText::web_page ? "this is a web page, not a profile"
                                         : "this is a list of links, not a profile";
}

}  // namespace tolmo
