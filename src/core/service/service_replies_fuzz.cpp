// Each line of the input is a reply of the service. Read as any route's reply, it fails or comes back from what
// is written; only our protocol counts as compatible; and a file that is copied from a series of replies has
// exactly the length that they announce.
#include "base/files.h"
#include "base/utf8.h"
#include "core/service/compatibility.h"
#include "core/service/runtime_files.h"
#include "tests/support/fuzz.h"
#include "tests/support/scripted_service.h"
#include "tests/support/temporary_folder.h"

namespace tolmo::fuzz {
namespace {

using namespace std::chrono_literals;

template <class Data>
std::string reply(Data data) {
    return write_json(Response<Data>{.message = "Success", .data = std::move(data)}) + "\n";
}

template <class Data>
void expect_to_come_back(std::string_view text) {
    auto const read = read_json<Response<Data>>(text);
    if (!read) return expect(!find_invalid_utf8(read.failure().full()), "a failure is not UTF-8");
    auto const written = write_json(*read);
    auto const again = read_json<Response<Data>>(written);
    expect(again && write_json(*again) == written, "differs: " + written);
}

template <class... Data>
void expect_all_to_come_back(std::string_view text) {
    (expect_to_come_back<Data>(text), ...);
}

void check_version(std::string_view text) {
    auto const version = read_json<Response<ProtocolInfo>>(text);
    if (!version) return;
    auto const verdict = check_service_compatibility({*version, core_availability::Ready{}});
    if (verdict.kind != ProbeVerdict::Compatible) return expect(!verdict.text.empty(), "no reason is given");
    auto const can = ServiceCapabilities::of(version->data.value().protocol);
    expect(version->code == 0 && can.staging && can.provider_sync, "compatible: " + std::string(text));
}

void check_file_copy(std::string_view replies) {
    static TemporaryFolder const folder;
    static ScriptedService service;
    static ServiceClient client({.default_timeout = 30s});
    service.forget_requests();
    service.script(std::string(routes::runtime_file.path),
                   [rest = std::make_shared<std::string_view>(replies)](auto&, auto&) {
                       return std::string(take_until(*rest, "\n"));
                   });

    auto staging = StagingFile::create(folder.path() / "file").take();
    auto const copy = RuntimeFiles{client, {}, {}}.decode_runtime_file_chunk("file", staging, Wait());
    if (copy && copy->outcome == RuntimeFileCopy::Outcome::Copied)
        expect(copy->len > 0 && read_bytes(staging.path())->size() == copy->len,
               "the copy's length is wrong");
}

}  // namespace

std::vector<std::string> seeds() {
    needs_own_machine();
    auto const chunk = [](std::string hex) {
        return reply(RuntimeFileOutcome(runtime_file::Chunk{std::move(hex), 3, 1'700'000'000'000'000'000}));
    };
    ProtocolInfo const version{std::string(required_service_build), client_protocol, 5};
    StageRuntimeOutcome refused;
    refused.emplace<stage_outcome::RestartRequired>().reason = stage_rejection::RuntimeUnwritable{"full"};
    return {
        chunk("61fF") + chunk("00") + chunk(""),
        chunk("61") + reply(RuntimeFileOutcome(runtime_file::Absent{})),
        write_json(Response<NoData>{service_code::wrong_session_token, "no"}),
        reply(version),
        reply(InstallationStatus{
            "ab", version, {{"a", core_availability::Ready{}}, {"b", core_availability::Rejected{"c"}}}}),
        reply(ServiceStatusSnapshot{.active_generation = 1, .core_pid = 2, .last_core_exit_reason = "a"}),
        reply(StartBraskResult{{7}, proxy_outcome::DirectFallback{"a"}}),
        reply(StageRuntimeOutcome(stage_outcome::Staged{"/a"})) + reply(refused),
        reply(std::vector<std::string>{"a", "清\n"}) + reply(std::string("6162")),
    };
}

void check(std::string_view input) {
    for (auto rest = input; !rest.empty();) {
        auto const line = take_until(rest, "\n");
        expect_all_to_come_back<NoData, std::string, std::vector<std::string>, ProtocolInfo,
                                InstallationStatus, ServiceStatusSnapshot, StartBraskResult,
                                StageRuntimeOutcome, RuntimeFileOutcome, ProxyApplyOutcome>(line);
        check_version(line);
    }
    if (input.contains("chunk") || input.size() < 64) check_file_copy(input);  // a request takes its time
}

}  // namespace tolmo::fuzz
