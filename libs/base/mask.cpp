#include "base/mask.h"

#include <algorithm>

#include "base/white_space.h"

namespace tolmo {

namespace {

constexpr std::string_view hidden = "***";
constexpr std::size_t longest_open_word = 16;

// Masks what stands between separators, part by part.
template <class MaskPart>
std::string mask_parts(std::string_view text, char separator, MaskPart mask_part) {
    std::string masked;
    for (;;) {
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
    if (auto at = host.rfind('@'); at != host.npos) {
        masked += hidden;
        host.remove_prefix(at);
    }
    masked += host;
    return masked += mask_parts(address.substr(path), '/', [](std::string_view segment) {
               return segment.size() > longest_open_word ? hidden : segment;
           });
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
    return masked + url[query] +
           mask_parts(url.substr(address.size() + 1), '&', [](std::string_view parameter) {
               auto name = parameter.substr(0, parameter.find('='));
               if (name.size() < parameter.size()) return std::string(name) + "=***";
               return std::string(name.size() > longest_open_word ? hidden : name);  // "/sub?TOKEN"
           });
}

std::string mask_urls_in_text(std::string_view text) {
    std::string masked;
    for (;;) {
        auto begin = std::min({text.find("http://"), text.find("https://"), text.size()});
        masked += text.substr(0, begin);
        text.remove_prefix(begin);
        if (text.empty()) return masked;
        auto url = text.substr(0, std::min(text.find_first_of("\"')]\\"), find_white_space(text)));
        masked += mask_url(url);
        text.remove_prefix(url.size());
    }
}

}  // namespace tolmo
