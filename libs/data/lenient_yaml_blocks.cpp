/*
 * Finds the entries of a YAML text that don't parse and overwrites them with spaces, so that the
 * rest can be read. `take` parses the whole text; while that fails, `repair` splits it into
 * entries at the same indentation, tests them one by one and descends into the faulty ones until
 * what remains can't be split. Blanking out keeps the length of the text and its newlines, so the
 * table of lines made in the constructor stays valid throughout, and so do positions held by
 * blocks.
 */
#include "data/lenient_yaml.h"

#include <algorithm>
#include <set>

#include "base/shortened.h"
#include "base/utf8.h"
#include "base/white_space.h"
#include "data/yaml_parser.h"

namespace tolmo {

namespace {

constexpr std::size_t deepest = 50;

bool is_document_mark(std::string_view text) { return trimmed(text) == "---" || trimmed(text) == "..."; }

// `key` is empty where a list's item or a value without a key stands.
struct KeyAndValue {
    std::string_view key;
    std::string_view value;
};
// Goes by the look of the line, since the text may not parse. `name: a: b` splits at the first `:
// ` into `name` and `a: b`; after a quoted key the search starts at the closing quote. A value
// that is just a comment counts as empty.
KeyAndValue split_entry(std::string_view line) {
    auto const text = trimmed(line);
    std::size_t key_end = 0;
    if (text.starts_with('"') || text.starts_with('\'')) key_end = text.find(text[0], 1);
    auto colon = text.find(": ", key_end);
    if (colon == text.npos && text.ends_with(':')) colon = text.size() - 1;
    // An empty text has no colon, so the test ends before text[0] is read.
    if (colon == text.npos || key_end == text.npos || std::string_view("{[&*!|>#").contains(text[0]))
        return {{}, text};
    auto const value = trimmed(text.substr(colon + 1));
    return {key_end > 0 ? text.substr(1, key_end - 1) : text.substr(0, colon),
            value.starts_with('#') ? std::string_view() : value};
}

class Blocks {
public:
    Blocks(std::string_view text, std::vector<LostValue>& lost) : text_(text), lost_(lost) {
        for (std::size_t at = 0; at < text_.size();) {
            // The last line may lack its newline: "a\nb" gives lines from 0 to 2 and from 2 to 3.
            // The empty line added after the loop gives a block that reaches to the end a `last`
            // to point to.
            auto const end = std::min(text_.find('\n', at), text_.size() - 1) + 1;
            lines_.push_back({at, end});
            at = end;
        }
        lines_.push_back({text_.size(), text_.size()});
    }

    std::string take() {
        // Entries that are sound by themselves may still not fit together.
        constexpr int most_rounds = 3;
        // After the last round the text is handed over even if it still has a problem.
        for (int round = 0; round < most_rounds && find_problem(text_); ++round)
            repair({0, 0, lines_.size() - 1}, "", 0);
        return std::move(text_);
    }

private:
    struct Line {
        std::size_t begin;
        std::size_t end;
    };
    struct OpenNode {
        bool is_mapping;
        bool expects_key;
        std::set<std::string, std::less<>> keys;
    };
    // Some lines, of which the first counts only from `column` on: "- " may stand before that.
    struct Block {
        std::size_t column;
        std::size_t first;
        std::size_t last;  // the line after the block
    };

