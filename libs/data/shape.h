// What is known of a type that can be read and written: its Shape.
//
// `shape_of<T>()` puts it together from T itself and, for records, from the list of its fields (see
// data/record.h). One plain reader and one writer then serve all types, and code that must know
// what a record looks like walks the same tree.
#pragma once

#include <chrono>
#include <concepts>
#include <cstring>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>
#include <vector>

#include <fmt/chrono.h>

#include "base/failure.h"
#include "data/enumeration.h"
#include "data/name_map.h"
#include "data/value.h"

namespace tolmo {

struct Shape {
    enum class Kind : std::uint8_t {
        nothing,  // std::monostate, always null
        boolean,
        whole,  // WholeShape
        real,
        text,         // Text
        string,       // std::string
        enumeration,  // EnumerationShape
        open,         // Open<E>, OpenShape
        optional,     // OptionalShape
        list,         // ListShape
        map,          // MapShape
        record,       // RecordShape
        choice,       // ChoiceShape
        value,        // Value
        mapping,      // Mapping
        unread,       // Unread
        printed,      // PrintedShape: only for diagnostic texts
    };
    Kind kind;
    std::string_view expected;  // what a failure calls it
    void (*copy)(void* to, void const* from);
    std::string_view full_name = {};  // of a record, choice or enumeration: "tolmo::corelink::Proxy"

    template <class S>
    S const& as() const {
        return static_cast<S const&>(*this);
    }
};

// Stands for a value of any kind that is skipped: in a list, to count its items.
struct Unread {};

struct WholeShape : Shape {
    Value (*get)(void const* number);
    bool (*set)(void* number, Value const& value);  // false when it doesn't fit
};

struct EnumerationShape : Shape {
    std::span<Word const> words;
    std::uint8_t size;
    std::span<std::string_view const> members;  // their names in the code
};

struct OpenShape : Shape {
    Shape const* known;  // the enumeration
    void (*set)(void* open, std::string_view text);
    Text (*get)(void const* open);
};

struct OptionalShape : Shape {
    Shape const* inner;
    void* (*emplace)(void* optional);
    void (*reset)(void* optional);
    void const* (*get)(void const* optional);  // null when absent
};

// How many items the last list or map of a type had: the next one usually has as many, so that many
// are reserved. Guessing wrong costs no more than growing by doubling.
class UsualSize {
public:
    UsualSize() = default;
    UsualSize(UsualSize const&) {}
    std::size_t get() const { return size_.load(std::memory_order_relaxed); }
    void set(std::size_t size) const { size_.store(size, std::memory_order_relaxed); }

private:
    mutable std::atomic<std::size_t> size_ = 0;
};

struct ListShape : Shape {
    Shape const* item;
    std::size_t item_size;
    void (*reserve)(void* list, std::size_t size);
    void* (*append)(void* list);
    std::pair<void const*, std::size_t> (*items)(void const* list);  // the first one and their number
    UsualSize usual_size = {};
};

struct MapShape : Shape {
    Shape const* item;
    void (*reserve)(void* map, std::size_t size);
    void* (*insert)(void* map, Text key);  // a fresh value, in the place of an older one
    void (*visit)(void const* map, void* visitor,
                  void (*call)(void* visitor, std::string_view key, void const* item));
    std::size_t (*size)(void const* map);
    UsualSize usual_size = {};
};

template <class T>
Shape const& shape_of();

// The diagnostic form of a type that is no plain record, such as a kind with a text that only some kinds
// have. Define `debug_form` beside the type; `debug_text` and `debug_lines` then use it.
//
//     DebugForm debug_form(Health const& health) {
//         if (health.is_ready) return DebugForm("Ready");              // Ready
//         return DebugForm("Unavailable").with(health.reason);         // Unavailable("no answer")
//         // or .with("reason", health.reason)                         // Unavailable { reason: "no answer" }
//     }
struct DebugForm {
    struct Member {
        std::string_view name;  // empty if unnamed
        Shape const* shape;
        void const* value;  // not a copy: it must outlive the form
    };

