#include "utils/yaml_mapping.h"

#include <algorithm>

#include "base/files.h"
#include "base/mask.h"
#include "base/utf8.h"
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-logging/log.h"

namespace tolmo {

namespace {

bool is_short_id(Value const& key) { return key.untagged() == "short-id"; }

bool has_numeric_short_id(Value const& value) {
    if (auto* list = value.list()) return std::ranges::any_of(*list, has_numeric_short_id);
    if (!value.mapping()) return false;
    return std::ranges::any_of(*value.mapping(), [](Entry const& entry) {
        return (entry.value.is_number() && is_short_id(entry.key)) || has_numeric_short_id(entry.value);
    });
}

// Whether `b` is `a` with some short-ids turned from numbers into texts, and nothing else.
bool same_except_short_id(Value const& a, Value const& b) {
    if (a.list() && b.list()) return std::ranges::equal(*a.list(), *b.list(), same_except_short_id);
    if (!a.mapping() || !b.mapping()) return a == b;
    return std::ranges::equal(*a.mapping(), *b.mapping(), [](Entry const& a, Entry const& b) {
        bool is_mended = is_short_id(a.key) && a.value.is_number() && b.value.text();
        return a.key == b.key && (is_mended || same_except_short_id(a.value, b.value));
    });
}

// Puts quotes around the hexadecimal digits after each "short-id:".
std::string quote_short_ids(std::string_view text) {
    constexpr std::string_view key = "short-id:";
    std::string quoted;
    for (;;) {
        auto found = text.find(key);
        auto start = found == text.npos ? text.size() : text.find_first_not_of(" \t", found + key.size());
        start = std::min(start, text.size());
        quoted += text.substr(0, start);
        text.remove_prefix(start);
        if (found == text.npos) return quoted;

        auto length = std::min(text.find_first_not_of("0123456789abcdefABCDEF"), text.size());
        bool ends_there = length == text.size() || std::string_view("\t\r\n ,}").contains(text[length]);
        auto quote = length > 0 && ends_there ? "\"" : "";
        quoted.append(quote).append(text.substr(0, length)).append(quote);
        text.remove_prefix(length);
    }
}

Value mend_short_ids(Value document, std::string_view text, std::filesystem::path const& file,
                     YamlReading read) {
    if (!has_numeric_short_id(document)) return document;
    auto mended = read(quote_short_ids(text));
    if (mended && same_except_short_id(document, *mended)) return mended.take();
    log_warn(LogCategory::Config, "kept numeric short-id in {}", shown(file));
    return document;
}

}  // namespace

Result<Mapping> parse_yaml_mapping(std::string_view text, std::filesystem::path const& file,
                                   PostNotice const& post_notice, YamlReading read) {
    auto parsed = read(text);
    if (!parsed) {
        TRY(require_utf8(text).context("failed to read the file \"{}\"", shown(file)));
        auto error = mask_urls_in_text(parsed.failure().full());
        auto const problem = retold(saying(error, parsed.failure()), "YAML syntax error: {}", error)
                                 .with(Fault{FaultKind::YamlSyntax});
        auto const notice = retold(problem, "YAML syntax error in {}: {}", shown(file), error);
        log_error(LogCategory::Config, "{}", notice.message());
        post_notice("config_validate::yaml_syntax_error", notice);
        return problem;
    }
    auto document = mend_short_ids(parsed.take(), text, file, read);
    // Merge keys are rare, and quicker to look for in the text than in the tree.
    if (text.contains("<<"))
        document =
            TRY(apply_merge_keys(std::move(document)).context("failed to apply merge \"{}\"", shown(file)));
    if (!document.mapping())
        return fail("failed to transform to yaml mapping \"{}\"", shown(file))
            .with(Fault{FaultKind::YamlMapping});
    return *document.mapping();
}

Result<Mapping> read_mapping(std::filesystem::path const& file, PostNotice const& post_notice,
                             YamlReading read) {
    // If it can't be looked at, reading it fails with the reason.
    std::error_code error;
    if (!std::filesystem::exists(file, error) && !error)
        return fail("file not found \"{}\"", shown(file)).with(Fault{FaultKind::FileMissing});
    // Not read_text: what isn't UTF-8 is refused below.
    auto const text = read_bytes(file).context("failed to read the file \"{}\"", shown(file));
    if (!text) return text.failure().with(Fault{FaultKind::FileRead});
    return parse_yaml_mapping(*text, file, post_notice, read);
}

}  // namespace tolmo