    // Returns the first problem, or none. `first_line` is the number that the text's first line
    // has in the document, so that messages about a cut-out block name the right line. With
    // `must_be_mapping`, a text such as `abc`, which is valid YAML by itself, is refused for want
    // of a key.
    static std::optional<std::string> find_problem(std::string_view text, bool must_be_mapping = false,
                                                   std::size_t first_line = 1) {
        if (auto const invalid = find_invalid_utf8(text))
            return fmt::format("not valid UTF-8 at line {}",
                               std::ranges::count(text.substr(0, *invalid), '\n') + first_line);
        YamlParser parser(text, YamlParser::After::must_end, first_line);
        YamlEvent event;
        std::vector<OpenNode> open;
        bool is_mapping = false;
        for (bool is_first = true; parser.next(event); is_first = false) {
            if (is_first) is_mapping = event.kind == YamlEvent::Kind::begin_mapping;
            // Relies on the order of the kinds: the ends come last, so they have to be sorted out
            // before the test for `begin_list` below.
            if (event.kind >= YamlEvent::Kind::end_list) {
                open.pop_back();
                continue;
            }
            if (!open.empty() && open.back().expects_key && event.kind == YamlEvent::Kind::scalar &&
                !open.back().keys.emplace(event.text).second)
                return parser.failure_here(fmt::format("duplicate key `{}`", event.text)).message();
            // Key and value take turns. A nested list or mapping takes its turn here, before it is
            // pushed, so its end just pops.
            if (!open.empty() && open.back().is_mapping) open.back().expects_key = !open.back().expects_key;
            if (event.kind >= YamlEvent::Kind::begin_list) {
                bool const opens_mapping = event.kind == YamlEvent::Kind::begin_mapping;
                open.push_back({opens_mapping, opens_mapping, {}});
            }
        }
        if (parser.failure()) return parser.failure()->message();
        if (must_be_mapping && !is_mapping) return parser.failure_here("a key is missing").message();
        return std::nullopt;
    }

    std::string_view line(std::size_t number) const {
        auto const [begin, end] = lines_[number];
        return std::string_view(text_).substr(begin, end - begin);
    }
    // Where the line's content begins; none for an empty line or a comment.
    std::optional<std::size_t> column_of(std::size_t number, std::size_t from = 0) const {
        auto const column =
            line(number).find_first_not_of(" \t", from);  // a tab there is an error of its own
        if (column == std::string_view::npos || std::string_view("\r\n#").contains(line(number)[column]))
            return std::nullopt;
        return column;
    }
    // `-1` and `---` are no items: a blank or the end of the line must follow the dash.
    bool has_dash(Block const& block) const {
        auto const rest = line(block.first).substr(block.column);
        return rest.starts_with('-') && (rest.size() == 1 || std::string_view(" \r\n").contains(rest[1]));
    }

    // Gives the block as a text of its own. What stands before the column turns into spaces, so `-
    // a: 1` from column 2 on still lines up with a `b: 2` below it. Tabs stay as they are.
    std::string content(Block const& block) const {
        std::string content(line(block.first).substr(0, block.column));
        std::ranges::replace_if(content, [](char c) { return c != '\t'; }, ' ');
        content += line(block.first).substr(block.column);
        auto const begin = lines_[block.first].end;
        return content.append(text_, begin, lines_[block.last].begin - begin);
    }

    // Moves the block's beginning to its first content. False if it has none.
    bool skip_empty_lines(Block& block) const {
        for (; block.first < block.last; block = {0, block.first + 1, block.last})
            if (auto const column = column_of(block.first, block.column)) return block.column = *column, true;
        return false;
    }

    // Splits a block that can't be parsed, until the entries at fault are alone.
    void repair(Block block, std::string const& where, std::size_t depth) {
        if (!skip_empty_lines(block)) return;
        if (depth == 0)  // even if the first line is indented by mistake
            for (auto number = block.first; number < block.last; ++number)
                block.column = std::min(block.column, column_of(number).value_or(block.column));
        bool const is_list = has_dash(block);
        auto const entries = split(block);
        std::set<std::string, std::less<>> keys;
        for (std::size_t i = 0; i < entries.size(); ++i) {
            auto const& entry = entries[i];
            if (!is_list && is_document_mark(line(entry.first))) {
                blank_out({entry.column, entry.first, entry.first + 1});
                continue;
            }
            std::string const key(split_entry(line(entry.first).substr(entry.column)).key);
            auto const name = is_list ? fmt::format("{}[{}]", where, i) : place_below(where, key);
            // A later entry with the same key is lost whole, even if it is sound by itself.
            if (!is_list && !key.empty() && !keys.insert(key).second)
                lose(entry, name, fmt::format("duplicate key `{}` at line {}", key, entry.first + 1));
            else if (find_problem(content(entry), !is_list))
                is_list ? repair_item(entry, name, depth + 1) : repair_value(entry, name, depth + 1);
        }
    }

