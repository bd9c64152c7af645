/*
 * Recognizes pictures by their first bytes and turns them into RGBA pixels or a PNG of limited
 * size. decode_image() accepts three formats and decodes them in this process with a named
 * gdk-pixbuf decoder. draw_picture() accepts more and passes the bytes to a helper program with
 * limits on time and memory. Both start from picture_in(), whose result only points into the
 * caller's bytes.
 */
#include "platform/image.h"

#include <cstdint>
#include <memory>

#include <gdk-pixbuf/gdk-pixbuf.h>

#include "base/little_endian.h"
#include "base/white_space.h"
#include "platform/child.h"

namespace tolmo {

namespace {

using namespace std::chrono_literals;
using namespace std::string_view_literals;

constexpr auto png_signature = "\x89PNG\r\n\x1A\n"sv;

struct Unref {
    void operator()(void* object) const { g_object_unref(object); }
};

// Takes over the error and frees it once its message is in the failure. It may be null, when the
// loader reported nothing but has no picture.
Failure take_failure(GError* error) {
    auto failure = fail("failed to decode the image: {}", error ? error->message : "it is incomplete");
    g_clear_error(&error);
    return failure;
}

Image copy_pixels(GdkPixbuf* picture) {
    // Makes a new picture with four bytes a pixel, even if the old one has alpha; no colour is
    // made transparent.
    std::unique_ptr<GdkPixbuf, Unref> const rgba(gdk_pixbuf_add_alpha(picture, false, 0, 0, 0));
    if (!rgba) throw std::bad_alloc();
    Image image{gdk_pixbuf_get_width(rgba.get()), gdk_pixbuf_get_height(rgba.get()), {}};
    auto const* row = reinterpret_cast<char const*>(gdk_pixbuf_read_pixels(rgba.get()));
    // A row in memory may be longer than its pixels, so each is copied by itself.
    for (int y = 0; y < image.height; ++y, row += gdk_pixbuf_get_rowstride(rgba.get()))
        image.rgba.append(row, 4 * image.width);
    return image;
}

// With the type named, none of the library's many other decoders sees the bytes.
Result<Image> decode_as(char const* type, std::string_view bytes) {
    GError* error = nullptr;
    std::unique_ptr<GdkPixbufLoader, Unref> const loader(gdk_pixbuf_loader_new_with_type(type, &error));
    if (!loader) return take_failure(error);
    bool is_too_large = false;
    // Called once the header has told the size, before the pixels are decoded. One side over the
    // limit is enough: 5000 x 1 is refused, 4096 x 4096 is not.
    auto on_size = [](GdkPixbufLoader* loader, int width, int height, bool* is_too_large) {
        *is_too_large = width > largest_image_side || height > largest_image_side;
        if (*is_too_large) gdk_pixbuf_loader_set_size(loader, 0, 0);  // makes the decoder stop
    };
    // The plus turns the lambda into a plain function pointer, which the C callback needs.
    g_signal_connect(loader.get(), "size-prepared", G_CALLBACK(+on_size), &is_too_large);
    // A failed write closes the loader.
    bool const is_read = gdk_pixbuf_loader_write(loader.get(), reinterpret_cast<guchar const*>(bytes.data()),
                                                 bytes.size(), &error) &&
                         gdk_pixbuf_loader_close(loader.get(), &error);
    // Asked before `is_read`, since stopping the decoder can look like a broken file and would
    // give a misleading message.
    if (is_too_large) {
        g_clear_error(&error);
        return fail("the image is larger than {0} x {0} pixels", largest_image_side);
    }
    // The picture belongs to the loader, so its pixels are copied before that is released.
    auto* picture = is_read ? gdk_pixbuf_loader_get_pixbuf(loader.get()) : nullptr;
    if (!picture) return take_failure(error);
    return copy_pixels(picture);
}

// The bytes of the widest picture in an ICO file; empty if the file's directory is broken.
std::string_view largest_icon_entry(std::string_view file) {
    constexpr std::size_t header_size = 6, entry_size = 16;
    // The caller has matched four bytes, so substr() can't throw here. Two entries need a file of
    // at least 6 + 2 * 16 = 38 bytes.
    std::size_t const count = little_endian(file.substr(4, 2));
    if (file.size() < header_size + count * entry_size) return {};
    std::string_view largest;
    std::uint32_t largest_width = 0;
    for (std::size_t i = 0; i < count; ++i) {
        auto const entry = file.substr(header_size + i * entry_size, entry_size);
        // The width has a single byte, in which 0 stands for 256.
        auto const width = entry[0] ? little_endian(entry.substr(0, 1)) : 256;
        auto const offset = little_endian(entry.substr(12, 4));
        // Of equally wide entries the first stays. An offset beyond the end is skipped, as
        // substr() would throw; a length beyond it is merely cut.
        if (width <= largest_width || offset >= file.size()) continue;
        largest = file.substr(offset, little_endian(entry.substr(8, 4)));
        largest_width = width;
    }
    return largest;
}

struct Encoded {
    char const* type = nullptr;  // none: of another format
    std::string_view bytes;
};

Encoded picture_in(std::string_view file) {
    if (file.starts_with(png_signature)) return {"png", file};
    if (file.starts_with("BM")) return {"bmp", file};
    // The suffix keeps the zero bytes. A plain C string would end at the first one, and every file
    // starts with an empty string.
    if (!file.starts_with("\0\0\1\0"sv)) return {};
    // The library's ICO decoder can't read the PNG entries that most icons consist of today.
    auto const entry = largest_icon_entry(file);
    // A PNG entry is decoded alone. For a bitmap entry or a broken directory the ICO decoder gets
    // the whole file.
    return entry.starts_with(png_signature) ? Encoded{"png", entry} : Encoded{"ico", file};
}

Encoded outside_picture_in(std::string_view file) {
    if (auto const known = picture_in(file); known.type) return known;
    if (file.starts_with("\xFF\xD8")) return {"jpeg", file};
    if (file.starts_with("GIF8")) return {"gif", file};
    if (file.starts_with("RIFF")) return {"webp", file};
    // SVG has no fixed first bytes, so whatever is unknown, even an empty file, is tried as one.
    return {"svg", file};
}

}  // namespace

Result<Image> decode_image(std::string_view bytes) {
    auto const [type, picture] = picture_in(bytes);
    if (!type) return fail("the image is no PNG, BMP or ICO file");
    return decode_as(type, picture);
}

Result<std::string> draw_picture(std::string_view bytes, int least, int most, Wait const& wait) {
    auto const [type, picture] = outside_picture_in(bytes);
    // The memory limit is 96 * 1,048,576 = 100,663,296 bytes. The time on the clock is bounded
    // apart from the processor time, since a process can also hang without computing.
    auto drawn = TRY(run_program({.path = TRY(sibling_program("brask-tolmo-picture")),
                                  .arguments = {type, std::to_string(least), std::to_string(most)},
                                  .knows_our_environment = false,
                                  .folder = "/",
                                  .input = std::string(picture),
                                  .limits = {.processor_time = 2s, .memory = 96 << 20}},
                                 Wait(wait, 10s)));
    // An absent code also differs from 0, so a helper that ended without one counts as failed.
    if (drawn.code != 0) return fail("the picture can't be drawn: {}", trimmed(drawn.err));
    return std::move(drawn.out);
}

}  // namespace tolmo
