/*
 * Hashes texts and manages the counted memory that long ones lie in. A single long text gets a
 * block of its own, while a pool block starts with 4000 counts, hands one to each text cut from it
 * and gives back the rest on closing. Whoever gives back the last count frees the block.
 */
#include "data/text.h"

#include <new>
#include <random>
#include <stdexcept>

#include "data/hash.h"
#include "data/text_pool.h"

namespace tolmo {

std::uint64_t hash_seed;

// Before anything that another file creates at start.
[[gnu::constructor(101)]] static void choose_hash_seed() {
    hash_seed = std::random_device()() | std::uint64_t{std::random_device()()} << 32 | 1;
}

std::size_t hash_of(std::string_view text) {
    // The length goes in first because the tail is padded with zeros: without it, "a" and "a" plus
    // a zero byte would hash alike.
    auto hash = hash_seed ^ text.size();
    std::uint64_t eight;
    for (; text.size() >= sizeof eight; text.remove_prefix(sizeof eight)) {
        std::memcpy(&eight, text.data(), sizeof eight);
        hash = mix(hash ^ eight, 0x9e3779b97f4a7c15);
    }
    eight = 0;
    if (!text.empty()) std::memcpy(&eight, text.data(), text.size());
    return mix(hash ^ eight, hash_seed);
}

void Text::share(std::string_view text) {
    if (text.size() > UINT32_MAX) throw std::length_error("a text of more than 4 GiB");
    auto* memory = static_cast<char*>(::operator new(sizeof(Count) + text.size()));
    auto* count = new (memory) Count(1);
    std::memcpy(memory + sizeof(Count), text.data(), text.size());
    *this = Text(count, memory + sizeof(Count), text.size());
}

void Text::release() noexcept {
    if (block()->fetch_sub(1, std::memory_order_acq_rel) == 1) ::operator delete(block());
}

void TextPool::open() {
    close();
    auto* memory = static_cast<char*>(::operator new(size));
    // Texts cut from a block have at least 16 bytes, so 4000 counts can't run out.
    spare_ = size;
    block_ = new (memory) Text::Count(spare_);
    next_ = memory + sizeof(Text::Count);
    end_ = memory + size;
}

void TextPool::close() {
    if (block_ && block_->fetch_sub(spare_, std::memory_order_acq_rel) == spare_) ::operator delete(block_);
}

}  // namespace tolmo
