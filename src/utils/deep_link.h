// Links that ask the program to import a subscription:
//
//     auto link = TRY(http::parse_url("brask://install?url=https%3A%2F%2Fa.example%2Fsub&name=Work"));
//     parse_deep_link(link);           // {.url = "https://a.example/sub", .name = "Work"}
#pragma once

#include <array>

#include "data/record.h"
#include "http/url.h"

namespace tolmo {

inline constexpr std::array<std::string_view, 2> deep_link_schemes{"brask", "brask-tolmo"};

struct DeepLinkImport {
    std::string url;  // may be empty or no URL at all: the import checks it
    std::optional<std::string> name;

    static constexpr auto fields = std::array{
        field<&DeepLinkImport::url>("url"),
        field<&DeepLinkImport::name>("name"),
    };
};

// Whether a command-line argument begins with one of the schemes, in any letter case.
bool is_deep_link(std::string_view argument);

// Nothing for another scheme, or without the key "url".
std::optional<DeepLinkImport> parse_deep_link(http::Url const& link);

// Like `mask_url`, but hides the whole address: if it is unencoded, its parts look like the link's own keys.
std::string mask_deep_link(std::string_view text);

}  // namespace tolmo
