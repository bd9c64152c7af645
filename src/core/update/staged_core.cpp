#include "core/update/staged_core.h"

#include <sys/stat.h>

#include "base/ascii_lower.h"
#include "base/files.h"
#include "base/folder.h"
#include "base/system_error.h"
#include "base/utf8.h"
#include "base/white_space.h"
#include "brask-tolmo-logging/log.h"
#include "core/update/new_executable.h"
#include "platform/child.h"
#include "zip/gzip.h"
#include "zip/reader.h"

namespace tolmo {

using std::filesystem::path;

namespace {

constexpr std::uint64_t largest_core = 512 << 20;
constexpr std::chrono::seconds version_time{10};

std::atomic<std::uint64_t> staging_counter = 0;

constexpr std::string_view staging_suffix = ".tmp";
std::string staging_prefix(path const& core) { return fmt::format(".{}.", core.filename().string()); }

Result<std::pair<path, Descriptor>> create_unique_staging_file(path const& core) {
    for (int attempt = 0; attempt < 32; ++attempt) {
        auto name = core.parent_path() / fmt::format("{}{}.{}{}", staging_prefix(core), getpid(),
                                                     staging_counter++, staging_suffix);
        auto file = create_new_file(name, true);
        if (file) return std::pair(name, file.take());
        if (!is_system_error(file.failure(), EEXIST))
            return file.failure().context("failed to create " + shown(name));
    }
    return fail("failed to create a unique staging file in {}", shown(core.parent_path()));
}

Result<> extract_core(std::string_view package, Descriptor const& file, Wait const& wait) {
    std::uint64_t size = 0;
    auto write = [&](std::string_view piece) -> Result<> {
        if (wait.ended()) return wait.failure();
        if ((size += piece.size()) > largest_core) return fail("it unpacks to more than 512 MiB");
        return write_all(file.get(), piece);
    };
    if (zip::looks_like_gzip(package))
        return zip::gunzip(package, write).context("failed to extract the core");
    if (!zip::looks_like_zip(package)) return fail("invalid core archive");

    auto const archive = TRY(zip::Reader::in_memory(package).context("invalid core archive"));
    if (archive.entries().empty()) return fail("the core archive is empty");
    return archive.extract(archive.entries().front(), write).context("failed to extract the core");
}

}  // namespace

Result<std::string> read_core_version(path const& core, Wait const& wait) {
    Wait const soon(wait, version_time);
    Program const program{.path = core, .arguments = {"-v"}, .knows_our_environment = false};
    auto const run = TRY(start_new_executable(soon, [&] {
                             return run_program(program, soon, 64 << 10);
                         }).context("failed to run {} -v", shown(core)));
    if (run.code != 0)
        return fail("{} -v exited with {}", shown(core),
                    run.code ? fmt::format("exit status: {}", *run.code) : "a signal");

    auto const output = repair_utf8(run.out);
    auto rest = trimmed(output);
    for (int skipped = 0; skipped < 2; ++skipped) rest = trimmed(rest.substr(find_white_space(rest)));
    if (rest.empty()) return fail("unexpected version output from {}: {}", shown(core), output);
    return std::string(rest.substr(0, find_white_space(rest)));
}

bool is_usable_core_version(std::string_view text) {
    constexpr std::string_view marks = "-._", allowed = "0123456789abcdefghijklmnopqrstuvwxyz-._";
    return !text.empty() && text.size() <= 64 && !marks.contains(text.front()) &&
           ascii_lower(text).find_first_not_of(allowed) == text.npos;
}

Result<StagedCore> StagedCore::unpack(path const& managed_core, std::string_view package,
                                      std::string_view expected_version, Wait const& wait) {
    auto [name, file] = TRY(create_unique_staging_file(managed_core));
    StagedCore staged(name);
    TRY(extract_core(package, file, wait)
            .context("failed to unpack the core package for {}", expected_version));
    fchmod(file.get(), 0755);  // other users may run the program from this folder too
    TRY(flush_and_close(file).context("failed to flush {}", shown(name)));

    auto const version = TRY(read_core_version(name, wait).context("the staged core is not runnable"));
    if (version != expected_version)
        return fail("the staged core reports {}, expected {}", version, expected_version);
    return staged;
}

StagedCore::~StagedCore() {
    if (!path_.empty() && unlink(path_.c_str()) != 0 && errno != ENOENT)
        log_warn(LogCategory::Core, "core upgrade: failed to clean {}: {}", shown(path_),
                 SystemError().message());
}

Result<> StagedCore::replace_core_binary(path const& managed_core) const {
    if (rename(path_.c_str(), managed_core.c_str()) == 0) return {};
    return SystemError().context("failed to publish the core to {}", shown(managed_core));
}

void StagedCore::remove_leftovers(path const& managed_core) {
    auto const prefix = staging_prefix(managed_core);
    for (auto const& file : list_folder(managed_core.parent_path()).value_or({}))
        if (auto const name = file.filename().string();
            name.starts_with(prefix) && name.ends_with(staging_suffix))
            unlink(file.c_str());
}

}  // namespace tolmo
