/*
 * Decides whether the core can work with a database of addresses, and builds an empty one that it
 * accepts. look_at_geo_database finds the description behind the last mark, has Records read it,
 * and computes from it where the tree ends and the records begin. Then it goes through all nodes
 * in file order, reads the record at each new place once and compares its form with what the kind
 * of database requires. Records turns bytes into a Value, or into nothing at the first fault,
 * within limits on nesting and on the work for one record.
 */
#include "core/validate/geo_database.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <optional>
#include <vector>

#include "base/work_limit.h"
#include "data/value.h"

namespace tolmo {

namespace {

constexpr std::string_view mark = "\xAB\xCD\xEFMaxMind.com";
// Places in the tree count these bytes too: with 100 nodes, the first record has the place 116.
constexpr std::size_t gap_before_records = 16;
constexpr std::size_t longest_record = 1 << 20;  // in bytes and values
constexpr int most_levels = 16;                  // of values in each other; the usual databases have four

// The bytes 1 and 2 give 258, and no bytes give 0. The type unsigned char matters: where char is
// signed, a byte such as 0xFF would turn into -1 and set all higher bits. Callers pass at most
// eight bytes, as more would push out the first ones.
std::uint64_t big_endian(std::string_view bytes) {
    std::uint64_t number = 0;
    for (unsigned char const byte : bytes) number = number << 8 | byte;
    return number;
}

// Each value begins with its type and size. A pointer stands for the value at another place.
class Records {
public:
    // Keeps a view and no copy, so the file's bytes must outlive this object.
    explicit Records(std::string_view bytes) : bytes_(bytes) {}

    std::size_t size() const { return bytes_.size(); }

    // Each call starts with a full allowance, so one record can't use up that of the next. What
    // was used is passed on to spend_work, also if the record turned out to be damaged.
    std::optional<Value> at(std::size_t place) {
        place_ = place;
        record_left_ = longest_record;
        auto record = read(0);
        spend_work(longest_record - record_left_);
        return record;
    }

private:
    // The numbers are those in the file. Up to 7 they fit into the three highest bits of the first
    // byte; higher ones come from a second byte, to which 7 is added.
    enum Type : std::uint8_t {
        pointer = 1,
        text,
        real,
        bytes,
        uint16,
        uint32,
        map,
        int32,
        uint64,
        uint128,
        array,
        boolean = 14,
        single,
    };

    std::optional<std::string_view> take(std::size_t size) {
        // Each call costs one more than its size, so that empty values use up the allowance too.
        // The place is compared first, since the subtraction after it would wrap around for a
        // place beyond the end.
        if (size >= record_left_ || place_ > bytes_.size() || size > bytes_.size() - place_)
            return std::nullopt;
        record_left_ -= 1 + size;
        auto const taken = bytes_.substr(place_, size);
        place_ += size;
        return taken;
    }
    std::optional<std::uint64_t> take_number(std::size_t size) {
        auto const taken = take(size);
        return taken ? std::optional(big_endian(*taken)) : std::nullopt;
    }

    // The first byte has the type in its three highest bits and the size in the other five: 0x42
    // is a text of two bytes. A pointer has to be sorted out before the size is worked out, since
    // its low bits mean something else.
    std::optional<Value> read(int level) {
        auto const head = take_number(1);
        if (!head || level > most_levels) return std::nullopt;
        auto const low = *head & 31;
        auto type = *head >> 5;
        if (type == pointer) return read_pointed(low, level);
        if (type == 0) type = take_number(1).value_or(0) + 7;
        std::uint64_t size = low;
        // From 29 on, the low bits tell how many more bytes hold the size: 29 followed by a byte
        // of 10 means 39. The offsets continue where the shorter form ends, as 29 + 255 is 284 and
        // the next one starts at 285.
        if (low > 28) {
            constexpr std::uint64_t offsets[] = {29, 285, 65821};
            auto const more = take_number(low - 28);
            if (!more) return std::nullopt;
            size = offsets[low - 29] + *more;
        }
        return read_content(type, size, level);
    }

