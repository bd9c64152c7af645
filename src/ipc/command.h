// Commands that the page calls by name. Each is a function and one row:
//
//     Result<std::string> read_profile_file(Profiles& profiles, Wait const& wait, std::string index);
//
//     constexpr Command profile_commands[] = {
//         command<read_profile_file>("read_profile_file", {"index"}).fails("PROFILE_READ_FAILED"),
//         command<&Profiles::list>("get_profiles"),
//     };
//
// Everything else follows from the function's type. What it takes is
//     Service&       a service that `AppServices` has registered; a member's object too
//     Wait const&    makes it run as a task, which may wait. Without it the command runs at once on
//                    the event loop's thread and must be quick
//     ChannelOf<T>   sends the page messages while the command runs
//     anything else  read from the call, under the name in the row in camelCase; a std::optional
//                    may be missing or null
// It gives a value, a Result of one, or nothing; all of these become JSON, a Payload stays as it is.
//
// Failures reject the call with a CommandFailure that holds the outermost text, unless the row says
//     .fails("CODE")          the code, and the text with all causes
//     .fails_briefly("CODE")  the code, and the outermost text
//     .or_proxy_code()        the text with all causes; a system-proxy failure among them gives the code
//     .fails_as_text()        no record, just the outermost text
//
// The row is also the command's description (type_export/signature.h), from which the page's types are
// printed. What the function's type can't tell:
//     .may_fail()             the page is promised a failure type, although the function returns no Result
//     .in_128_bits()          the result is described as a number of that width
//     .doc(" For readers.")   with a blank first: tools get the text as it would stand after "//"
#pragma once

#include <source_location>

#include "data/json.h"
#include "ipc/command_failure.h"
#include "ipc/services.h"
#include "shell/page.h"
#include "tracing-marlow/span.h"

namespace tolmo {

struct Command;

// A call on its way into its function.
struct CommandCall {
    Command const& command;
    Value arguments;
    bool bytes;  // it came with a raw body, so there are no arguments
    std::shared_ptr<Page> page;
    Services const& services;
    Wait const& wait;
};

// A call that doesn't fit its command. The page gets the text alone.
struct BadCall {
    std::string text;
    std::string message() const { return text; }
};

template <class T>
class ChannelOf {
public:
    explicit ChannelOf(Channel channel) : channel_(std::move(channel)) {}
    // See Channel for both.
    bool send(T const& message, Wait const& wait) const { return channel_.send(write_json(message), wait); }
    std::stop_token gone() const { return channel_.gone(); }

private:
    Channel channel_;
};

// The type of an argument or a result.
struct CommandType {
    enum class Kind : std::uint8_t {
        none,  // the function returns void
        value,
        bytes,    // a Payload
        channel,  // of such values
        feed,     // a channel that also carries texts, when the feed breaks
    };
    Kind kind = Kind::none;
    Shape const& (*shape)() = nullptr;
};

struct Command {
    std::string_view name;
    std::array<std::string_view, 4> arguments;  // as in the function; the page writes them in camelCase
    Result<Payload> (*run)(CommandCall const&);
    void (*check)(Services const&);  // throws when a service is missing
    bool is_task;
    std::array<CommandType, 4> argument_types{};
    CommandType result_type{};
    bool can_fail = false;
    bool has_128_bits = false;
    FailureForm failure{};
    std::string_view description{};
    std::uint32_t line = 0;  // of its row, for the trace span

    constexpr Command fails(std::string_view code) const {
        return with({.code = code, .with_causes = true, .proxy_code = failure.proxy_code});
    }
    constexpr Command fails_briefly(std::string_view code) const { return with({.code = code}); }
    constexpr Command or_proxy_code() const {
        return with({.code = failure.code, .with_causes = true, .proxy_code = true});
    }
    constexpr Command fails_as_text() const { return with({.as_text = true}); }
    constexpr Command may_fail() const { return with(failure); }
    constexpr Command in_128_bits() const {
        auto copy = *this;
        copy.has_128_bits = true;
        return copy;
    }
    constexpr Command doc(std::string_view text) const {
        auto copy = *this;
        copy.description = text;
        return copy;
    }

private:
    constexpr Command with(FailureForm form) const {
        auto copy = *this;
        copy.failure = form;
        copy.can_fail = true;
        return copy;
    }
};

namespace ipc {

// The parameters of a command's function.
template <class P>
constexpr bool is_wait = std::same_as<P, Wait const&>;
template <class P>
constexpr bool is_service = std::is_lvalue_reference_v<P> && !std::is_const_v<std::remove_reference_t<P>>;
template <class P>
constexpr bool is_read = !is_wait<P> && !is_service<P>;
// What is kept for one of them until the call.
template <class P>
using Kept = std::conditional_t<is_read<P>, std::remove_cvref_t<P>, P>;

template <class T>
constexpr bool is_optional = false;
template <class T>
constexpr bool is_optional<std::optional<T>> = true;

template <class T>
constexpr bool is_result = false;
template <class T>
constexpr bool is_result<Result<T>> = true;

template <class T>
constexpr CommandType type_of{CommandType::Kind::value, &shape_of<T>};
template <>
inline constexpr CommandType type_of<void>{};
template <>
inline constexpr CommandType type_of<Payload>{CommandType::Kind::bytes};
template <class T>
constexpr CommandType type_of<ChannelOf<T>>{CommandType::Kind::channel, &shape_of<T>};
template <class T>
constexpr CommandType type_of<Result<T>> = type_of<std::conditional_t<std::is_void_v<T>, std::monostate, T>>;

// Returns the function's arguments, one after the other. After a failure the rest are placeholders.
class ArgumentReader {
public:
    explicit ArgumentReader(CommandCall const& call) : call_(call) {}

