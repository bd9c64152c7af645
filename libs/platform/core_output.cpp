#include "platform/core_output.h"

#include "base/mask.h"
#include "base/shortened.h"
#include "base/utf8.h"

namespace tolmo {

namespace {

// Where the core wants a list, it quotes the first ten bytes of the value that it got, such as a password:
// "line 9: cannot unmarshal !!str `me:secret` into []string". In its log line, one byte can take six.
std::string without_quoted_values(std::string text) {
    constexpr std::string_view closing = "` into ";
    constexpr std::size_t longest = 60;
    std::size_t start = 0;
    for (auto end = text.find(closing); end != text.npos; end = text.find(closing, start)) {
        auto const from = std::max(start, end - std::min(end, longest));
        auto const opening = std::string_view(text).substr(from, end - from).find(" `");
        if (opening != text.npos) std::fill(text.begin() + from + opening + 2, text.begin() + end, '*');
        start = end + 1;
    }
    return text;
}

}  // namespace

std::string readable_core_output(std::string_view output) {
    // The names of what is wrong stand at the beginning of a line, and what is wrong with it at the end. Addresses are
    // masked first: the rest of one that was cut looks like any other text.
    auto const text = without_quoted_values(mask_urls_in_text(repair_utf8(output)));
    std::string readable;
    for (std::string_view rest = text; !rest.empty();) {
        auto const line = rest.substr(0, rest.find('\n'));
        readable += shortened(line, 700, 300);
        rest.remove_prefix(line.size());
        if (rest.empty()) break;
        readable += '\n';
        rest.remove_prefix(1);
    }
    return shortened(readable, 5000, 5000);
}

}  // namespace tolmo