    // Two of the low bits give the number of further bytes, less one; the other three are the
    // highest bits of the place. The bytes 0x21 and 5 lead to 256 + 5 = 261. With four further
    // bytes the three bits don't count.
    std::optional<Value> read_pointed(std::uint64_t low, int level) {
        constexpr std::uint64_t offsets[] = {0, 2048, 526336, 0};
        auto const length = low >> 3;
        auto const rest = take_number(length + 1);
        if (!rest) return std::nullopt;
        auto const high = length == 3 ? 0 : (low & 7) << (8 * (length + 1));
        // Reading goes on behind the pointer afterwards, not behind the value it stands for, so
        // the place is kept and put back below.
        auto const after = std::exchange(place_, high + *rest + offsets[length]);
        bool const is_pointer =
            place_ < bytes_.size() && static_cast<unsigned char>(bytes_[place_]) >> 5 == pointer;
        // A pointer to a pointer is refused, which also ends one that leads to itself. A list that
        // holds a pointer to itself runs into most_levels instead.
        auto value = is_pointer ? std::nullopt : read(level + 1);
        place_ = after;
        return value;
    }

    // What size means depends on the type: pairs in a map, items in an array, the value itself for
    // a boolean, otherwise bytes.
    std::optional<Value> read_content(std::uint64_t type, std::uint64_t size, int level) {
        switch (type) {
            case map:
                return read_map(size, level);
            case array:
                return read_array(size, level);
            case boolean:
                return size < 2 ? std::optional<Value>(size == 1) : std::nullopt;
            case text:
                if (auto const content = take(size)) return Value(*content);
                return std::nullopt;
            case uint16:
                return read_number(size, 2);
            case uint32:
            case int32:
                return read_number(size, 4);
            case uint64:
                return read_number(size, 8);
            case real:
            case single:
                // The checks need just the form of a record, so 0.0 stands for whatever number was
                // there.
                return size == (type == real ? 8 : 4) && take(size) ? std::optional<Value>(0.0)
                                                                    : std::nullopt;
            default:  // such as a whole number of 16 bytes, which none of these databases has
                return std::nullopt;
        }
    }

    // Numbers may be stored in fewer bytes than their type allows, down to none for 0.
    std::optional<Value> read_number(std::uint64_t size, std::size_t most_bytes) {
        auto const number = size <= most_bytes ? take_number(size) : std::nullopt;
        return number ? std::optional<Value>(*number) : std::nullopt;
    }

    std::optional<Value> read_map(std::uint64_t size, int level) {
        Mapping mapping;
        for (; size > 0; --size) {
            auto const key = read(level + 1);
            // A key that is no text ends the reading before its value is touched.
            auto value = key && key->text() ? read(level + 1) : std::nullopt;
            if (!value) return std::nullopt;
            mapping.set(*key, *std::move(value));
        }
        return mapping;
    }

    std::optional<Value> read_array(std::uint64_t size, int level) {
        // No memory is reserved for the size, which is a mere claim of the file and may be in the
        // millions. The list grows by items that were really read.
        std::vector<Value> items;
        for (; size > 0; --size) {
            auto item = read(level + 1);
            if (!item) return std::nullopt;
            items.push_back(*std::move(item));
        }
        return List(std::move(items));
    }

