/*
 * Takes calls from the page to their functions and answers them. The constructor builds the table
 * of commands; `handle` then checks the grant, finds the row and chooses the thread, and `run`
 * parses the arguments, calls the function and resolves or rejects the call.
 */
#include "ipc/dispatch.h"

#include "data/json.h"
#include "tracing-marlow/span.h"

namespace tolmo {

CommandDispatch::CommandDispatch(CommandGrantTable const& grants, Services services,
                                 std::vector<std::span<Command const>> const& commands, ThreadPool& pool)
    : grants_(grants), services_(std::move(services)), tasks_(pool) {
    for (auto const& rows : commands) {
        for (auto const& command : rows) {
            // The table keeps pointers to the rows, which therefore must outlive it.
            if (!commands_.emplace(command.name, &command).second)
                throw std::logic_error(fmt::format(
                    "Command '{}' is registered multiple times. Remove the duplicate registration.",
                    command.name));
            // A missing service shows at construction, not at the first call.
            command.check(services_);
        }
    }
}

void CommandDispatch::handle(PageCall call) {
    CallOrigin from{call.window, call.window, is_own_page(call.url)};
    // Asked before the lookup, so a name without a grant gets the same answer whether or not it
    // exists.
    if (!grants_.admits(call.command, from))
        return call.answer.reject({write_json(fmt::format("Command {} not allowed by ACL", call.command))});

    auto found = commands_.find(call.command);
    if (found == commands_.end())
        return call.answer.reject({write_json(fmt::format("Command {} not found", call.command))});

    auto const& command = *found->second;
    Span span("ipc::request::handler");
    span.record("cmd", command.name);
    span.record("kind", command.is_task ? "async" : "sync");
    span.record("loc.line", command.line);
    // Always the same, but a user's filter for the log may name these fields.
    span.record("loc.col", 0);
    span.record("is_internal", false);
    if (!command.is_task) return run(command, std::move(call), Wait());
    // The task outlasts `handle`, so it owns the call; `command` refers to the row itself.
    tasks_.run([this, &command, call = std::move(call)](Wait const& wait) mutable {
        run(command, std::move(call), wait);
    });
}

void CommandDispatch::run(Command const& command, PageCall call, Wait const& wait) const {
    Span span("ipc::request::run");
    span.record("cmd", command.name);  // the handler's span stays on the event loop's thread
    // A raw body isn't parsed as JSON. The empty Value is harmless, as ArgumentReader refuses to
    // read arguments from such a call.
    auto arguments = call.arguments.bytes ? Value() : read_json(call.arguments.data);
    if (!arguments) return call.answer.reject({write_json(arguments.failure().full())});
    // Made while `call` still has its page, which is moved out below.
    CallInProgress const marked(call);
    auto result = command.run({.command = command,
                               .arguments = arguments.take(),
                               .bytes = call.arguments.bytes,
                               .page = std::move(call.page),
                               .services = services_,
                               .wait = wait});
    // A call that doesn't fit is rejected with its bare text, whatever form the row sets for
    // failures.
    if (result)
        call.answer.resolve(result.take());
    else if (auto const* bad = result.failure().find<BadCall>())
        call.answer.reject({write_json(bad->text)});
    else
        call.answer.reject(to_rejection(result.failure(), command.failure));
}

}  // namespace tolmo
