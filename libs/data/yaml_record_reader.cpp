/*
 * Reads YAML text into a caller's object event by event, with no tree in between. `read_yaml` puts
 * a `Player` between the parser, which yields events, and the `RecordReader`, which takes them.
 * Plain events go through `take`; an alias goes through `replay`, which feeds recorded events back
 * into `take`. `open_` tells keys from values, while `recorded_` and `anchors_` hold what aliases
 * need. The first failure ends the run.
 */
#include <map>

#include "data/record.h"
#include "data/record_reader.h"
#include "data/yaml_parser.h"

namespace tolmo::shapes {

namespace {

// Plays a document to a RecordReader, which wants keys apart from values. What stands under an
// anchor is recorded, and played again for each alias.
class Player {
public:
    Player(std::string_view text, RecordReader& reader) : parser_(text), reader_(reader) {}

    Result<void> play() {
        YamlEvent event;
        while (parser_.next(event)) {
            bool good = event.kind == YamlEvent::Kind::alias ? replay(event.text) : take(event);
            if (!good) return parser_.failure_here(problem_.empty() ? reader_.problem() : problem_);
        }
        // `next` also returns false when the parser fails, so the end of the loop alone doesn't
        // mean success.
        if (parser_.failure()) return *parser_.failure();
        return {};
    }

private:
    struct Recorded {
        YamlEvent::Kind kind;
        bool is_plain;
        std::string text;
    };
    struct Open {
        bool is_mapping;
        bool expects_key;
        std::string anchor;
        std::size_t recorded_from;
    };

    bool take(YamlEvent const& event) {
        // Taken before the event is recorded, so that the range of an anchored list starts with
        // its own begin event.
        auto from = recorded_.size();
        if (!event.anchor.empty()) ++recording_;
        if (recording_ > 0) recorded_.push_back({event.kind, event.is_plain, std::string(event.text)});

        bool is_key = !open_.empty() && open_.back().expects_key;
        switch (event.kind) {
            case YamlEvent::Kind::begin_list:
            case YamlEvent::Kind::begin_mapping: {
                if (is_key && !reader_.is_skipping()) return fail("key must be a string");
                bool is_mapping = event.kind == YamlEvent::Kind::begin_mapping;
                open_.push_back({is_mapping, is_mapping, std::string(event.anchor), from});
                return is_mapping ? reader_.begin_mapping() : reader_.begin_list();
            }
            case YamlEvent::Kind::end_list:
            case YamlEvent::Kind::end_mapping: {
                // Closed before `end_node`, so that it counts as a finished key or value of its
                // parent.
                auto ended = std::move(open_.back());
                open_.pop_back();
                end_node(ended.anchor, ended.recorded_from);
                return ended.is_mapping ? reader_.end_mapping() : reader_.end_list();
            }
            default:
                end_node(event.anchor, from);
                if (is_key) return reader_.key(event.text);
                return event.is_plain ? reader_.unquoted(event.text) : reader_.text(event.text);
        }
    }

    // Keys and values alternate.
    void end_node(std::string_view anchor, std::size_t recorded_from) {
        if (!open_.empty() && open_.back().is_mapping) open_.back().expects_key = !open_.back().expects_key;
        if (anchor.empty()) return;
        --recording_;
        // Known only once the node has ended, so an alias inside its own node finds no such
        // anchor, or an earlier one of that name. The range is half-open and indexes `recorded_`,
        // which only grows.
        anchors_[std::string(anchor)] = {recorded_from, recorded_.size()};
    }

    bool replay(std::string_view anchor) {
        auto found = anchors_.find(anchor);
        if (found == anchors_.end()) return fail("unknown anchor");
        auto [from, to] = found->second;
        for (auto i = from; i < to; ++i) {
            auto event = recorded_[i];  // a copy, since taking it may record it once more
            // Inner aliases were recorded as the events they stood for, so this sums the expanded
            // size over the whole document, not the number of aliases.
            behind_aliases_ += weight(event.text);
            if (behind_aliases_ > most_behind_aliases) return fail("too many aliases");
            // No anchor is passed on, so a replay never redefines one.
            if (!take({.kind = event.kind, .is_plain = event.is_plain, .text = event.text})) return false;
        }
        return true;
    }

    bool fail(std::string problem) { return problem_ = std::move(problem), false; }

    YamlParser parser_;
    RecordReader& reader_;
    std::vector<Open> open_;
    std::vector<Recorded> recorded_;
    std::map<std::string, std::pair<std::size_t, std::size_t>, std::less<>> anchors_;
    std::size_t recording_ = 0;  // anchored nodes that are still open
    std::size_t behind_aliases_ = 0;
    std::string problem_;
};

}  // namespace

Result<void> read_yaml(std::string_view text, Shape const& shape, void* target) {
    RecordReader reader(shape, target, Source::yaml);
    return Player(text, reader).play();
}

}  // namespace tolmo::shapes
