/*
 * Checks the quoting pass with a table of whole texts, which pins down where a list begins and
 * ends as well as which items get quotes.
 */
#include "config/mihomo_yaml.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

TEST(MihomoYaml, QuotesBarePatternsOfFakeIpFilters) {
    struct Case {
        std::string_view name, before, after;
    };
    // In "items before the key's column" the key stands at column 4: the item at column 2 keeps
    // the list open but isn't quoted, and the next one, at column 4, is. "line ends" shows that
    // CRLF becomes LF and that a last line without a line feed gains one.
    for (auto const& [name, before, after] : std::initializer_list<Case>{
             {"patterns",
              "dns:\n  fake-ip-filter:\n  - +.lan\n  - .a\n  - a.*.b # c \n  - it's*\n  - plain\n  - '*'\n  "
              "- \"+a\"\n",
              "dns:\n  fake-ip-filter:\n  - '+.lan'\n  - '.a'\n  - 'a.*.b # c '\n  - 'it''s*'\n  - plain\n  "
              "- '*'\n  - \"+a\"\n"},
             {"deeper items", "fake-ip-filter:\n    - +a\n  - +b\nother:\n  - +c\n",
              "fake-ip-filter:\n    - '+a'\n  - '+b'\nother:\n  - +c\n"},
             {"items before the key's column", "a:\n    fake-ip-filter:\n  - +a\n    - +b\n",
              "a:\n    fake-ip-filter:\n  - +a\n    - '+b'\n"},
             {"an empty line ends the list", "fake-ip-filter:\n- +a\n\n- +b\n",
              "fake-ip-filter:\n- '+a'\n\n- +b\n"},
             {"a line of blanks does not", "fake-ip-filter:\n  - +a\n  \n  - +b\n",
              "fake-ip-filter:\n  - '+a'\n  \n  - '+b'\n"},
             {"only a bare key", "fake-ip-filter: [+a]\n- +b\nfake-ip-filter: \n- +c\n",
              "fake-ip-filter: [+a]\n- +b\nfake-ip-filter: \n- +c\n"},
             {"line ends", "fake-ip-filter:\r\n- +a\r\n- b", "fake-ip-filter:\n- '+a'\n- b\n"},
             {"nothing", "", ""}})
        EXPECT_EQ(quote_fake_ip_filter_patterns(before), after) << name;
}

}  // namespace
}  // namespace tolmo
