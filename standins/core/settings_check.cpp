/*
 * Walks a configuration along the field tables of `find_fields`, from "config.RawConfig" down, and
 * checks each value's kind. A value of the wrong kind is noted in `faults_` and the walk goes on,
 * while an unknown word or a bad prefix ends it at once. `end` turns the noted faults into one
 * failure, so it has to follow the walk. Faults are never cleared, so each check needs a `Reader`
 * of its own.
 */
#include "standins/core/settings_check.h"

#include <algorithm>
#include <string>
#include <vector>

#include <fmt/ranges.h>

#include "base/ascii_lower.h"
#include "data/core_boolean.h"
#include "data/json.h"
#include "standins/core/addresses.h"
#include "standins/core/config.h"
#include "standins/core/fields.h"

namespace tolmo::standin {

namespace {
// Texts of which only a few are known. The first that isn't ends the reading.
struct Words {
    std::string_view kind;
    std::vector<std::string_view> known;
    std::string_view refusal;
};
std::vector<Words> const words{
    {"mode", {"rule", "global", "direct"}, "invalid mode"},
    {"log-level", {"debug", "info", "warning", "error", "silent"}, "invalid log-level"},
    {"find-process-mode", {"always", "strict", "off"}, "invalid find process mode"},
    {"enhanced-mode", {"normal", "fake-ip", "redir-host"}, "invalid mode"},
    {"fake-ip-filter-mode", {"blacklist", "whitelist", "rule"}, "invalid mode"},
    {"stack", {"system", "gvisor", "mixed", "mips"}, "invalid tun stack"},
};

struct Kind {
    std::string_view name, shown;  // `shown` in refusals
    bool (*fits)(Value const&);
};
bool is_scalar(Value const& value) { return !value.list() && !value.mapping(); }
bool is_switch(Value const& value) { return core_boolean(value).has_value(); }
// "text" takes numbers and booleans as well. "uint" takes 0 up to 4294967295; the -1 stands for a
// value without a number, so that it is refused.
constexpr Kind kinds[] = {
    {"text", "string", is_scalar},
    {"bool", "bool", is_switch},
    {"int", "int", [](Value const& value) { return value.is_number(); }},
    {"uint", "uint32",
     [](Value const& value) { return value.number().value_or(-1) >= 0 && *value.number() < 0x1p32; }},
    {"map", "map[string]interface {}", [](Value const& value) { return value.mapping() != nullptr; }},
};

class Reader {
public:
    Result<> read(std::string_view kind, Value const& value) {
        // Null fits every kind, so the branches below needn't expect it.
        if (value.is_null()) return {};
        if (auto const* fields = find_fields(kind)) {
            if (!value.mapping()) return refuse(value, kind);
            // `refuse` returns success, so `TRY` leaves this loop only for failures that end the
            // reading.
            for (auto const& field : *fields) TRY(read(field.kind, value[field.name]));
            return {};
        }
        // "int*" is a list whose items are each read as "int".
        if (kind.ends_with('*')) return read_list(kind.substr(0, kind.size() - 1), value);
        if (kind == "texts") return read_list("text", value);
        if (kind == "prefixes") return read_list("prefix", value);
        // The keys are free here; only the entries have a kind.
        if (kind == "maps" || kind == "lists") {
            if (!value.mapping()) return refuse(value, "map");
            for (auto const& [_, entry] : *value.mapping())
                TRY(read(kind == "maps" ? "map" : "texts", entry));
            return {};
        }
        if (kind == "prefix") return value.mapping() ? Result<>() : check_prefix(text_of(value));
        if (auto const known = std::ranges::find(words, kind, &Words::kind); known != words.end()) {
            // The value is lowered before it is compared, so "Rule" passes as "rule", and the
            // words in the table must be in lower case.
            if (std::ranges::count(known->known, ascii_lower(text_of(value))) > 0) return {};
            return fail("{}", known->refusal);
        }
        // The kind must be in `kinds` by now, since the result is used as found. A new kind in a
        // field table needs a row there or a branch above.
        auto const* plain = std::ranges::find(kinds, kind, &Kind::name);
        return plain->fits(value) ? Result<>() : refuse(value, plain->shown);
    }

    Result<> end() const {
        if (faults_.empty()) return {};
        return fail("yaml: unmarshal errors:\n{}", fmt::join(faults_, "\n"));
    }

private:
    Result<> read_list(std::string_view kind, Value const& value) {
        if (!value.list()) return refuse(value, fmt::format("a list of {}", kind));
        for (auto const& item : *value.list()) TRY(read(kind, item));
        return {};
    }

    // Doesn't end the reading.
    Result<> refuse(Value const& value, std::string_view wanted) {
        // The text "7890" where an "int" belongs gives "cannot unmarshal !!str `7890` into int".
        // Lists and mappings are shown by their tag alone.
        auto const tag = value.list()         ? "!!seq"
                         : value.mapping()    ? "!!map"
                         : value.is_boolean() ? "!!bool"
                         : value.is_number()  ? "!!int"
                                              : "!!str";
        auto const text = is_scalar(value)
                              ? fmt::format(" `{}`", value.text() ? value.text()->str() : write_json(value))
                              : "";
        faults_.push_back(fmt::format("  cannot unmarshal {}{} into {}", tag, text, wanted));
        return {};
    }

    std::vector<std::string> faults_;
};
}  // namespace

Result<> check_settings(Value const& config) {
    Reader reader;
    // A failure that ends the reading is returned by itself, without the faults noted before it.
    TRY(reader.read("config.RawConfig", config));
    return reader.end();
}

}  // namespace tolmo::standin
