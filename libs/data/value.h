// Value: one tree for YAML, JSON and scripts.
//
//     Value config = TRY(read_yaml(text));
//     Mapping* root = config.mapping();                              // null when it is something else
//     if (root->find("proxies")) …                                   // Value const*, null when missing
//     if ((*root)["dns"]["enable"] == true) …                        // what is missing reads as null
//     root->set("mode", "rule");                                     // in place, or a new last entry
//     for (auto const& [key, value] : *root) …
//
// Copies are cheap, however large the tree: they share their nodes until one of them is changed.
// What changes a tree says so in its name (`set`, `append`, `edit`, `remove`); everything else only
// looks. A tree may be read by several threads at once, and each may change its own copy.
//
// References and pointers into a tree hold until that List or Mapping is changed or copied: take a
// copy, not a pointer, where something must last.
#pragma once

#include <bit>
#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <limits>
#include <optional>
#include <span>
#include <vector>

#include "data/text.h"

namespace tolmo {

class Value;
struct Entry;

// A list of values.
class List {
public:
    List() noexcept = default;
    explicit List(std::vector<Value> items);
    template <class... T>
    static List of(T&&... items);

    List(List const& other) noexcept;
    List(List&& other) noexcept : node_(std::exchange(other.node_, nullptr)) {}
    List& operator=(List other) noexcept {
        std::swap(node_, other.node_);
        return *this;
    }
    ~List();

    std::size_t size() const;
    bool empty() const { return size() == 0; }
    Value const* begin() const;
    Value const* end() const;
    Value const& operator[](std::size_t position) const;

    void append(Value item);
    // The items as a plain vector, to change in any way: `std::erase_if(list.edit(), …)`.
    std::vector<Value>& edit();

    friend bool operator==(List const& a, List const& b);

private:
    friend class Value;
    struct Node;
    Node* node_ = nullptr;  // none while empty
};

// Keys and values, in the order in which the keys came. Any value may be a key; keys are unique.
class Mapping {
public:
    Mapping() noexcept = default;
    Mapping(std::initializer_list<Entry> entries);

    Mapping(Mapping const& other) noexcept;
    Mapping(Mapping&& other) noexcept : node_(std::exchange(other.node_, nullptr)) {}
    Mapping& operator=(Mapping other) noexcept {
        std::swap(node_, other.node_);
        return *this;
    }
    ~Mapping();

    std::size_t size() const;
    bool empty() const { return size() == 0; }
    Entry const* begin() const;
    Entry const* end() const;

    // The value under a key, or null. A text finds plain text keys, not tagged ones.
    Value const* find(std::string_view key) const;
    Value const* find(std::same_as<Value> auto const& key) const { return find_value(key); }
    bool contains(auto const& key) const { return find(key) != nullptr; }
    // The value under a key; null for a missing one.
    Value const& operator[](std::string_view key) const;

    // Replaces the value of an existing key where it stands; a new key becomes the last one.
    void set(Value key, Value value);
    // The value under a key, to be changed in place; null when missing.
    Value* edit(std::string_view key);
    // The value under a key, to be changed in place; a missing key is first added with null.
    Value& edit_or_add(Value key);
    // All entries, to change their values: `for (auto [key, value] : mapping.edit()) value = …;`
    class Edit;
    Edit edit();

    // Takes an entry out. `remove` is quick and moves the last entry into the gap;
    // `remove_in_order` keeps the others' order. Nothing when the key is missing.
    std::optional<Value> remove(std::string_view key);
    std::optional<Value> remove(std::same_as<Value> auto const& key);
    std::optional<Value> remove_in_order(std::string_view key);
    std::optional<Value> remove_in_order(std::same_as<Value> auto const& key);

    // The order of the entries makes no difference.
    friend bool operator==(Mapping const& a, Mapping const& b);

private:
    friend class Value;
    friend class TreeBuilder;
    struct Node;
    // Takes keys and values, which stand in turn. Gives the first key that was there twice, if any; its
    // last value counts.
    std::optional<Value> fill(std::span<Value> keys_and_values);
    Value const* find_value(Value const& key) const;
    std::optional<Value> remove_value(Value const& key, bool in_order);
    Node& own();

    Node* node_ = nullptr;  // none while empty
};

class Value {
public:
    enum class Kind : std::uint8_t { null, boolean, integer, real, text, list, mapping, tagged };

    // Made from what it holds. Pointers and single characters are refused: they would become numbers.
    Value() noexcept : raw_{0, word(Type::null)} {}
    template <std::same_as<bool> T>
    Value(T yes) noexcept : raw_{yes, word(Type::boolean)} {}
    template <std::integral T>
        requires(!std::same_as<T, bool> && !std::same_as<T, char>)
    Value(T number) noexcept
        : raw_{static_cast<std::uint64_t>(number),
               word(std::in_range<std::int64_t>(number) ? Type::integer : Type::big_integer)} {}
    template <std::floating_point T>
    Value(T number) noexcept
        : raw_{std::bit_cast<std::uint64_t>(static_cast<double>(number)), word(Type::real)} {}
    template <TextLike T>
    Value(T const& text) : text_(text) {}
    Value(Text text) noexcept : text_(std::move(text)) {}
    Value(List list) noexcept : raw_{0, word(Type::list)} { new (&list_) List(std::move(list)); }
    Value(Mapping mapping) noexcept : raw_{0, word(Type::mapping)} {
        new (&mapping_) Mapping(std::move(mapping));
    }
    // `!tag value`; the tag is given with its exclamation mark.
    static Value tagged(Text tag, Value value);
    // A number that YAML writes in its own way again: `0x1F`, `0644`, `1.50`.
    static Value spelled(Text spelling, Value number);

