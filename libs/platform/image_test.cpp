#include "platform/image.h"

#include <gtest/gtest.h>

#include "base/base64.h"

namespace tolmo {
namespace {

using namespace std::string_literals;

// A red pixel beside a blue one.
std::string const pictures[] = {
    *from_base64("iVBORw0KGgoAAAANSUhEUgAAAAIAAAABCAIAAAB7QOjdAAAADUlEQVR42mP4zwAE/wEHAAH/"
                 "PX2MSQAAAABJRU5ErkJggg=="),  // PNG
    *from_base64(
        "Qk0+AAAAAAAAADYAAAAoAAAAAgAAAAEAAAABABgAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAD//wAAAAA="),  // BMP
    *from_base64("AAABAAEAAgEAAAEAIABGAAAAFgAAAIlQTkcNChoKAAAADUlIRFIAAAACAAAAAQgCAAAAe0Do3QAAAA1JREFUeNpj+"
                 "M8ABP8BBwAB/z19jEkAAAAASUVORK5CYII="),  // ICO of a PNG
    *from_base64("AAABAAEAAgEAAAEAIAA0AAAAFgAAACgAAAACAAAAAgAAAAEAIAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAP///"
                 "wAA/wAAAAA="),  // ICO of a bitmap
};

TEST(Image, ComesFromPngBmpAndIco) {
    for (auto const& bytes : pictures) {
        auto image = decode_image(bytes);
        ASSERT_TRUE(image) << to_base64(bytes) << ": " << image.failure().full();
        EXPECT_EQ(std::pair(image->width, image->height), std::pair(2, 1));
        EXPECT_EQ(image->rgba, "\xFF\0\0\xFF\0\0\xFF\xFF"s);
    }
}

TEST(Image, IsRefusedIfBrokenHugeOrOfAnotherFormat) {
    for (auto const& bytes : pictures)
        for (std::size_t size = 0; size < 30; ++size)
            EXPECT_FALSE(decode_image(bytes.substr(0, size))) << size;
    EXPECT_FALSE(decode_image("P1 1 1 0\n")) << "the library could read this";
    auto const wide = *from_base64(
        "iVBORw0KGgoAAAANSUhEUgAAE4gAAAABCAIAAAC9c9PfAAAAJUlEQVR42u3BgQAAAADDoPlTX+"
        "EAVQEAAAAAAAAAAAAAAAAAwGE6mQABHUvgiAAAAABJRU5ErkJggg==");
    EXPECT_EQ(decode_image(wide).failure().message(), "the image is larger than 4096 x 4096 pixels");
}

}  // namespace
}  // namespace tolmo
