#include "platform/core_output.h"

#include "base/mask.h"
#include "base/shortened.h"
#include "base/utf8.h"

namespace tolmo {

std::string readable_core_output(std::string_view output) {
    // The names of what is wrong stand at the beginning of a line, and what is wrong with it at the end. Addresses are
    // masked first: the rest of one that was cut looks like any other text.
    auto const text = mask_urls_in_text(repair_utf8(output));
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
