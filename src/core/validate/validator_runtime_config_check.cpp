#include <ranges>
#include <vector>

#include <unistd.h>

#include "base/files.h"
#include "base/number.h"
#include "base/random.h"
#include "base/shortened.h"
#include "base/white_space.h"
#include "brask-tolmo-logging/log.h"
#include "config/mihomo_yaml.h"
#include "core/validate/core_files.h"
#include "core/validate/geo_data.h"
#include "core/validate/geo_data_files.h"
#include "core/validate/validator.h"
#include "platform/digest.h"
#include "utils/dirs.h"
#include "utils/home_entries.h"

namespace tolmo {

namespace {

constexpr auto category = LogCategory::Validate;

std::string digest_without_accepted_settings(std::string_view yaml) {
    Sha256 digest;
    std::size_t added = 0;
    for (std::size_t begin = 0; begin < yaml.size();) {
        auto const line = yaml.substr(begin, yaml.find('\n', begin) - begin);
        auto const next = std::min(begin + line.size() + 1, yaml.size());
        if (is_always_accepted(line)) {
            digest.add(yaml.substr(added, begin - added));
            added = next;
        }
        begin = next;
    }
    digest.add(yaml.substr(added));
    return digest.finish_hex();
}

ValidationOutcome still_checking() {
    return validation::Invalid{ValidationErrorKind::Timeout, "the core is still checking the configuration",
                               Fault{FaultKind::Timeout}};
}

// In the core's message, "line 9: " becomes "dns: ".
std::string with_keys_for_lines(std::string_view message, std::string_view yaml) {
    constexpr std::string_view opening = "line ";
    std::vector<std::string_view> keys{""};  // by the numbers of their lines
    for (auto const range : std::views::split(yaml, '\n')) {
        auto const line = trimmed({range.begin(), range.end()});
        // An item of a list goes by the list's key: all of its text may be a secret.
        keys.push_back(line.starts_with('-') ? keys.back() : line.substr(0, line.find(':')));
    }
    std::string named;
    for (auto at = message.find(opening); at != message.npos; at = message.find(opening)) {
        auto end = at + opening.size();
        auto const digits = message.substr(end, message.find_first_not_of("0123456789", end) - end);
        auto const number = parse_decimal<std::size_t>(digits).value_or(0);
        bool const is_known =
            number > 0 && number < keys.size() && message.substr(end + digits.size()).starts_with(": ");
        if (is_known) end += digits.size();
        named += is_known ? fmt::format("{}{}", message.substr(0, at), shortened(keys[number], 100, 0))
                          : message.substr(0, end);
        message.remove_prefix(end);
    }
    return named.append(message);
}

}  // namespace

bool is_always_accepted(std::string_view line) {
    struct Setting {
        std::string_view key;
        std::vector<std::string_view> values;  // none: any port
    };
    static std::vector<Setting> const settings{
        {"allow-lan", {"true", "false"}},
        {"mode", {"rule", "global", "direct"}},
        {"log-level", {"debug", "info", "warning", "error", "silent"}},
        {"mixed-port", {}},
        {"socks-port", {}},
        {"port", {}},
    };
    auto const setting = std::ranges::find_if(settings, [&](Setting const& one) {
        return line.starts_with(one.key) && line.substr(one.key.size()).starts_with(": ");
    });
    if (setting == settings.end()) return false;
    auto const value = line.substr(setting->key.size() + 2);
    return setting->values.empty() ? parse_decimal<std::uint16_t>(value).has_value()
                                   : std::ranges::count(setting->values, value) > 0;
}

std::string Validator::runtime_fingerprint(std::string_view yaml, std::filesystem::path const& home) const {
    return sha256_hex(digest_without_accepted_settings(yaml) + '\n' +
                      describe_files(core_files(needs_.core_name(), home)));
}

Result<ValidationOutcome> Validator::validate_runtime_config(std::shared_ptr<std::string const> const& yaml,
                                                             Wait const& wait) {
    auto only_one = runtime_check_.try_lock();
    if (!only_one) {
        log_info(category, "验证已在进行中，跳过新的验证请求");
        return ValidationOutcome(validation::Busy());
    }
    log_info(category, "生成临时配置文件用于验证");
    needs_.prepare_files(wait);
    auto const accepted = TRY(home_path(HomeEntry::AcceptedConfig));
    auto const home = TRY(prepare_home_for_check(geo_data_folder(*yaml)));
    auto const fingerprint = runtime_fingerprint(*yaml, home);
    has_skipped_check_ = read_bytes(accepted).value_or("") == fingerprint;
    if (has_skipped_check_) {
        log_info(category, "配置与上次通过验证的字节一致，跳过内核检查");
        return ValidationOutcome();
    }
    {
        std::lock_guard guard(late_mutex_);
        if (late_checks_.contains(*yaml)) return still_checking();
    }

    auto copy = TRY(home_path(HomeEntry::CheckedConfig));
    TRY(save_file_atomically(copy, *yaml, {.lasting = false}));
    Wait const limit(wait, needs_.time_limit());
    auto const checked = run_core_config_check(TRY(path_to_string(copy)), home, limit);
    if (!checked && limit.timed_out() && !wait.ended()) {
        log_warn(category, "the check takes long, so it goes on beside everything else");
        {
            std::lock_guard guard(late_mutex_);
            late_checks_.insert(*yaml);
        }
        needs_.on_late_check(yaml);
        return still_checking();
    }
    auto outcome = TRY(checked);
    if (outcome.is_valid())
        remember_accepted(fingerprint);
    else if (!needs_.exiting)
        return outcome;  // the copy is kept for inspection
    std::error_code ignored;
    std::filesystem::remove(copy, ignored);
    return outcome;
}

Result<ValidationOutcome> Validator::finish_late_check(std::string_view yaml, Wait const& wait) {
    // Before the check: meanwhile the user may choose another core, or new geo data may come.
    auto const home = prepare_home_for_check(geo_data_folder(yaml));
    auto const fingerprint = home ? runtime_fingerprint(yaml, *home) : "";
    auto outcome = check_aside(yaml, wait);
    {
        std::lock_guard guard(late_mutex_);
        if (auto const late = late_checks_.find(yaml); late != late_checks_.end()) late_checks_.erase(late);
    }
    if (outcome && outcome->is_valid()) remember_accepted(fingerprint);
    return outcome;
}

// A failure only costs another check.
void Validator::remember_accepted(std::string_view fingerprint) const {
    if (auto const accepted = home_path(HomeEntry::AcceptedConfig))
        (void)save_file_atomically(*accepted, fingerprint, {.lasting = false}).ok();
}

bool Validator::must_check_again() {
    if (!has_skipped_check_.exchange(false)) return false;
    auto const accepted = home_path(HomeEntry::AcceptedConfig);
    return accepted && remove_file_if_exists(*accepted).ok();
}

Result<ValidationOutcome> Validator::check_aside(std::string_view yaml, Wait const& wait,
                                                 LogLevel level) const {
    auto const home = TRY(prepare_home_for_check(geo_data_folder(yaml)));
    // Named like an unfinished save, so that the next start removes what a killed program leaves.
    auto const copy = fmt::format("{}.tmp-{}-{}", TRY(home_path(HomeEntry::CheckedConfig)).native(), getpid(),
                                  random_text(21, "0123456789"));
    TRY(save_file_atomically(copy, yaml, {.lasting = false}));
    auto outcome = run_core_config_check(copy, home, wait, level);
    (void)remove_file_if_exists(copy).ok();
    return outcome;
}

Result<ValidationOutcome> Validator::check_part(Mapping config, Wait const& wait) const {
    leave_out_missing_geo_data(config);
    auto const yaml = render_mihomo_yaml(config);
    auto outcome = TRY(check_aside(yaml, wait));
    if (auto* refusal = std::get_if<validation::Invalid>(&outcome)) {
        refusal->message = with_keys_for_lines(refusal->message, yaml);
        if (refusal->fault)
            for (auto& [name, value] : refusal->fault->values) value = with_keys_for_lines(value, yaml);
    }
    return outcome;
}

void Validator::remove_unfinished_check() {
    if (runtime_check_.try_lock()) return;
    std::error_code ignored;
    if (auto copy = home_path(HomeEntry::CheckedConfig)) std::filesystem::remove(*copy, ignored);
}

}  // namespace tolmo
