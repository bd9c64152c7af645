// The JSON records that the program and the companion service exchange. Both ends read and write them.
//
//     auto request = TRY(read_json<ServiceRequest<RuntimeFileRequest>>(body));
//     auto reply = write_json(Response<RuntimeFileOutcome>{.data = runtime_file::Absent{}});
//
// routes.h says which request gets which reply.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "data/record.h"

namespace tolmo {

// The payload or data of a route that has none: null.
using NoData = std::monostate;

// Requests

struct WindowsIdentity {
    std::string sid;  // see user_id()
    static constexpr auto fields = std::array{field<&WindowsIdentity::sid>()};
};

struct OwnerIdentity {
    WindowsIdentity windows;
    static constexpr auto fields = std::array{field<&OwnerIdentity::windows>().key("Windows")};
};

// The file in `app_data_dir` whose bytes the credentials carry as `token`.
inline constexpr std::string_view owner_token_file = ".brask-tolmo-service-owner-token";
inline constexpr std::size_t owner_token_size = 32;

struct ServiceCredentials {
    OwnerIdentity identity;
    std::string app_data_dir;          // canonical
    std::optional<std::string> token;  // hexadecimal; a secret, never to be logged
    static constexpr auto fields = std::array{
        field<&ServiceCredentials::identity>(),
        field<&ServiceCredentials::app_data_dir>(),
        field<&ServiceCredentials::token>(),
    };
};

// The owner session that an accepted start has opened.
struct SessionCredential {
    std::uint64_t generation = 0;
    std::string token;  // as the start proposed it; a secret, never to be logged
    bool operator==(SessionCredential const&) const = default;
    static constexpr auto fields =
        std::array{field<&SessionCredential::generation>(), field<&SessionCredential::token>()};
};

// The body of every authenticated request.
template <class Payload>
struct ServiceRequest {
    ServiceCredentials credentials;
    std::optional<SessionCredential> session;
    Payload payload;
    static constexpr auto fields = std::array{
        field<&ServiceRequest::credentials>("credentials"),
        field<&ServiceRequest::session>("session").omitted(),
        field<&ServiceRequest::payload>("payload"),
    };
};

struct ExpectedCore {
    std::string name;
    std::optional<std::string> sha256;
    static constexpr auto fields = std::array{field<&ExpectedCore::name>(), field<&ExpectedCore::sha256>()};
};

struct ServiceWriterConfig {
    std::string directory;           // always empty
    std::uint64_t max_log_size = 0;  // in bytes
    std::uint64_t max_log_files = 0;
    static constexpr auto fields = std::array{
        field<&ServiceWriterConfig::directory>(),
        field<&ServiceWriterConfig::max_log_size>(),
        field<&ServiceWriterConfig::max_log_files>(),
    };
};

// A file that the service copies into the core's folder.
struct StagedAsset {
    std::string source;       // absolute
    std::string destination;  // relative to the core's folder
    static constexpr auto fields =
        std::array{field<&StagedAsset::source>(), field<&StagedAsset::destination>()};
};

// A list that the core downloads.
struct StagedRemoteProvider {
    std::string destination;
    std::string url;
    std::string source = {};  // the program's copy, for a core that has none or an older one; may be missing
    static constexpr auto fields = std::array{
        field<&StagedRemoteProvider::destination>(),
        field<&StagedRemoteProvider::url>(),
        field<&StagedRemoteProvider::source>().defaulted(),
    };
};

struct StageRuntimeRequest {
    std::string yaml;
    std::vector<StagedAsset> assets;
    std::vector<StagedRemoteProvider> remote_providers;
    std::string core_path;
    static constexpr auto fields = std::array{
        field<&StageRuntimeRequest::yaml>(),
        field<&StageRuntimeRequest::assets>(),
        field<&StageRuntimeRequest::remote_providers>(),
        field<&StageRuntimeRequest::core_path>(),
    };
};

namespace proxy_request {
struct Disabled {};
struct Global {
    std::string host;
    std::uint16_t port = 0;
    std::string bypass;
    static constexpr auto fields =
        std::array{field<&Global::host>(), field<&Global::port>(), field<&Global::bypass>()};
};
struct Pac {
    std::string url;
    static constexpr auto fields = std::array{field<&Pac::url>()};
};
}  // namespace proxy_request

struct SystemProxyRequest : std::variant<proxy_request::Disabled, proxy_request::Global, proxy_request::Pac> {
    using variant::variant;
    static constexpr Rules rules{.keys_written = Spelling::snake_case, .tag = "mode"};
};

struct StartBraskRequest {
    StageRuntimeRequest runtime;
    std::string proposed_session_token;
    std::optional<SystemProxyRequest> macos_proxy;  // always null
    static constexpr auto fields = std::array{
        field<&StartBraskRequest::runtime>(),
        field<&StartBraskRequest::proposed_session_token>(),
        field<&StartBraskRequest::macos_proxy>(),
    };
};

struct RuntimeFileRequest {
    std::string destination;  // relative to the core's folder
    std::uint64_t offset = 0;
    static constexpr auto fields =
        std::array{field<&RuntimeFileRequest::destination>(), field<&RuntimeFileRequest::offset>()};
};

// Replies

// The codes of a refusal.
namespace service_code {
inline constexpr std::uint16_t unauthorized = 1001;
inline constexpr std::uint16_t not_active_owner = 1002;
inline constexpr std::uint16_t core_not_approved = 1003;
inline constexpr std::uint16_t invalid_core_path = 1004;
inline constexpr std::uint16_t invalid_runtime_path = 1005;
inline constexpr std::uint16_t other_failure = 1007;
inline constexpr std::uint16_t wrong_session_token = 1008;
inline constexpr std::uint16_t core_execution_busy = 1010;
inline constexpr std::uint16_t core_unanswering = 1011;  // it was started, and has opened no socket in time
inline constexpr std::uint16_t app_data_not_owned = 1012;
inline constexpr std::uint16_t core_ended = 1013;  // at its start; the message ends with its last line
}  // namespace service_code

template <class Data>
struct Response {
    std::uint16_t code = 0;  // any other than 0 is a refusal
    std::string message = {};
    std::optional<Data> data = {};
    static constexpr auto fields = std::array{
        field<&Response::code>("code"),
        field<&Response::message>("message"),
        field<&Response::data>("data"),
    };
};

// Failures call it "Response", whatever its data.
template <class Data>
struct shapes::Of<Response<Data>> {
    static Shape const& get() {
        static RecordShape const shape("Response", copy<Response<Data>>, Response<Data>::fields, {});
        return shape;
    }
};

struct ProtocolVersion {
    std::uint16_t epoch = 0;
    std::uint16_t revision = 0;
    static constexpr auto fields =
        std::array{field<&ProtocolVersion::epoch>(), field<&ProtocolVersion::revision>()};
};

struct ProtocolInfo {
    std::string build_version;
    ProtocolVersion protocol;
    std::uint16_t min_client_revision = 0;
    static constexpr auto fields = std::array{
        field<&ProtocolInfo::build_version>(),
        field<&ProtocolInfo::protocol>(),
        field<&ProtocolInfo::min_client_revision>(),
    };
};

enum class ServiceState { Starting, Running, RecoveringCore, RecoveringIpc, Fatal };
constexpr auto words(ServiceState) { return words_as_named<ServiceState>(); }

struct ServiceStatusSnapshot {
    bool is_active = false;  // the service holds a session for the owner that asks
    std::optional<std::uint64_t> active_generation;
    ServiceState service_state = ServiceState::Starting;
    std::optional<std::uint32_t> core_pid;
    std::optional<std::uint64_t> core_started_at;
    std::optional<std::string> last_core_exit_reason;
    std::uint32_t restart_count = 0;
    std::optional<std::uint64_t> last_recovery_at;
    bool desired_core_should_be_running = false;
    std::uint64_t desired_generation = 0;
    std::uint64_t desired_updated_at = 0;
    std::optional<std::string> desired_persistence_error;
    static constexpr auto fields = std::array{
        field<&ServiceStatusSnapshot::is_active>(),
        field<&ServiceStatusSnapshot::active_generation>(),
        field<&ServiceStatusSnapshot::service_state>(),
        field<&ServiceStatusSnapshot::core_pid>(),
        field<&ServiceStatusSnapshot::core_started_at>(),
        field<&ServiceStatusSnapshot::last_core_exit_reason>(),
        field<&ServiceStatusSnapshot::restart_count>(),
        field<&ServiceStatusSnapshot::last_recovery_at>(),
        field<&ServiceStatusSnapshot::desired_core_should_be_running>(),
        field<&ServiceStatusSnapshot::desired_generation>(),
        field<&ServiceStatusSnapshot::desired_updated_at>(),
        field<&ServiceStatusSnapshot::desired_persistence_error>(),
    };
};

namespace core_availability {
struct Ready {};
struct Missing {};
struct Rejected {
    std::string reason;
    static constexpr auto fields = std::array{field<&Rejected::reason>()};
};
struct DigestMismatch {};
}  // namespace core_availability

struct CoreAvailability : std::variant<core_availability::Ready, core_availability::Missing,
                                       core_availability::Rejected, core_availability::DigestMismatch> {
    using variant::variant;
    static constexpr Rules rules{.keys_written = Spelling::snake_case, .tag = "state"};
};

struct CoreInspection {
    std::string name;
    CoreAvailability availability;
    static constexpr auto fields =
        std::array{field<&CoreInspection::name>(), field<&CoreInspection::availability>()};
};

struct InstallationStatus {
    std::string service_sha256;
    ProtocolInfo protocol;
    std::vector<CoreInspection> cores;
    bool core_busy = false;  // the service has an active or recovering core session, for any owner
    static constexpr auto fields = std::array{
        field<&InstallationStatus::service_sha256>(),
        field<&InstallationStatus::protocol>(),
        field<&InstallationStatus::cores>(),
        field<&InstallationStatus::core_busy>(),
    };
};

namespace proxy_outcome {
struct NotRequested {};
struct Applied {};
struct DirectFallback {
    std::string message;
    static constexpr auto fields = std::array{field<&DirectFallback::message>()};
};
}  // namespace proxy_outcome

struct ProxyApplyOutcome
    : std::variant<proxy_outcome::NotRequested, proxy_outcome::Applied, proxy_outcome::DirectFallback> {
    using variant::variant;
    static constexpr Rules rules{.keys_written = Spelling::snake_case, .tag = "status"};
};

struct OwnerSessionHandle {
    std::uint64_t generation = 0;
    static constexpr auto fields = std::array{field<&OwnerSessionHandle::generation>()};
};

struct StartBraskResult {
    OwnerSessionHandle session;
    ProxyApplyOutcome proxy_outcome;
    static constexpr auto fields =
        std::array{field<&StartBraskResult::session>(), field<&StartBraskResult::proxy_outcome>()};
};

namespace stage_rejection {
struct CoreNotRunning {};
struct CorePathChanged {};
struct RuntimeUnwritable {
    std::string detail;
    static constexpr auto fields = std::array{field<&RuntimeUnwritable::detail>()};
};
struct CoreRestarted {};
}  // namespace stage_rejection

struct StageRejection : std::variant<stage_rejection::CoreNotRunning, stage_rejection::CorePathChanged,
                                     stage_rejection::RuntimeUnwritable, stage_rejection::CoreRestarted> {
    using variant::variant;
    static constexpr Rules rules{.keys_written = Spelling::snake_case, .tag = "reason"};
};

namespace stage_outcome {
struct Staged {
    std::string config_path;  // of the core, which reloads it without being told the path
    static constexpr auto fields = std::array{field<&Staged::config_path>()};
};
struct RestartRequired {
    StageRejection reason;
    static constexpr auto fields = std::array{field<&RestartRequired::reason>()};
};
}  // namespace stage_outcome

struct StageRuntimeOutcome : std::variant<stage_outcome::Staged, stage_outcome::RestartRequired> {
    using variant::variant;
    static constexpr Rules rules{.keys_written = Spelling::snake_case, .tag = "outcome"};
};

namespace runtime_file {
struct Chunk {
    std::string hex;                        // the bytes from the requested offset on
    std::uint64_t len = 0;                  // of the whole file
    std::optional<std::uint64_t> mtime_ns;  // since 1970
    static constexpr auto fields =
        std::array{field<&Chunk::hex>(), field<&Chunk::len>(), field<&Chunk::mtime_ns>()};
};
struct Absent {};
}  // namespace runtime_file

struct RuntimeFileOutcome : std::variant<runtime_file::Chunk, runtime_file::Absent> {
    using variant::variant;
    static constexpr Rules rules{.keys_written = Spelling::snake_case, .tag = "outcome"};
};

}  // namespace tolmo