    std::string_view const bytes_;
    // What at() has left to spend on the current record, in bytes and values.
    std::size_t record_left_ = 0;
    // Counted from the start of bytes_, as are the places in pointers.
    std::size_t place_ = 0;
};

bool is_text(Value const& value) { return value.text() != nullptr; }
bool are_texts(Value const& value) { return value.list() && std::ranges::all_of(*value.list(), is_text); }

// The core refuses a description of another form, and then ends.
bool is_description(Value const& about) {
    auto const* names = about["description"].mapping();
    auto const is_number = [&](std::string_view key) {
        return about[key].integer<std::uint64_t>().has_value();
    };
    constexpr std::string_view numbers[] = {"binary_format_major_version", "binary_format_minor_version",
                                            "build_epoch", "ip_version"};
    // The number of nodes and the size of their places are checked by the caller.
    return is_text(about["database_type"]) && are_texts(about["languages"]) && names &&
           std::ranges::all_of(*names, [](Entry const& entry) { return is_text(entry.value); }) &&
           std::ranges::all_of(numbers, is_number);
}

// The core reads each kind in another way.
bool is_expected(Value const& record, Value const& kind) {
    if (kind == Value("sing-geoip")) return is_text(record);
    if (kind == Value("Meta-geoip0")) return is_text(record) || are_texts(record);
    // Of this one, the core ends with the first address that has no record, such as one of the local network.
    if (kind == Value("ipinfo generic_asn_free.mmdb")) return false;
    return record.mapping() != nullptr;
}

// Addresses are looked up in a binary tree, from the file's beginning on. Each node has two places, of another node or of a
// record, in 24, 28 or 32 bits each. Of 28, the byte in the middle has the first four bits of both.
std::uint32_t place_in_node(std::string_view file, std::size_t node, std::uint32_t bits, bool is_right) {
    // A node has bits / 4 bytes: 6, 7 or 8. Four bytes are read at once, which for the right place
    // of 24 bits goes one byte past the node; behind the last node, the gap before the records
    // makes room for that. The highest byte comes first in the file, hence the swap on a
    // little-endian machine.
    auto const from = [&](std::size_t offset) {
        std::uint32_t number = 0;
        std::memcpy(&number, file.data() + node * bits / 4 + offset, sizeof number);
        return std::byteswap(number);
    };
    if (bits == 32) return from(is_right ? 4 : 0);
    if (bits == 24) return from(is_right ? 3 : 0) >> 8;
    // For the bytes 0, 0, 5, 0x10, 0, 0, 7, the left place is 5 with the 1 on top, 0x1000005, and
    // the right one is 7.
    auto const left = from(0);
    return is_right ? from(3) & 0x0FFF'FFFF : left >> 8 | (left & 0xF0) << 20;
}

}  // namespace

std::string empty_geo_database(std::string_view kind) {
    using namespace std::string_view_literals;
    // A kind may have 28 bytes at most, since its length goes into five bits where 29 and more
    // announce further bytes. Some literals are split because an escape such as \x5B would take
    // the b of the next word as another digit. The suffix sv keeps the zero bytes, at which a
    // plain C string would end.
    return fmt::format("{}{}{}{}{}{}",
                       "\0\0\1\0\0\1"sv,  // one node, and their number as both of its places
                       std::string(gap_before_records, '\0'), mark,
                       "\xE9\x5B"
                       "binary_format_major_version\xA1\2\x5B"
                       "binary_format_minor_version\xA0"
                       "\x4B"
                       "build_epoch\0\2\x4B"
                       "description\xE0\x4A"
                       "ip_version\xA1\6\x49"
                       "languages\0\4"
                       "\x4A"
                       "node_count\xC1\1\x4B"
                       "record_size\xA1\x18\x4D"
                       "database_type"sv,
                       static_cast<char>(0x40 + kind.size()), kind);
}

GeoDataState look_at_geo_database(std::string_view file) {
    using enum GeoDataState;
    // The last one counts, as the same bytes could also occur in the data before it.
    auto const end = file.rfind(mark);
    if (end == file.npos) return Damaged;
    auto const about = Records(file.substr(end + mark.size())).at(0).value_or(Value());
    auto const nodes = about["node_count"].integer<std::uint32_t>().value_or(0);
    auto const bits = about["record_size"].integer<std::uint32_t>().value_or(0);
    // Means something only once bits is known to be 24, 28 or 32, which the condition below checks
    // before it uses this size. One node of 24 bits takes 6 bytes, so the mark can't come before
    // byte 22.
    auto const tree_size = std::size_t(nodes) * bits / 4;
    if (!is_description(about) || nodes == 0 || (bits != 24 && bits != 28 && bits != 32) ||
        tree_size + gap_before_records > end)
        return Damaged;

    Records records(file.substr(0, end).substr(tree_size + gap_before_records));
    // One flag for each byte at which a record could begin. Many networks share a record, and
    // reading it again for each would multiply the time.
    std::vector<bool> seen(records.size());
    bool has_records = false;
    // Nodes may lead back to each other: the core follows no more of them than an address has bits.
    for (std::size_t node = 0; node < nodes; ++node)
        for (bool const is_right : {false, true}) {
            std::size_t const place = place_in_node(file, node, bits, is_right);
            if (place == 0) return Damaged;  // no node leads back to the first one
            if (place <= nodes) continue;    // which stands for none if it is their number
            // Wraps around for a place within the gap, so the next line must refuse that before
            // the number is used.
            auto const record = place - nodes - gap_before_records;
            if (place < nodes + gap_before_records || record >= seen.size()) return Damaged;
            if (seen[record]) continue;
            seen[record] = has_records = true;
            auto const value = records.at(record);
            if (!value || !is_expected(*value, about["database_type"])) return Damaged;
        }
    return has_records ? Usable : Empty;
}

}  // namespace tolmo
