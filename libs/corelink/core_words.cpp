#include "corelink/core_words.h"

namespace tolmo::corelink {

namespace {

using enum FaultKind;

// Up to the closing quote; the core escapes quotes, backslashes and line breaks.
std::string quoted_text(std::string_view text) {
    std::string plain;
    for (std::size_t i = 0; i < text.size() && text[i] != '"'; ++i) {
        bool const is_escaped = text[i] == '\\' && i + 1 < text.size();
        if (is_escaped) ++i;
        plain += is_escaped && text[i] == 'n' ? '\n' : text[i];
    }
    return plain;
}

// Of `level=error msg="…"` or `panic: …`.
std::optional<std::string> error_in(std::string_view line) {
    constexpr std::string_view crash = "panic: ";
    if (line.starts_with(crash)) return std::string(line.substr(crash.size()));
    for (std::string_view const mark : {"level=error msg=", "level=fatal msg="}) {
        auto const at = line.find(mark);
        if (at == line.npos) continue;
        auto const message = line.substr(at + mark.size());
        return message.starts_with('"') ? quoted_text(message.substr(1)) : std::string(message);
    }
    return std::nullopt;
}

std::optional<std::string> last_error_in(std::string_view output) {
    while (!output.empty()) {
        auto const start = output.rfind('\n') + 1;  // 0 without one
        if (auto error = error_in(output.substr(start))) return error;
        output = output.substr(0, start == 0 ? 0 : start - 1);
    }
    return std::nullopt;
}

// `can't download GeoSite.dat: Get "https://…": …`. Without an address the core couldn't save the file.
std::optional<Fault> missing_geo_data(std::string_view text) {
    constexpr std::string_view opening = "can't download ";
    auto const start = text.find(opening);
    if (start == text.npos) return std::nullopt;
    auto const rest = text.substr(start + opening.size());
    auto const colon = rest.find(": ");
    auto const quote = rest.find('"');
    if (colon == rest.npos || quote == rest.npos) return std::nullopt;
    std::string file(rest.substr(0, colon));
    if (file == "MMDB") file = "geoip.metadb";
    if (file == "ASN") file = "ASN.mmdb";
    auto const address = rest.substr(quote + 1);
    return Fault{GeoDataMissing,
                 {{"file", std::move(file)}, {"address", std::string(address.substr(0, address.find('"')))}}};
}

Fault find_fault(std::string_view text, FaultKind otherwise) {
    if (auto missing = missing_geo_data(text)) return *std::move(missing);
    if (text.contains("invalid tun stack")) return {CoreTooOld};
    if (text.contains("into config.RawConfig")) return {NoConfiguration};
    return {otherwise};
}

}  // namespace

Fault fault_in(std::string_view output, FaultKind otherwise) {
    auto said = last_error_in(output);
    auto fault = find_fault(said ? *said : output, otherwise);
    if (said) fault.values["said"] = *std::move(said);
    return fault;
}

}  // namespace tolmo::corelink
