/*
 * Checks that carried files come out complete, that view paths give the index page and that
 * unknown files give nothing.
 */
#include "web/page_files.h"

#include <gmock/gmock.h>

namespace tolmo {
namespace {

using testing::EndsWith;
using testing::HasSubstr;

TEST(PageFiles, AreThereWholeAndNamedByTheirPath) {
    auto page = page_file("/index.html");
    ASSERT_TRUE(page);
    EXPECT_EQ(page->type, "text/html");
    EXPECT_THAT(page->content, HasSubstr("/page.js"));
    EXPECT_THAT(page->content, EndsWith("</html>\n"));
    EXPECT_TRUE(page_file("/page.js"));

    for (auto view : {"/", "/profiles", "/a.b/profiles"}) EXPECT_EQ(page_file(view)->content, page->content);
    // These have a dot in the last segment, so they are matched exactly, leading slash included.
    for (auto missing : {"/missing.js", "page.js", "/../page.js"})
        EXPECT_FALSE(page_file(missing)) << missing;
}

}  // namespace
}  // namespace tolmo
