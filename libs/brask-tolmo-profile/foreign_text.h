// What servers send, and users paste, in the place of a configuration.
//
//     if (auto kind = recognise_foreign_text(body)) …     // "<!DOCTYPE html>…", "ss://…", or that in Base64
#pragma once

#include "brask-tolmo-faults/fault.h"

namespace tolmo {

enum class ForeignText : std::uint8_t { web_page, link_list };
constexpr auto words(ForeignText) {
    return std::array{word(ForeignText::web_page, "webPage", "WebPage"),
                      word(ForeignText::link_list, "linkList", "LinkList")};
}

std::optional<ForeignText> recognise_foreign_text(std::string_view text);

// "this is a web page, not a profile"
std::string_view describe(ForeignText kind);
inline Fault fault_of(ForeignText kind) {
    return {kind == ForeignText::web_page ? FaultKind::WebPage : FaultKind::LinkList};
}

}  // namespace tolmo