    explicit DebugForm(std::string_view name) : name(name) {}

    template <class T>
    DebugForm with(std::string_view field, T const& value) && {
        members.push_back({field, &shape_of<T>(), &value});
        return std::move(*this);
    }
    template <class T>
    DebugForm with(T const& value) && {
        return std::move(*this).with({}, value);
    }

    std::string name;
    std::vector<Member> members;
};

// Of a type with a `debug_form`, or one that only fmt can print.
struct PrintedShape : Shape {
    DebugForm (*form)(void const* value);
};

// How names become keys.
enum class Spelling { as_named, camelCase, snake_case, kebab_case };
std::string spell(std::string_view name, Spelling spelling);

// How a text is kept in files when it isn't kept as it is (encrypted, say).
struct Keeping {
    Result<std::string> (*write)(std::string_view text);
    Result<std::optional<std::string>> (*read)(std::string_view kept);  // nothing reads as absent
};

namespace shapes {
template <class R>
R record_type(bool (R::*)() const);
}

// A value that a row names.
using Constant = std::variant<std::monostate, bool, std::int64_t, std::string_view>;

// A row of a record's list; data/record.h tells how to write one.
struct Field {
    std::string_view name;
    Shape const& (*shape)();
    std::size_t (*offset)();

    std::string_view key_read = {};
    std::string_view key_written = {};
    std::string_view doc_text = {};
    Keeping const* keeping = nullptr;
    bool (*is_wanted)(void const* record) = nullptr;  // null: always
    std::uint32_t mark_bits = 0;
    Constant if_absent = {};
    Constant at_first = {};
    bool is_omitted = false;
    bool has_default = false;
    bool is_patched = true;
    bool is_in_memory = false;
    bool is_unnamed = false;
    bool is_machine_word = false;
    bool is_flattened = false;
    bool is_converted = false;
    bool holds_other_keys = false;

    constexpr Field& key(std::string_view key) { return key_read = key_written = key, *this; }
    constexpr Field& read_as(std::string_view key) { return key_read = key, *this; }
    constexpr Field& omitted() { return is_omitted = true, *this; }
    constexpr Field& defaulted() { return has_default = true, *this; }
    constexpr Field& unpatched() { return is_patched = false, *this; }
    constexpr Field& in_memory() { return is_in_memory = true, *this; }
    constexpr Field& unnamed() { return is_unnamed = true, *this; }
    constexpr Field& machine_word() { return is_machine_word = true, *this; }
    constexpr Field& flattened() { return is_flattened = true, *this; }
    constexpr Field& converted() { return is_converted = true, *this; }
    constexpr Field& kept_as(Keeping const& how) { return keeping = &how, *this; }
    template <auto predicate>
    constexpr Field& read_if() {
        is_wanted = [](void const* record) {
            return (static_cast<decltype(shapes::record_type(predicate)) const*>(record)->*predicate)();
        };
        return *this;
    }
    constexpr Field& marks(std::uint32_t bits) { return mark_bits = bits, *this; }
    constexpr Field& counts_as(Constant value) { return if_absent = value, *this; }
    constexpr Field& starts_as(Constant value) { return at_first = value, *this; }
    constexpr Field& defaults_to(Constant value) { return counts_as(value).starts_as(value); }
    constexpr Field& doc(std::string_view text) { return doc_text = text, *this; }
};

// What holds for all fields of a record, or all cases of a choice.
struct Rules {
    Spelling keys_read = Spelling::as_named;
    Spelling keys_written = Spelling::as_named;
    bool all_defaulted = false;     // no key is required
    bool all_omitted = false;       // absent fields are left out
    bool as_list = false;           // written as a list of its values
    std::string_view tag = {};      // of a choice: the key that names the case
    std::string_view content = {};  // of a choice: the key that holds the case's fields
    std::string_view doc = {};
};

// A field as the readers and writers use it.
struct FieldShape {
    Field const* row;
    Shape const* shape;
    std::size_t offset;
    bool (*is_wanted)(void const* record);
    std::string key_read;
    std::string key_written;
    std::string json_key;  // with a comma, quotes and a colon; see Output::put_padded
    bool is_required;
    bool is_omitted;
};

struct RecordShape : Shape {
    RecordShape(std::string_view full_name, void (*copy)(void*, void const*), std::span<Field const> rows,
                Rules rules);