    Value(Value const& other) noexcept : raw_(other.raw_) {
        if (type() >= Type::shared_text) retain();
    }
    Value(Value&& other) noexcept : raw_(std::exchange(other.raw_, Raw{0, word(Type::null)})) {}
    Value& operator=(Value other) noexcept {
        std::swap(raw_, other.raw_);
        return *this;
    }
    ~Value() {
        if (type() >= Type::shared_text) release();
    }

    Kind kind() const;
    bool is_null() const { return type() == Type::null; }
    bool is_boolean() const { return type() == Type::boolean; }
    bool is_number() const {
        return type() == Type::integer || type() == Type::big_integer || type() == Type::real ||
               type() == Type::spelled;
    }

    // What it holds, if it is of that kind; nothing is converted.
    // For a boolean, say what anything else counts as: `value.boolean(false)`.
    bool boolean(bool otherwise) const { return is_boolean() ? raw_.low != 0 : otherwise; }
    // A whole number that fits: `value.integer<std::uint16_t>()`.
    template <std::integral T = std::int64_t>
    std::optional<T> integer() const {
        if (type() == Type::integer && std::in_range<T>(static_cast<std::int64_t>(raw_.low)))
            return static_cast<T>(raw_.low);
        if (type() == Type::big_integer && std::in_range<T>(raw_.low)) return static_cast<T>(raw_.low);
        return type() == Type::spelled ? unspelled().integer<T>() : std::nullopt;
    }
    // Any number.
    std::optional<double> number() const;
    // How a number was written, if that isn't the usual way, and the number without that.
    Text const* spelling() const;
    Value const& unspelled() const;
    Text const* text() const { return is_text() ? &text_ : nullptr; }
    List const* list() const { return type() == Type::list ? &list_ : nullptr; }
    List* list() { return type() == Type::list ? &list_ : nullptr; }
    Mapping const* mapping() const { return type() == Type::mapping ? &mapping_ : nullptr; }
    Mapping* mapping() { return type() == Type::mapping ? &mapping_ : nullptr; }

    // A tagged value is none of the above. This looks through all its tags, and gives any other
    // value as it is: `value.untagged().text()`.
    Value const& untagged() const;
    Value& edit_untagged();
    // The outermost tag, with its exclamation mark, or null.
    Text const* tag() const;
    // The value under the outermost tag, or the value itself.
    Value const& without_tag() const;

    // The value under a key of a mapping. Anything missing or of another kind reads as null.
    Value const& operator[](std::string_view key) const;

    // Mappings are equal whatever their order; 1 and 1.0 are not, nor are 31 and 0x1F.
    friend bool operator==(Value const& a, Value const& b) {
        if (a.raw_.low == b.raw_.low && a.raw_.high == b.raw_.high) return true;
        // A short text is nowhere else than in its value.
        return a.type() >= Type::null && b.type() >= Type::null && is_equal(a, b);
    }
    // Equal values have equal hashes. These differ in every process, since keys come from outside.
    std::size_t hash() const;

private:
    // The last byte. Up to 15 it is the length of a text inside the value, and from `shared_text`
    // on the value holds a counted node.
    enum class Type : std::uint8_t {
        null = Text::inline_capacity + 1,
        boolean,
        integer,
        big_integer,  // above what a signed one holds
        real,
        shared_text = Text::shared_tag,
        list,
        mapping,
        tagged,
        spelled,
    };
    struct Raw {
        std::uint64_t low;
        std::uint64_t high;
    };
    struct Tagged;
    static constexpr std::uint64_t word(Type type) { return static_cast<std::uint64_t>(type) << 56; }
    Type type() const { return static_cast<Type>(raw_.high >> 56); }
    bool is_text() const { return type() < Type::null || type() == Type::shared_text; }
    static bool is_equal(Value const& a, Value const& b);
    void retain() const noexcept;
    void release() noexcept;

    union {
        Raw raw_;
        Text text_;
        List list_;
        Mapping mapping_;
        Tagged* tagged_;
    };
};

static_assert(sizeof(Value) == 16);

// Equal, and all mappings in the same order. To the core the order can matter: it tries the entries of
// "nameserver-policy" from the first to the last.
bool same_in_order(Value const& a, Value const& b);

struct Entry {
    Value key;
    Value value;
};

class Mapping::Edit {
public:
    struct Item {
        Value const& key;
        Value& value;
    };
    struct Iterator {
        Entry* at;
        Item operator*() const { return {at->key, at->value}; }
        Iterator& operator++() { return ++at, *this; }
        bool operator==(Iterator const&) const = default;
    };
    Iterator begin() const { return {first_}; }
    Iterator end() const { return {last_}; }

private:
    friend class Mapping;
    Edit(Entry* first, Entry* last) : first_(first), last_(last) {}
    Entry* first_;
    Entry* last_;
};

std::optional<Value> Mapping::remove(std::same_as<Value> auto const& key) { return remove_value(key, false); }
std::optional<Value> Mapping::remove_in_order(std::same_as<Value> auto const& key) {
    return remove_value(key, true);
}

template <class... T>
List List::of(T&&... items) {
    std::vector<Value> all;
    all.reserve(sizeof...(items));
    (all.emplace_back(std::forward<T>(items)), ...);
    return List(std::move(all));
}

}  // namespace tolmo
