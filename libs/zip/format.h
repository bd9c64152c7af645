// What reader and writer both know of the ZIP format. All its numbers are little-endian.
#pragma once

#include <cstdint>
#include <string_view>

#include <zlib.h>

namespace tolmo::zip {

inline constexpr std::string_view local_header_mark = "PK\3\4";
inline constexpr std::string_view central_header_mark = "PK\1\2";
inline constexpr std::string_view end_record_mark = "PK\5\6";

inline constexpr std::uint8_t made_on_unix = 3;  // the upper half of the external attributes is a file mode
// In a 32-bit field: the value stands in a ZIP64 record.
inline constexpr std::uint32_t see_zip64 = 0xFFFFFFFF;

inline std::uint32_t update_crc(std::uint32_t crc, std::string_view bytes) {
    if (bytes.empty()) return crc;
    return crc32_z(crc, reinterpret_cast<Bytef const*>(bytes.data()), bytes.size());
}

}  // namespace tolmo::zip
