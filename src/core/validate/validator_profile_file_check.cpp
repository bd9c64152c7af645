#include <filesystem>

#include "base/ascii_lower.h"
#include "base/files.h"
#include "base/mask.h"
#include "base/text_checks.h"
#include "base/white_space.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-profile-script/profile_script.h"
#include "core/validate/geo_data.h"
#include "core/validate/geo_data_files.h"
#include "core/validate/validator.h"
#include "corelink/core_words.h"
#include "data/yaml.h"

namespace tolmo {

namespace {

using namespace std::chrono_literals;
using enum ValidationErrorKind;

constexpr auto script_check_deadline = 30s;
constexpr auto category = LogCategory::Validate;

// ".yaml" is a name, not an extension.
bool has_extension(std::string const& file, std::string_view extension) {
    return ascii_lower(std::filesystem::path(file).extension().native()) == extension;
}

template <class Test>
std::size_t count_lines(std::string_view text, Test test) {
    std::size_t count = 0;
    for (std::size_t begin = 0, end; begin < text.size(); begin = end + 1) {
        end = std::min(text.find('\n', begin), text.size());
        count += test(text.substr(begin, end - begin));
    }
    return count;
}

// For a file without a known extension.
bool looks_like_script(std::string_view text, std::string const& file) {
    auto is_item = [](std::string_view line) { return trimmed(line).starts_with("- "); };
    auto has_colon = [](std::string_view line) { return line.find(": ") != line.npos; };
    auto yaml_like = contains_any(text, {": ", "#", "---"}) || count_lines(text, is_item) > 0;
    auto script_like =
        contains_any(text, {"function ", "const ", "let ", "var ", "//", "/*", "*/", "export ", "import "});

    if (script_like && !yaml_like) return true;
    if (script_like && contains_any(text, {"function main", "module.exports", "export default"})) return true;
    if (script_like == yaml_like && count_lines(text, has_colon) <= 2)
        log_debug(category, "无法确定文件类型，默认当作YAML处理: {}", file);
    return false;
}

ValidationOutcome check_yaml_syntax(std::string const& file) {
    log_info(category, "开始检查文件: {}", file);
    auto text = read_text(file);
    if (!text) {
        auto error = text.failure().full();
        log_error(category, "Failed to read file {}: {}", file, error);
        return validation::Invalid{FileRead, "Failed to read file: " + error};
    }
    log_info(category, "进行YAML语法检查");
    if (auto read = read_core_yaml(*text); !read) {
        log_error(category, "YAML syntax error in {}: {}", file, mask_urls_in_text(read.failure().full()));
        return ValidationOutcome::invalid_yaml(read.failure());
    }
    log_info(category, "YAML语法检查通过");
    return {};
}

Result<ValidationOutcome> check_script_syntax(std::string const& file, Wait const& wait) {
    log_info(category, "检测到脚本文件，使用JavaScript验证: {}", file);
    auto text = read_text(file);
    if (!text) {
        auto error = text.failure().full();
        log_warn(category, "Failed to read script file {}: {}", file, error);
        return ValidationOutcome(validation::Invalid{FileRead, "Failed to read script file: " + error});
    }
    log_debug(category, "验证脚本文件: {}", file);
    auto check = validate_profile_script(*text, Wait(wait, script_check_deadline));
    if (!check) {
        if (wait.ended()) return wait.failure();
        auto late = check.failure().find<TimedOut>();
        auto error = late ? "syntax check timed out" : check.failure().full();
        log_warn(category, "Script syntax error in {}: {}", file, error);
        return ValidationOutcome(
            validation::Invalid{ScriptSyntax, "Script syntax error: " + error, fault_of(check.failure())});
    }
    log_debug(category, "脚本语法验证通过: {}", file);
    if (!check->lacks_main) return ValidationOutcome();
    log_warn(category, "脚本缺少main函数: {}", file);
    return ValidationOutcome(validation::Invalid{ScriptMissingMain, "Script must contain a main function"});
}

std::optional<std::size_t> line_in(ValidationOutcome const& outcome) {
    auto const fault = outcome.fault().value_or(Fault());
    auto const said = fault.values.find("said");
    return said == fault.values.end() ? std::nullopt : corelink::line_in(said->second);
}

// For a file that the user knows, so that the line which the core names helps.
Result<ValidationOutcome> with_line(Result<ValidationOutcome> outcome) {
    if (auto const line = outcome ? line_in(*outcome) : std::nullopt)
        std::get<validation::Invalid>(*outcome).fault->values.emplace("line", std::to_string(*line));
    return outcome;
}

}  // namespace

Result<ValidationOutcome> Validator::validate_profile_file(std::string const& file, bool is_merge_file,
                                                           Wait const& wait) const {
    if (needs_.exiting) {
        log_info(LogCategory::Core, "应用正在退出，跳过验证");
        return ValidationOutcome(validation::Skipped{ValidationSkipReason::Exiting});
    }
    std::error_code unknown;
    if (!std::filesystem::exists(file, unknown))
        return ValidationOutcome(validation::Invalid{FileMissing, "File not found: " + file});
    if (is_merge_file) {
        log_info(category, "检测到Merge文件，仅进行语法检查: {}", file);
        return check_yaml_syntax(file);
    }
    needs_.prepare_files(wait);
    auto const check_text = [&](std::string_view text) -> Result<ValidationOutcome> {
        auto config = core_keys_of_text(text);
        if (config && !leave_out_missing_geo_data(*config).empty()) {
            auto const outcome = TRY(check_aside(write_core_yaml(*config), wait));
            if (!line_in(outcome)) return outcome;  // it would be one of another text
        }
        // The core may read a text that the program can't. It gets a folder of its own.
        auto const home =
            TRY(prepare_home_for_check(geo_data_folder(config.value_or(Mapping{{"geox-url", Value()}}))));
        return with_line(run_core_config_check(file, home, wait));
    };
    auto const check_by_core = [&](std::string_view text) -> Result<ValidationOutcome> {
        auto const outcome = TRY(check_text(text));
        // The profile is used without a list that the geo data lack, too.
        auto const values = outcome.fault().value_or(Fault()).values;
        auto const incomplete = values.find("file");
        auto config = incomplete == values.end() ? std::nullopt : core_keys_of_text(text);
        if (!config) return outcome;
        leave_out_missing_geo_data(*config, {incomplete->second});
        return TRY(check_aside(write_core_yaml(*config), wait)).is_valid() ? ValidationOutcome() : outcome;
    };

    if (has_extension(file, ".js")) return check_script_syntax(file, wait);
    if (!has_extension(file, ".yaml") && !has_extension(file, ".yml")) {
        auto text = read_text(file);
        if (!text) {
            // The core's check reports the unreadable file.
            auto error = text.failure().full();
            log_warn(category, "无法读取文件以检测类型: {}, 错误: {}", file, error);
            log_warn(category, "无法确定文件类型: {}, 错误: Failed to read file to detect type: {}", file,
                     error);
            return check_by_core("");
        }
        if (looks_like_script(*text, file)) return check_script_syntax(file, wait);
    }
    log_info(category, "使用Brask内核验证配置文件: {}", file);
    return check_by_core(read_text(file).value_or(""));
}

}  // namespace tolmo
