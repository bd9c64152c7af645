/*
 * Decodes the same two pixels from several formats, and draws pictures through the helper program
 * to check their size and content. The drawn PNG goes back through decode_image(), so those tests
 * cover both ways. The refusals use cut, oversized, foreign and costly input.
 */
#include "platform/image.h"

#include <gmock/gmock.h>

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
        // Red and blue, each with full alpha, make eight bytes. The suffix keeps the zeros among
        // them, where a C string would end.
        EXPECT_EQ(image->rgba, "\xFF\0\0\xFF\0\0\xFF\xFF"s);
    }
}

TEST(Image, IsRefusedIfBrokenHugeOrOfAnotherFormat) {
    // Cuts each picture at every length from 0 to 29, through signatures, headers and the icon
    // directory. None is complete by then, so each must fail without reading past the end.
    for (auto const& bytes : pictures)
        for (std::size_t size = 0; size < 30; ++size)
            EXPECT_FALSE(decode_image(bytes.substr(0, size))) << size;
    EXPECT_FALSE(decode_image("P1 1 1 0\n")) << "the library could read this";
    auto const wide = *from_base64(
        "iVBORw0KGgoAAAANSUhEUgAAE4gAAAABCAIAAAC9c9PfAAAAJUlEQVR42u3BgQAAAADDoPlTX+"
        "EAVQEAAAAAAAAAAAAAAAAAwGE6mQABHUvgiAAAAABJRU5ErkJggg==");
    // The exact message shows that the size was the reason, not an error of the decoder.
    EXPECT_EQ(decode_image(wide).failure().message(), "the image is larger than 4096 x 4096 pixels");
}

TEST(Image, IsDrawnSmallWhateverItsOwnSize) {
    std::string const huge =
        "<?xml version='1.0'?><svg xmlns='http://www.w3.org/2000/svg' width='30000' height='15000'>"
        "<path d='M0 0h30000v15000H0z' fill='red'/></svg>";
    for (auto const& bytes : {pictures[0], pictures[1], pictures[2], pictures[3], huge}) {
        // With both bounds at 48 the longer side becomes 48: 2 x 1 grows 24 times and 30000 x
        // 15000 shrinks 625 times, both to 48 x 24.
        auto const png = draw_picture(bytes, 48, 48, Wait());
        ASSERT_TRUE(png) << png.failure().full();
        auto const drawn = decode_image(*png);
        EXPECT_EQ(std::pair(drawn->width, drawn->height), std::pair(48, 24));
        EXPECT_THAT(drawn->rgba, testing::StartsWith("\xFF\0\0\xFF"s));
    }
}

TEST(Image, ShowsLetters) {
    auto const png = draw_picture(
        "<svg xmlns='http://www.w3.org/2000/svg' width='48' height='48'><text y='40' "
        "font-size='40'>HK</text></svg>",
        48, 48, Wait());
    ASSERT_TRUE(png) << png.failure().full();
    // Letters are black unless told otherwise, and the ground is transparent. An opaque black
    // pixel therefore shows that a font was found and drawn.
    EXPECT_THAT(decode_image(*png)->rgba, testing::HasSubstr("\0\0\0\xFF"s));
}

TEST(Image, IsNotDrawnIfItAsksForTooMuch) {
    std::string nested =
        "<svg xmlns='http://www.w3.org/2000/svg' xmlns:xlink='http://www.w3.org/1999/xlink'>"
        "<rect id='a0' width='4' height='4'/>";
    // Each group uses the one before it ten times, so the eleventh asks for 10^11 rectangles from
    // a short text.
    for (int i = 1; i < 12; ++i) {
        nested += fmt::format("<g id='a{}'>", i);
        for (int copy = 0; copy < 10; ++copy) nested += fmt::format("<use xlink:href='#a{}'/>", i - 1);
        nested += "</g>";
    }
    auto const in_file =
        "<svg xmlns='http://www.w3.org/2000/svg'><!DOCTYPE x [<!ENTITY a SYSTEM "
        "'file:///etc/passwd'>]>&a;</svg>";
    // The last two match no signature and reach the helper as SVG, which must refuse them too.
    for (auto const& bytes : {nested + "</svg>", std::string(in_file), std::string("text"), std::string()})
        EXPECT_FALSE(draw_picture(bytes, 48, 48, Wait())) << bytes.substr(0, 100);
}

}  // namespace
}  // namespace tolmo