    // An entry goes on until the next line at exactly the block's column that agrees with it on
    // the dash. The lines `a: 1`, `b:`, `- x` and `c: 2` make three entries, with `- x` a part of
    // `b`.
    std::vector<Block> split(Block const& block) const {
        std::vector<Block> entries{block};
        for (auto number = block.first + 1; number < block.last; ++number) {
            // `has_dash` may look at this block once `column_of` has shown that the line reaches
            // the column, as cutting a shorter line there would throw.
            Block const next{block.column, number, block.last};
            // The items of a list may stand below its key, no deeper than that.
            if (column_of(number) != block.column || has_dash(next) != has_dash(block)) continue;
            entries.back().last = number;
            entries.push_back(next);
        }
        return entries;
    }

    // Steps over the dash and goes on with what follows, which in `- a: b: c` is a mapping with
    // the key `a`. An item that holds neither list nor mapping is lost whole, dash included.
    void repair_item(Block const& item, std::string const& where, std::size_t depth) {
        Block const inner{item.column + 1, item.first, item.last};
        if (depth < deepest && is_collection(inner))
            repair(inner, where, depth);
        else
            remove(item, where);
    }

    void repair_value(Block const& entry, std::string const& where, std::size_t depth) {
        Block const first_line{entry.column, entry.first, entry.first + 1};
        Block const below{0, entry.first + 1, entry.last};
        auto const value = split_entry(line(entry.first).substr(entry.column)).value;
        // After `|` or `>` the lines below are the value itself, so the entry is lost whole
        // although its first line passes alone. With `a: 1` above an indented `b: 2`, by contrast,
        // just `b` is lost and `a` keeps its value.
        if (find_problem(content(first_line), true) || value.starts_with('|') || value.starts_with('>'))
            remove(entry, where);
        else if (depth < deepest && value.empty() && is_collection(below))
            repair(below, where, depth);
        else
            remove(below, name_below(below, where));
    }

    // A key that is indented too far stands below its neighbour.
    std::string name_below(Block below, std::string const& neighbour) const {
        auto const key =
            skip_empty_lines(below) ? split_entry(line(below.first).substr(below.column)).key : "";
        // Replaces the last part of the name: beside `items[0].a` the key `b` gives `items[0].b`.
        // Without a dot, npos + 1 is 0 and the key stands alone.
        return key.empty() ? neighbour : neighbour.substr(0, neighbour.rfind('.') + 1).append(key);
    }

    bool is_collection(Block block) const {
        return skip_empty_lines(block) &&
               (has_dash(block) || !split_entry(line(block.first).substr(block.column)).key.empty());
    }

    void remove(Block const& block, std::string const& where) {
        // Lines are counted from 0 here and from 1 in messages. A block without a problem of its
        // own is lost because it doesn't fit where it stands.
        auto const problem = find_problem(content(block), false, block.first + 1);
        lose(block, where, problem.value_or(fmt::format("unexpected text at line {}", block.first + 1)));
    }
    void lose(Block const& block, std::string const& where, std::string const& problem) {
        add_lost_value(lost_, where, problem);
        blank_out(block);
    }
    void blank_out(Block const& block) {
        auto const begin = lines_[block.first].begin;
        // What stands before the column on the first line stays, apart from tabs. So when `a: b:
        // c` is lost from `- a: b: c`, the dash remains and later items keep their numbers.
        for (auto at = begin; at < lines_[block.last].begin; ++at)
            if (text_[at] != '\n' && (at >= begin + block.column || text_[at] == '\t')) text_[at] = ' ';
    }

    std::string text_;
    std::vector<LostValue>& lost_;
    std::vector<Line> lines_;
};

}  // namespace

void add_lost_value(std::vector<LostValue>& lost, std::string_view where, std::string_view problem) {
    constexpr std::size_t most_named = 100;
    // With 101 entries neither branch applies, and the list stays as it is.
    if (lost.size() < most_named)
        lost.push_back({std::string(where), shortened(problem, 700, 300)});
    else if (lost.size() == most_named)
        lost.push_back({"…", "more can't be read"});
}

std::string place_below(std::string_view where, std::string_view key) {
    auto const dot = where.empty() || key.empty() ? "" : ".";
    return shortened(fmt::format("{}{}{}", where, dot, key), 100, 100);
}

std::string without_broken_blocks(std::string_view text, std::vector<LostValue>& lost) {
    return Blocks(text, lost).take();
}

}  // namespace tolmo
