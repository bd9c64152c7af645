// Unpacks a gzip file that is in memory.
//
//     if (zip::looks_like_gzip(package)) TRY(zip::gunzip(package, sink));
//
// The checksum is at the end, so the bytes must not be trusted before the call has succeeded. The sink has to
// bound how much it takes.
#pragma once

#include "base/file_writing.h"

namespace tolmo::zip {

bool looks_like_gzip(std::string_view bytes);
Result<> gunzip(std::string_view bytes, ByteSink const& sink);

}  // namespace tolmo::zip
