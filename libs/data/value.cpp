/*
 * Implements the shared trees behind Value, List and Mapping. A handle points to a counted node,
 * and copying the handle only raises the count. Changes go through List::edit, Mapping::own or
 * Value::edit_untagged, which first replace a node that others hold too by a copy of that one
 * level, whose children stay shared. A mapping keeps its entries in a vector and beside it an
 * index of positions, which has to follow each change of that vector. Equality and hash must
 * agree, since keys are looked up by both.
 */
#include "data/value.h"

#include <cmath>

#include "base/work_limit.h"
#include "data/hash.h"
#include "data/position_index.h"

namespace tolmo {

namespace {

using Count = std::atomic<std::uint32_t>;

// Relaxed is enough: the caller already has a handle, so the count can't reach zero meanwhile.
void retain(Count& count) { count.fetch_add(1, std::memory_order_relaxed); }
// True for the last handle, whose owner must then delete the node. The ordering makes what other
// threads did with the node happen before that.
bool release(Count& count) { return count.fetch_sub(1, std::memory_order_acq_rel) == 1; }
// Only the thread that holds the only handle could make another.
bool is_only(Count const& count) { return count.load(std::memory_order_acquire) == 1; }

}  // namespace

// Lists

struct List::Node {
    Count count = 1;
    std::vector<Value> items;
};

List::List(std::vector<Value> items) : node_(items.empty() ? nullptr : new Node{.items = std::move(items)}) {}
List::List(List const& other) noexcept : node_(other.node_) {
    if (node_) retain(node_->count);
}
List::~List() {
    if (node_ && release(node_->count)) delete node_;
}

std::size_t List::size() const { return node_ ? node_->items.size() : 0; }
Value const* List::begin() const { return node_ ? node_->items.data() : nullptr; }
Value const* List::end() const { return begin() + size(); }
// The position must be below size(); an empty list may have no node at all.
Value const& List::operator[](std::size_t position) const { return node_->items[position]; }
void List::append(Value item) { edit().push_back(std::move(item)); }

// The assignment gives back this handle's count on the old node, which the other handles keep.
// Pointers taken from this list earlier still lead to the old items.
std::vector<Value>& List::edit() {
    if (node_ && !is_only(node_->count)) {
        spend_work(node_->items.size() / 8);
        *this = List(node_->items);
    }
    if (!node_) node_ = new Node;  // the copy of an empty list has none either
    return node_->items;
}

// One shared node needs no look inside. That fits the comparison of items, where even NaN equals
// NaN.
bool operator==(List const& a, List const& b) {
    return a.node_ == b.node_ || std::equal(a.begin(), a.end(), b.begin(), b.end());
}

// Mappings

struct Mapping::Node {
    Count count = 1;
    std::vector<Entry> entries;
    PositionIndex index;

    Entry* find(Value const& key) {
        return find([&] { return key.hash(); }, [&](Value const& other) { return other == key; });
    }
    // Searches without building a Value. This works only while Value::hash() gives hash_of() of
    // the plain text for a text key.
    Entry* find(std::string_view key) {
        return find([&] { return hash_of(key); },
                    [&](Value const& other) { return other.text() && other.text()->view() == key; });
    }

    // The index knows positions only and asks here for the hash of the key at one, so entries must
    // hold that key whenever the index is called.
    auto hashes() const {
        return [this](std::size_t position) { return entries[position].key.hash(); };
    }

    // Only for keys that aren't there yet.
    void append(Entry entry) {
        // The entry goes in first, since the index may ask for the hash at the new position.
        entries.push_back(std::move(entry));
        index.grow(entries.size(), hashes());
    }