    static constexpr std::size_t most_fields = 128;
    static constexpr std::size_t no_field = -1;

    // The position of the field that fills this key, or `no_field`. Looks first at the one that
    // followed the field at `previous` last time.
    std::size_t find(std::string_view key, std::size_t previous) const {
        auto guess = follower_[previous + 1].load(std::memory_order_relaxed);
        return guess < fields.size() && same_key(fields[guess].key_read, key) ? guess : search(key, previous);
    }

    std::string name;
    std::string expected_text;
    std::span<Field const> rows;     // as the record lists them
    std::vector<FieldShape> fields;  // without the one for other keys and those kept in memory
    FieldShape const* other_keys = nullptr;
    Rules rules;
    bool has_required = false;

private:
    static bool same_key(std::string_view a, std::string_view b);
    std::size_t search(std::string_view key, std::size_t previous) const;

    std::unique_ptr<std::atomic<std::uint8_t>[]> follower_;
    std::optional<FieldShape> other_keys_;
};

// Keys are short: two loads that may overlap compare most of them.
inline bool RecordShape::same_key(std::string_view a, std::string_view b) {
    if (a.size() != b.size()) return false;
    if (a.size() < 4 || a.size() > 16) return a == b;
    auto same = [&]<class Word>(Word x) {
        Word y;
        std::memcpy(&x, a.data(), sizeof x);
        std::memcpy(&y, b.data(), sizeof y);
        if (x != y) return false;
        std::memcpy(&x, a.data() + a.size() - sizeof x, sizeof x);
        std::memcpy(&y, b.data() + b.size() - sizeof y, sizeof y);
        return x == y;
    };
    return a.size() < 8 ? same(std::uint32_t()) : same(std::uint64_t());
}

// One of several records, told apart by a tag.
struct ChoiceShape : Shape {
    struct Case {
        RecordShape const* record;
        std::string text;
        void* (*emplace)(void* choice);
        void const* (*get)(void const* choice);
    };
    ChoiceShape(std::string_view full_name, void (*copy)(void*, void const*), std::vector<Case> cases,
                std::size_t (*index)(void const*), Rules rules);

