// The protocol between the program and its script engine: one message each way. A message is a few groups
// of texts:
//
//     request   the configuration in pieces, none for a syntax check | the scripts
//     answer    the Outcome | the value or the error | level and data of each log entry
//
// The scripts are evaluated in their order, in one fresh context, and the value of the last one counts.
//
// A configuration is large, so it travels as several JSON objects. They are joined again: lists that
// come under the same name are one list. A piece that returns as it was sent is only named, by "#" and its
// place in the request: most of what a script gets, it leaves as it is.
#pragma once

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

namespace tolmo::engine {

enum class Outcome : char {
    object = 'o',     // in pieces, as above; or one piece of JSON that is no object, such as a list
    text = 't',       // as it is
    yes = 'y',        // the boolean true
    other = 'v',      // any other value
    failed = 'f',     // the engine's error text; if known, the line in the script, counted from 1
    late = 'w',       // the script has used up its processor time
    unbound = 'u',    // the configuration could not be handed to the script; the engine's error text
    too_large = 'l',  // an object whose JSON text is far too long
};

constexpr std::size_t most_items_in_piece = 500;

// A group begins with the number of its texts, a text with its size, since it may hold anything.
inline std::string_view as_bytes(std::size_t const& number) {
    return {reinterpret_cast<char const*>(&number), sizeof number};
}

using Texts = std::vector<std::string_view>;

// The groups of a whole message, which must outlive them.
inline std::vector<Texts> split(std::string_view message) {
    auto cut = [&](std::size_t size) {
        auto text = message.substr(0, size);
        message.remove_prefix(text.size());
        return text;
    };
    auto cut_number = [&] {
        std::size_t number = 0;
        auto bytes = cut(sizeof number);
        std::memcpy(&number, bytes.data(), bytes.size());
        return number;
    };
    std::vector<Texts> groups;
    while (message.size() >= sizeof(std::size_t)) {
        Texts texts;
        for (auto count = cut_number(); count > 0 && !message.empty(); --count)
            texts.push_back(cut(cut_number()));
        groups.push_back(std::move(texts));
    }
    return groups;
}

}  // namespace tolmo::engine