    void remove(Entry* entry, bool in_order) {
        auto position = static_cast<std::size_t>(entry - entries.data());
        auto last = entries.size() - 1;
        // Closing the gap shifts the position of each later entry, so the index is built anew.
        if (in_order) {
            spend_work(entries.size());
            entries.erase(entries.begin() + static_cast<std::ptrdiff_t>(position));
            return index.rebuild(entries.size(), hashes());
        }
        // The index is changed while both entries still stand in their old places, because their
        // hashes are read from there. With five entries and position 1 to go, the index drops 1,
        // then lists 4 as 1, and only then does the last entry move.
        if (index.is_used()) {
            index.remove(hashes()(position), position);
            if (position != last) index.move(hashes()(last), last, position);
        }
        if (position != last) *entry = std::move(entries.back());
        entries.pop_back();
    }

private:
    // The hash comes as a function so that it is worked out only if the index is in use; otherwise
    // the entries are compared one by one.
    template <class Hash, class Equal>
    Entry* find(Hash hash, Equal equal) {
        spend_work();
        if (index.is_used()) {
            auto found =
                index.find(hash(), [&](std::size_t position) { return equal(entries[position].key); });
            return found ? &entries[*found] : nullptr;
        }
        for (auto& entry : entries)
            if (equal(entry.key)) return &entry;
        return nullptr;
    }
};

// A key given twice keeps its first place and gets the last value.
Mapping::Mapping(std::initializer_list<Entry> entries) {
    for (auto const& entry : entries) set(entry.key, entry.value);
}
Mapping::Mapping(Mapping const& other) noexcept : node_(other.node_) {
    if (node_) retain(node_->count);
}
Mapping::~Mapping() {
    if (node_ && release(node_->count)) delete node_;
}

std::size_t Mapping::size() const { return node_ ? node_->entries.size() : 0; }
Entry const* Mapping::begin() const { return node_ ? node_->entries.data() : nullptr; }
Entry const* Mapping::end() const { return begin() + size(); }

Value const* Mapping::find(std::string_view key) const {
    auto* entry = node_ ? node_->find(key) : nullptr;
    return entry ? &entry->value : nullptr;
}
Value const* Mapping::find_value(Value const& key) const {
    auto* entry = node_ ? node_->find(key) : nullptr;
    return entry ? &entry->value : nullptr;
}

// Stands in for whatever a lookup misses, so that operator[] can return a reference and be chained
// through missing keys.
static Value const null_value;

Value const& Mapping::operator[](std::string_view key) const {
    auto* value = find(key);
    return value ? *value : null_value;
}

// Gives a node that no other handle holds. Positions are the same in the copy, so the index can be
// copied along. After the swap the old node belongs to `copy`, whose end gives back this handle's
// count.
Mapping::Node& Mapping::own() {
    if (!node_) {
        node_ = new Node;
    } else if (!is_only(node_->count)) {
        spend_work(node_->entries.size() / 8);
        Mapping copy;
        copy.node_ = new Node{.entries = node_->entries, .index = node_->index};
        std::swap(node_, copy.node_);
    }
    return *node_;
}

Value& Mapping::edit_or_add(Value key) {
    auto& node = own();
    if (auto* entry = node.find(key)) return entry->value;
    node.append({std::move(key), {}});
    return node.entries.back().value;
}

void Mapping::set(Value key, Value value) { edit_or_add(std::move(key)) = std::move(value); }

// Needs an even number of values and moves them out. From a 1, b 2, a 3 it makes a 3, b 2 and
// returns a. The optional tells a repeated null key from no repeated key.
std::optional<Value> Mapping::fill(std::span<Value> keys_and_values) {
    std::optional<Value> twice;
    if (keys_and_values.empty()) return twice;
    auto& node = own();
    node.entries.reserve(keys_and_values.size() / 2);
    for (std::size_t i = 0; i < keys_and_values.size(); i += 2) {
        auto& key = keys_and_values[i];
        auto& value = keys_and_values[i + 1];
        if (auto* known = node.find(key)) {
            if (!twice) twice = key;
            known->value = std::move(value);
        } else {
            node.append({std::move(key), std::move(value)});
        }
    }
    return twice;
}

Value* Mapping::edit(std::string_view key) {
    // Looking first spares a copy of a shared node when the key is missing. The second search is
    // needed because own() may have put another node in place.
    if (!contains(key)) return nullptr;
    return &own().find(key)->value;
}

// Keys are handed out as const, since changing one would leave the index with a stale hash.
Mapping::Edit Mapping::edit() {
    if (!node_) return {nullptr, nullptr};
    auto& entries = own().entries;
    return {entries.data(), entries.data() + entries.size()};
}

std::optional<Value> Mapping::remove(std::string_view key) { return remove_value(Text(key), false); }
std::optional<Value> Mapping::remove_in_order(std::string_view key) { return remove_value(Text(key), true); }

std::optional<Value> Mapping::remove_value(Value const& key, bool in_order) {
    if (!find_value(key)) return std::nullopt;
    auto& node = own();
    auto* entry = node.find(key);
    // The value is taken out first, because removing overwrites or destroys the entry.
    auto value = std::move(entry->value);
    node.remove(entry, in_order);
    return value;
}

// With equal sizes and unique keys, finding each entry of one mapping in the other is enough; the
// other can't have an extra one.
bool operator==(Mapping const& a, Mapping const& b) {
    if (a.node_ == b.node_) return true;
    if (a.size() != b.size()) return false;
    // Mostly the order is the same too, and then nothing needs to be searched.
    auto* beside = b.begin();
    for (auto const& [key, value] : a) {
        // For x 1, y 2 against y 2, x 1 the neighbours' keys differ, so each key is searched for.
        auto* other = beside->key == key ? &beside->value : b.find(key);
        if (!other || !(*other == value)) return false;
        ++beside;
    }
    return true;
}

// Values

struct Value::Tagged {
    Count count = 1;
    Text tag;  // or the spelling
    Value value;
};

Value Value::tagged(Text tag, Value value) {
    Value result;
    result.raw_.high = word(Type::tagged);
    result.tagged_ = new Tagged{.tag = std::move(tag), .value = std::move(value)};
    return result;
}

// Uses the same node as a tag; only the type byte tells the two apart.
Value Value::spelled(Text spelling, Value number) {
    auto result = tagged(std::move(spelling), std::move(number));
    result.raw_.high = word(Type::spelled);
    return result;
}

// Runs after the copy constructor has copied the raw words, so the node is already reachable from
// here. Lists and mappings without a node have nothing to count.
void Value::retain() const noexcept {
    if (type() == Type::shared_text)
        tolmo::retain(*text_.block());
    else if (type() == Type::tagged || type() == Type::spelled)
        tolmo::retain(tagged_->count);
    else if (type() == Type::list && list_.node_)
        tolmo::retain(list_.node_->count);
    else if (type() == Type::mapping && mapping_.node_)
        tolmo::retain(mapping_.node_->count);
}

// The destructor calls this only from `shared_text` on, which leaves tagged and spelled values for
// the last branch.
void Value::release() noexcept {
    if (type() == Type::shared_text)
        text_.release();
    else if (type() == Type::list)
        list_.~List();
    else if (type() == Type::mapping)
        mapping_.~Mapping();
    else if (tolmo::release(tagged_->count))
        delete tagged_;
}

Value::Kind Value::kind() const {
    switch (type()) {
        case Type::null:
            return Kind::null;
        case Type::boolean:
            return Kind::boolean;
        case Type::integer:
        case Type::big_integer:
            return Kind::integer;
        case Type::real:
            return Kind::real;
        case Type::list:
            return Kind::list;
        case Type::mapping:
            return Kind::mapping;
        case Type::tagged:
            return Kind::tagged;
        case Type::spelled:
            return tagged_->value.kind();
        // Lengths 0 to 15 of inline texts have no names in Type and end up here, together with
        // shared texts.
        default:
            return Kind::text;
    }
}

// Whole numbers beyond 2^53 may be rounded: 2^64 - 1 gives 2^64.
std::optional<double> Value::number() const {
    switch (type()) {
        case Type::integer:
            return static_cast<double>(static_cast<std::int64_t>(raw_.low));
        case Type::big_integer:
            return static_cast<double>(raw_.low);
        case Type::real:
            return std::bit_cast<double>(raw_.low);
        case Type::spelled:
            return tagged_->value.number();
        default:
            return std::nullopt;
    }
}

Text const* Value::spelling() const { return type() == Type::spelled ? &tagged_->tag : nullptr; }
Value const& Value::unspelled() const { return type() == Type::spelled ? tagged_->value : *this; }

Text const* Value::tag() const { return type() == Type::tagged ? &tagged_->tag : nullptr; }
Value const& Value::without_tag() const { return type() == Type::tagged ? tagged_->value : *this; }

Value const& Value::untagged() const {
    auto* value = this;
    while (value->type() == Type::tagged) value = &value->tagged_->value;
    return *value;
}

// Makes each tag node on the way down this value's own. Copying an outer node adds a handle to the
// one below, so that one is then seen as shared and copied too.
Value& Value::edit_untagged() {
    auto* value = this;
    while (value->type() == Type::tagged) {
        if (!is_only(value->tagged_->count)) *value = tagged(value->tagged_->tag, value->tagged_->value);
        value = &value->tagged_->value;
    }
    return *value;
}

Value const& Value::operator[](std::string_view key) const {
    auto* mapping = this->mapping();
    return mapping ? (*mapping)[key] : null_value;
}

// operator== has already compared the raw words and ruled out inline texts. Nulls, booleans and
// integers that get here therefore differ, which is why the default is false.
bool Value::is_equal(Value const& a, Value const& b) {
    if (a.type() != b.type()) return false;
    switch (a.type()) {
        case Type::shared_text:
            return a.text_ == b.text_;
        case Type::list:
            return a.list_ == b.list_;
        case Type::mapping:
            return a.mapping_ == b.mapping_;
        case Type::tagged:
        case Type::spelled:
            return a.tagged_->tag == b.tagged_->tag && a.tagged_->value == b.tagged_->value;
        case Type::real: {
            auto x = *a.number(), y = *b.number();
            // Zeros of either sign are equal though their bits differ, and NaN equals NaN, so that
            // it can be found again as a key.
            return x == y || (std::isnan(x) && std::isnan(y));
        }
        default:
            return false;
    }
}

std::size_t Value::hash() const {
    auto start = hash_seed ^ word(type());
    switch (type()) {
        case Type::list:
            for (auto const& item : list_) start = mix(start ^ item.hash(), hash_seed);
            return start;
        case Type::mapping: {
            std::size_t sum = 0;
            // A sum doesn't depend on the order of the entries, just as equality doesn't.
            for (auto const& [key, value] : mapping_) sum += mix(key.hash(), value.hash() ^ hash_seed);
            return mix(start, sum);
        }
        case Type::tagged:
        case Type::spelled:
            return mix(hash_of(tagged_->tag), tagged_->value.hash() ^ start);
        case Type::real: {
            auto number = *this->number();
            // Follows equality: one hash for all NaNs, and one for both zeros.
            return mix(start, std::isnan(number)
                                  ? 1
                                  : std::bit_cast<std::uint64_t>(number + 0.0));  // -0.0 + 0.0 is 0.0
        }
        default:
            // Texts leave out `start`, so that a lookup by string_view arrives at the same hash.
            return is_text() ? hash_of(text_) : mix(start, raw_.low ^ 0x9e3779b97f4a7c15);
    }
}

// Goes down through lists and mappings by itself and leaves other pairs to ==. Equal begin
// pointers mean one shared node or two mappings or lists without any, and end the descent early.
bool same_in_order(Value const& a, Value const& b) {
    if (a.list() && b.list())
        return a.list()->size() == b.list()->size() &&
               (a.list()->begin() == b.list()->begin() ||
                std::ranges::equal(*a.list(), *b.list(), same_in_order));
    if (!a.mapping() || !b.mapping()) return a == b;
    return a.mapping()->size() == b.mapping()->size() &&
           (a.mapping()->begin() == b.mapping()->begin() ||
            std::ranges::equal(*a.mapping(), *b.mapping(), [](Entry const& a, Entry const& b) {
                return a.key == b.key && same_in_order(a.value, b.value);
            }));
}

}  // namespace tolmo