    std::string name;
    std::string expected_text;
    std::vector<Case> cases;
    std::size_t (*index)(void const* choice);
    Rules rules;
};

// The name of a class or enumeration, with its namespaces.
template <class T>
constexpr std::string_view full_type_name() {
    std::string_view text = __PRETTY_FUNCTION__;
    text = text.substr(text.find("T = ") + 4);
    return text.substr(0, text.find_first_of(";]"));
}
constexpr std::string_view bare_name(std::string_view full_name) {
    return full_name.substr(full_name.rfind(':') + 1);
}

template <class T>
concept Record = requires { T::fields; } || (std::is_empty_v<T> && std::is_class_v<T>);

template <class T>
concept Choice = requires(T const& choice) { []<class... C>(std::variant<C...> const&) {}(choice); };

// False for a type whose shape only prints it, such as std::string_view, and for containers of one.
template <class T>
constexpr bool is_readable =
    std::is_arithmetic_v<T> || Enumeration<T> || Record<T> || std::same_as<T, Text> ||
    std::same_as<T, std::string> || std::same_as<T, Value> || std::same_as<T, Mapping> || Choice<T> ||
    requires { typename T::mapped_type; };
template <class T>
constexpr bool is_readable<std::optional<T>> = is_readable<T>;
template <class T>
constexpr bool is_readable<std::vector<T>> = is_readable<T>;
template <class E>
constexpr bool is_readable<Open<E>> = true;

namespace shapes {

template <class T>
void copy(void* to, void const* from) {
    *static_cast<T*>(to) = *static_cast<T const*>(from);
}

template <class T>
constexpr std::string_view whole_name() {
    constexpr std::string_view names[] = {"i8", "i16", "i32", "i64", "u8", "u16", "u32", "u64"};
    return names[std::bit_width(sizeof(T)) - 1 + (std::is_signed_v<T> ? 0 : 4)];
}

template <class T>
struct Of {
    static Shape const& get() {
        if constexpr (std::same_as<T, std::monostate>) {
            static constexpr Shape shape{Shape::Kind::nothing, "unit", copy<T>};
            return shape;
        } else if constexpr (std::same_as<T, bool>) {
            static constexpr Shape shape{Shape::Kind::boolean, "a boolean", copy<T>};
            return shape;
        } else if constexpr (std::integral<T>) {
            static constexpr WholeShape shape{
                {Shape::Kind::whole, whole_name<T>(), copy<T>},
                [](void const* number) { return Value(*static_cast<T const*>(number)); },
                [](void* number, Value const& value) {
                    auto fitting = value.integer<T>();
                    if (fitting) *static_cast<T*>(number) = *fitting;
                    return fitting.has_value();
                }};
            return shape;
        } else if constexpr (std::same_as<T, double>) {
            static constexpr Shape shape{Shape::Kind::real, "f64", copy<T>};
            return shape;
        } else if constexpr (std::same_as<T, Text>) {
            static constexpr Shape shape{Shape::Kind::text, "a string", copy<T>};
            return shape;
        } else if constexpr (std::same_as<T, std::string>) {
            static constexpr Shape shape{Shape::Kind::string, "a string", copy<T>};
            return shape;
        } else if constexpr (std::same_as<T, Value>) {
            static constexpr Shape shape{Shape::Kind::value, "any value", copy<T>};
            return shape;
        } else if constexpr (std::same_as<T, Mapping>) {
            static constexpr Shape shape{Shape::Kind::mapping, "a map", copy<T>};
            return shape;
        } else if constexpr (std::same_as<T, Unread>) {
            static constexpr Shape shape{Shape::Kind::unread, "any value", copy<T>};
            return shape;
        } else if constexpr (requires(T const& value) { debug_form(value); }) {
            return printed([](void const* value) { return debug_form(*static_cast<T const*>(value)); });
        } else if constexpr (Enumeration<T>) {
            static constexpr auto members = []<std::size_t... i>(std::index_sequence<i...>) {
                return std::array{name_in_code<static_cast<T>(i)>()...};
            }(std::make_index_sequence<words(T{}).size()>());
            static EnumerationShape const shape{
                {Shape::Kind::enumeration, "a string", copy<T>, full_type_name<T>()},
                words_of<T>(),
                sizeof(T),
                members};
            return shape;
        } else if constexpr (Choice<T>) {
            static ChoiceShape const shape = of_choice(static_cast<T*>(nullptr));
            return shape;
        } else if constexpr (Record<T>) {
            static RecordShape const shape(full_type_name<T>(), copy<T>, rows(), rules());
            return shape;
        } else {
            return printed([](void const* value) {
                return DebugForm(fmt::format("{}", *static_cast<T const*>(value)));
            });
        }
    }

private:
    static Shape const& printed(DebugForm (*form)(void const*)) {
        static PrintedShape const shape{{Shape::Kind::printed, bare_name(full_type_name<T>()), copy<T>},
                                        form};
        return shape;
    }
    static std::span<Field const> rows() {
        if constexpr (requires { T::fields; })
            return T::fields;
        else
            return {};
    }
    static Rules rules() {
        if constexpr (requires { T::rules; })
            return T::rules;
        else
            return {};
    }

