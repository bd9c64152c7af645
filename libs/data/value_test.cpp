/*
 * Pins down what callers may rely on in Mapping, Value, Text and List: the order of entries after
 * each kind of change, copies that don't affect each other, equality with hashes, and the ranges
 * of numbers. Order is checked through the JSON text, because comparing two mappings ignores it.
 * One test drives a Mapping and a plain vector through the same pseudo-random steps and compares
 * the two.
 */
#include "data/value.h"

#include <gmock/gmock.h>

#include <random>

#include "data/json.h"

namespace tolmo {
namespace {

std::string json(Value const& value) { return write_json(value); }

TEST(Mapping, KeepsItsOrderThroughEveryChange) {
    Mapping mapping{{"a", 1}, {"b", 2}, {"c", 3}, {"d", 4}, {"e", 5}};
    mapping.set("b", "two");
    mapping.set("f", 6);
    EXPECT_EQ(json(mapping), R"({"a":1,"b":"two","c":3,"d":4,"e":5,"f":6})");
    EXPECT_EQ(mapping.remove("b"), Value("two"));
    // `remove` fills the gap with the last entry, so `f` now stands where `b` was;
    // `remove_in_order` keeps the others in sequence.
    EXPECT_EQ(json(mapping), R"({"a":1,"f":6,"c":3,"d":4,"e":5})");
    mapping.remove_in_order("f");
    EXPECT_EQ(json(mapping), R"({"a":1,"c":3,"d":4,"e":5})");
    EXPECT_EQ(mapping.remove("e"), Value(5));
    EXPECT_EQ(mapping.remove("gone"), std::nullopt);
    EXPECT_EQ(json(mapping), R"({"a":1,"c":3,"d":4})");
}

void compare_with_plain_list(unsigned most_keys) {
    // The fixed seed repeats the same steps in each run, so a failure can be reproduced.
    std::mt19937 random(1);
    Mapping mapping;
    std::vector<std::pair<std::string, int>> plain;
    for (int step = 0; step < 5000; ++step) {
        // First it mostly grows, then it mostly shrinks.
        auto key = fmt::format("proxy number {}", random() % most_keys);
        auto found = std::ranges::find(plain, key, &std::pair<std::string, int>::first);
        // A set is nearly certain at step 0, happens about every second time at step 2500, and
        // can't happen at step 4999.
        if (random() % 5000 > static_cast<unsigned>(step)) {
            mapping.set(key, step);
            if (found != plain.end())
                found->second = step;
            else
                plain.emplace_back(key, step);
        } else if (found == plain.end()) {
            EXPECT_FALSE(mapping.remove(key));
        } else if (step % 8) {
            EXPECT_EQ(mapping.remove(key), Value(found->second));
            *found = plain.back();
            // The list imitates `remove` by copying its last entry over the removed one; if that
            // was the last itself, only this line has an effect.
            plain.pop_back();
        } else {
            EXPECT_EQ(mapping.remove_in_order(key), Value(found->second));
            plain.erase(found);
        }
        ASSERT_EQ(mapping.size(), plain.size());
    }
    for (std::size_t i = 0; i < plain.size(); ++i) {
        // Checks the position of each entry as well as the lookup by its key.
        EXPECT_EQ(mapping.begin()[i].key, plain[i].first);
        EXPECT_EQ(mapping[plain[i].first], plain[i].second);
    }
}

TEST(Mapping, BehavesLikeAPlainListOfEntriesAtEverySize) {
    compare_with_plain_list(300);
    compare_with_plain_list(20);  // to and fro between looking at each entry and looking them up
}

TEST(Value, CopiesAreIndependent) {
    Value first = Mapping{{"list", List::of(1, 2)}, {"tagged", Value::tagged("!x", Mapping{{"k", 1}})}};
    Value second = first;
    second.mapping()->edit("list")->list()->append(3);
    // The edit goes through the tag into the mapping below it, so a copy that shared this inner
    // part would show up in `first`.
    second.mapping()->edit("tagged")->edit_untagged().mapping()->set("k", 2);
    EXPECT_EQ(first["list"], List::of(1, 2));
    EXPECT_EQ(first["tagged"].untagged()["k"], 1);
    EXPECT_EQ(second["list"], List::of(1, 2, 3));
    EXPECT_EQ(second["tagged"].untagged()["k"], 2);
}

TEST(Value, EqualityAndHashIgnoreTheOrderOfKeys) {
    Value a = Mapping{{"x", 1}, {"y", List::of(1, 2)}};
    Value b = Mapping{{"y", List::of(1, 2)}, {"x", 1}};
    EXPECT_EQ(a, b);
    // Equal values need equal hashes, so the hash can't depend on the order of keys, though for
    // lists the order counts.
    EXPECT_EQ(a.hash(), b.hash());
    for (Value const& other :
         {Value(Mapping{{"x", 1}, {"y", List::of(2, 1)}}), Value(Mapping{{"x", 1}}), Value()}) {
        EXPECT_NE(a, other);
        EXPECT_NE(a.hash(), other.hash());
    }
    // The kind is part of a value: integer, real, boolean and text differ even if they look alike.
    EXPECT_NE(Value(1), Value(1.0));
    EXPECT_NE(Value(1), Value(true));
    EXPECT_NE(Value("1"), Value(1));
}

TEST(Value, NumbersFitOrAreRefused) {
    EXPECT_EQ(Value(65535).integer<std::uint16_t>(), 65535);
    EXPECT_EQ(Value(65536).integer<std::uint16_t>(), std::nullopt);
    EXPECT_EQ(Value(-1).integer<std::uint64_t>(), std::nullopt);
    // The largest unsigned number is kept exactly, but is beyond what `integer()` returns when no
    // type is named.
    EXPECT_EQ(Value(UINT64_MAX).integer(), std::nullopt);
    EXPECT_EQ(Value(UINT64_MAX).integer<std::uint64_t>(), UINT64_MAX);
    EXPECT_EQ(Value(2.5).integer(), std::nullopt);
}

TEST(Text, IsTheSameTextAtEveryLength) {
    for (std::size_t length = 0; length < 40; ++length) {
        std::string text(length, 'x');
        Text one(text), two(text), copy = one;
        EXPECT_EQ(one.view(), text);
        EXPECT_EQ(one, two);
        EXPECT_EQ(copy, text);
        EXPECT_NE(one, Text(text + "y"));
        EXPECT_EQ(Value(one).hash(), Value(text).hash());
        EXPECT_EQ(*Value(one).text(), text);
    }
}

TEST(List, CanBeEditedWhileEmptyAndShared) {
    List list;
    list.edit();
    // The copy is made after `edit()` on an empty list, so the later `append` must not reach it.
    auto const other = list;
    list.append(1);
    EXPECT_EQ(list, List::of(1));
    EXPECT_EQ(other, List());
}

}  // namespace
}  // namespace tolmo