    template <class P>
    Kept<P> take() {
        if constexpr (is_wait<P>) {
            return call_.wait;
        } else if constexpr (is_service<P>) {
            return call_.services.get<std::remove_reference_t<P>>();
        } else if constexpr (type_of<Kept<P>>.kind == CommandType::Kind::channel) {
            Span span(span_name);
            return Kept<P>(take_channel());
        } else {
            static_assert(is_readable<Kept<P>>, "this parameter can't be read from a call");
            Span span(span_name);
            auto const* value = find(is_optional<Kept<P>>);
            if (!value) return {};
            auto read = from_value<Kept<P>>(*value);
            if (!read) return refuse(read.failure().full()), Kept<P>();
            return read.take();
        }
    }

    Channel take_channel();

    // What the page gets in place of a result; empty until an argument is refused.
    std::string const& problem() const { return problem_; }

private:
    static constexpr std::string_view span_name = "ipc::request::deserialize_arg";

    // Advances to the next argument. Returns null if it is missing, which only an optional one may be.
    Value const* find(bool is_optional);
    void refuse(std::string_view problem);

    // Without the plugin that it may belong to.
    std::string_view command_name() const;

    CommandCall const& call_;
    std::size_t next_ = 0;
    std::string key_;
    std::string problem_;
};

template <class T>
Result<Payload> to_payload(T const& result) {
    return Payload{write_json(result)};
}
inline Result<Payload> to_payload(Payload result) { return result; }
template <class T>
Result<Payload> to_payload(Result<T> result) {
    if (!result) return result.failure();
    if constexpr (std::is_void_v<T>)
        return Payload();
    else
        return to_payload(result.take());
}

template <auto function, class R, class... P>
Result<Payload> run(CommandCall const& call) {
    ArgumentReader reader(call);
    std::tuple<Kept<P>...> arguments{reader.take<P>()...};  // in braces: from the first to the last
    if (!reader.problem().empty()) return BadCall{reader.problem()};
    if constexpr (std::is_void_v<R>)
        return std::apply(function, std::move(arguments)), Payload();
    else
        return to_payload(std::apply(function, std::move(arguments)));
}

template <class P>
void check_service(Services const& services) {
    if constexpr (is_service<P>) services.get<std::remove_reference_t<P>>();
}

using Names = std::initializer_list<std::string_view>;

template <auto function, class R, class... P>
consteval Command describe(std::string_view name, Names names) {
    if (names.size() != (std::size_t(is_read<P>) + ... + 0)) throw "one name for each argument from the page";
    Command command{.name = name,
                    .run = run<function, R, P...>,
                    .check = [](Services const& services) { (check_service<P>(services), ...); },
                    .is_task = (is_wait<P> || ...),
                    .result_type = type_of<std::remove_cvref_t<R>>,
                    .can_fail = is_result<R>};
    std::ranges::copy(names, command.arguments.begin());
    std::size_t next = 0;
    [[maybe_unused]] auto add = [&]<class One>() {
        if constexpr (is_read<One>) command.argument_types[next++] = type_of<Kept<One>>;
    };
    (add.template operator()<P>(), ...);
    return command;
}
template <auto function, class R, class... P>
consteval Command describe(R (*)(P...), std::string_view name, Names names) {
    return describe<function, R, P...>(name, names);
}
template <auto function, class R, class S, class... P>
consteval Command describe(R (S::*)(P...), std::string_view name, Names names) {
    return describe<function, R, S&, P...>(name, names);
}
template <auto function, class R, class S, class... P>
consteval Command describe(R (S::*)(P...) const, std::string_view name, Names names) {
    return describe<function, R, S&, P...>(name, names);
}

}  // namespace ipc

template <auto function>
consteval Command command(std::string_view name, ipc::Names names = {},
                          std::source_location row = std::source_location::current()) {
    auto command = ipc::describe<function>(function, name, names);
    command.line = row.line();
    return command;
}

}  // namespace tolmo
