// Pictures in the formats PNG, BMP and ICO, which may come from anywhere.
//
//     auto image = TRY(decode_image(TRY(read_bytes(file))));
#pragma once

#include <string>
#include <string_view>

#include "base/failure.h"
#include "base/wait.h"

namespace tolmo {

struct Image {
    int width = 0;
    int height = 0;
    std::string rgba;  // four bytes a pixel, row by row from the top; alpha is not premultiplied
};

inline constexpr int largest_image_side = 4096;

// The content tells the format. Of an ICO file's pictures this returns the largest. Fails for any other
// format, and for a picture beyond `largest_image_side` before its pixels are read.
Result<Image> decode_image(std::string_view bytes);

// The picture as a PNG. If its longer side has fewer pixels than `least` or more than `most`, it is drawn larger or smaller.
// Besides those formats it may be an SVG, or whatever else the desktop can decode. That happens in a process of its own,
// since a small file can ask for any amount of memory and time; this picture then fails. Each call can take some 100 MB
// for a moment, so don't make many at once.
Result<std::string> draw_picture(std::string_view bytes, int least, int most, Wait const& wait);

}  // namespace tolmo