    template <class... C>
    static ChoiceShape of_choice(std::variant<C...>*) {
        using Variant = std::variant<C...>;
        std::vector<ChoiceShape::Case> cases = {
            {&shape_of<C>().template as<RecordShape>(),
             {},
             [](void* choice) -> void* {
                 return &static_cast<Variant&>(*static_cast<T*>(choice)).template emplace<C>();
             },
             [](void const* choice) -> void const* {
                 return &std::get<C>(static_cast<Variant const&>(*static_cast<T const*>(choice)));
             }}...};
        return {full_type_name<T>(), copy<T>, std::move(cases),
                [](void const* choice) { return static_cast<T const*>(choice)->index(); }, rules()};
    }
};

template <class E>
struct Of<Open<E>> {
    static Shape const& get() {
        static OpenShape const shape{
            {Shape::Kind::open, "a string", copy<Open<E>>},
            &shape_of<E>(),
            [](void* open, std::string_view text) { *static_cast<Open<E>*>(open) = Open<E>::from(text); },
            [](void const* open) { return static_cast<Open<E> const*>(open)->text(); }};
        return shape;
    }
};

template <class T>
struct Of<std::optional<T>> {
    using Optional = std::optional<T>;
    static Shape const& get() {
        auto const& inner = shape_of<T>();
        static OptionalShape const shape{
            {Shape::Kind::optional, inner.expected, copy<Optional>},
            &inner,
            [](void* optional) -> void* { return &static_cast<Optional*>(optional)->emplace(); },
            [](void* optional) { static_cast<Optional*>(optional)->reset(); },
            [](void const* optional) -> void const* {
                auto const& value = *static_cast<Optional const*>(optional);
                return value ? &*value : nullptr;
            }};
        return shape;
    }
};

template <class T>
struct Of<std::vector<T>> {
    using List = std::vector<T>;
    static Shape const& get() {
        static ListShape const shape{
            {Shape::Kind::list, "a sequence", copy<List>},
            &shape_of<T>(),
            sizeof(T),
            [](void* list, std::size_t size) { static_cast<List*>(list)->reserve(size); },
            [](void* list) -> void* { return &static_cast<List*>(list)->emplace_back(); },
            [](void const* list) {
                auto const& items = *static_cast<List const*>(list);
                return std::pair<void const*, std::size_t>(items.data(), items.size());
            }};
        return shape;
    }
};

template <class Map>
struct OfMap {
    static Shape const& get() {
        static MapShape const shape{
            {Shape::Kind::map, "a map", copy<Map>},
            &shape_of<typename Map::mapped_type>(),
            [](void* map, std::size_t size) {
                if constexpr (requires(Map& map) { map.reserve(size); })
                    static_cast<Map*>(map)->reserve(size);
            },
            [](void* map, Text key) -> void* {
                auto& entries = *static_cast<Map*>(map);
                auto before = entries.size();
                auto& item = entries[typename Map::key_type(std::move(key))];
                if (entries.size() == before) item = {};
                return &item;
            },
            [](void const* map, void* visitor, void (*call)(void*, std::string_view, void const*)) {
                for (auto const& [key, item] : *static_cast<Map const*>(map)) call(visitor, key, &item);
            },
            [](void const* map) { return static_cast<Map const*>(map)->size(); }};
        return shape;
    }
};
template <class... T>
struct Of<std::map<T...>> : OfMap<std::map<T...>> {};
template <class... T>
struct Of<std::unordered_map<T...>> : OfMap<std::unordered_map<T...>> {};
template <class T>
struct Of<NameMap<T>> : OfMap<NameMap<T>> {};

}  // namespace shapes

template <class T>
Shape const& shape_of() {
    return shapes::Of<T>::get();
}

}  // namespace tolmo
