/*
 * Offers the core's API to the page as commands whose names begin with "plugin:mihomo|". own_rows
 * holds the ones with a function or method of their own; command_for derives a command from every
 * other row of corelink::endpoints(). All derived commands share run_row, which finds its row
 * again from the command's name, reads the arguments, then opens a feed or asks the core and does
 * the follow-up work. argument_named picks each argument's type both when a command is described
 * and when it is run, so the two agree.
 */
#include <algorithm>

#include "base/uuid.h"
#include "brask-tolmo-logging/log.h"
#include "cmd/commands.h"
#include "config/config.h"
#include "core/manager/core_manager.h"
#include "core/manager/provider_watch.h"
#include "core/tray/tray.h"
#include "corelink/core_words.h"
#include "corelink/feeds.h"
#include "tracing-marlow/event.h"

namespace tolmo {

namespace {

using corelink::Feeds;
using corelink::Mihomo;

// run_row cuts off as many characters as this has to get the endpoint's name, so every derived
// name must begin with it.
constexpr std::string_view plugin = "plugin:mihomo|";

// Commands with logic beyond their row in the table of endpoints.

Result<> upgrade_core(Mihomo& core, corelink::CoreUpdaterChannel channel, bool force, Wait const& wait) {
    auto upgraded =
        core.ask(corelink::endpoint("upgrade_core"), {{"channel", text_of(channel)}, {"force", force}}, wait);
    if (upgraded) return {};
    // The core's message varies in case and ends with its version; callers rely on one text.
    if (corelink::is_newest_already(upgraded.failure().message()))
        return fail("Failed Response, already using latest version");
    return upgraded.failure();
}

// The core clears a group's fixed node when it tests the group, whatever the result; `keep_fixed` selects it again.
Result<corelink::GroupDelays> delay_group(Mihomo& core, Tray& tray, std::string group_name,
                                          std::string test_url, std::uint32_t timeout, bool keep_fixed,
                                          Wait const& wait) {
    std::optional<Text> fixed;
    // Read before the test, which would clear it. If the group can't be read, the call ends here
    // and no test runs.
    if (keep_fixed) fixed = TRY(core.get_group_by_name(group_name, wait)).fixed;
    log_event(LogLevel::Debug, "corelink::commands", "delay group, fixed: {}", debug_text(fixed));
    auto delays = core.delay_group(group_name, test_url, timeout, wait);
    // Runs after a failed test too, as the core has cleared the node by then. Without a fixed node
    // there is nothing to select, which counts as success.
    auto const selected =
        fixed && !fixed->empty() ? core.select_node_for_group(group_name, *fixed, wait) : Result<>();
    // Comes before both returns below, so the tray is refreshed whether or not the test or the
    // selection failed.
    tray.refresh_soon();
    // The test's own failure goes first; a failed selection is reported only if the test
    // succeeded.
    if (delays) TRY(selected);
    return delays;
}

Result<> ws_disconnect(Feeds& feeds, std::string id, std::optional<std::uint64_t> force_timeout,
                       Wait const& wait) {
    auto uuid = parse_uuid(id);
    if (!uuid)
        return fail("invalid args `id` for command `ws_disconnect`: UUID parsing failed: {}",
                    uuid.failure().message());
    // The cap keeps a huge 64-bit number from overflowing the signed count of a duration. A year
    // here is the average one of 365.2425 days, so 31,556,952,000 ms; a timeout of 5000 stays
    // 5000, and the largest 64-bit number becomes a year.
    constexpr std::uint64_t a_year = std::chrono::milliseconds(std::chrono::years(1)).count();
    std::optional<Duration> force_after;
    // Without a timeout from the page, force_after stays empty and is handed on like that.
    if (force_timeout) force_after = std::chrono::milliseconds(std::min(*force_timeout, a_year));
    return feeds.ws_disconnect(*uuid, force_after, wait);
}

// A name in this table keeps core_api_commands from deriving a command for the endpoint of the
// same name. Names are compared in full, with the prefix, so a slip in one would leave both
// commands in the list.
constexpr Command own_rows[] = {
    command<&Mihomo::update_controller>("plugin:mihomo|update_controller", {"host", "port"}),
    command<&Mihomo::update_secret>("plugin:mihomo|update_secret", {"secret"}),
    command<upgrade_core>("plugin:mihomo|upgrade_core", {"channel", "force"}).fails_as_text(),
    command<delay_group>("plugin:mihomo|delay_group", {"group_name", "test_url", "timeout", "keep_fixed"})
        .fails_as_text(),
    command<ws_disconnect>("plugin:mihomo|ws_disconnect", {"id", "force_timeout"}).fails_as_text(),
    command<&Feeds::clear_all_ws_connections>("plugin:mihomo|clear_all_ws_connections"),
};

// All other commands are derived from their row.

struct Argument {
    // The type that the command declares, next to the function that reads a value of it.
    // argument_of makes both from one T, so they can't drift apart.
    CommandType type;
    Value (*take)(ipc::ArgumentReader& reader);
};
template <class T>
constexpr Argument argument_of{ipc::type_of<T>, [](ipc::ArgumentReader& reader) -> Value {
                                   // A log level is read as its own type, so it is checked as one,
                                   // and then becomes the text for the core's query. Other types
                                   // go into the Value as they are.
                                   if constexpr (std::same_as<T, corelink::LogLevel>)
                                       return query_text(reader.take<T>());
                                   else
                                       return reader.take<T>();
                               }};

// The name alone decides the type, whatever the endpoint: "timeout" is a 32-bit number everywhere,
// and a name not listed is text. A new endpoint with a number or a flag under another name needs a
// line here.
Argument argument_named(std::string_view name) {
    if (name == "timeout") return argument_of<std::uint32_t>;
    if (name == "force") return argument_of<bool>;
    if (name == "data") return argument_of<Value>;
    if (name == "level") return argument_of<corelink::LogLevel>;
    return argument_of<Text>;
}

// The tray's menu shows the groups' members, choices and delays.
bool changes_groups(std::string_view command) {
    constexpr std::string_view commands[] = {
        "select_node_for_group",
        "unfixed_proxy",
        "delay_proxy_by_name",
        "healthcheck_node_in_provider",
        "healthcheck_proxy_provider",
        "update_proxy_provider",
        "reload_config",
    };
    return std::ranges::count(commands, command) > 0;
}

// The core reads a list that it doesn't download from the user's file; the service's core has a copy of that.
Result<> hand_over_list(CommandCall const& call, std::string_view section, Value const& name) {
    auto const runtime = call.services.get<Config>().runtime.data();
    auto const lists = runtime->config ? (*runtime->config)[section].untagged() : Value();
    // Only the type "http" ends the call here. For any other, such as "file", the service's copy
    // is updated. The name can be used as text without a check because argument_named reads
    // "providerName" as Text.
    if (lists[name.text()->view()].untagged()["type"].untagged() == Value("http")) return {};
    return call.services.get<CoreManager>().update_services_copy(call.wait);
}

Result<Payload> run_row(CommandCall const& call) {
    auto const& row = corelink::endpoint(call.command.name.substr(plugin.size()));
    ipc::ArgumentReader reader(call);
    Mapping arguments;
    // The order is that of the row's arguments, the same in which command_for declares them, with
    // a feed's channel last. The reader's problem is looked at once after all reads, so a bad
    // argument ends the call before the core is asked.
    for (auto name : row.arguments()) arguments.set(name, argument_named(name).take(reader));
    std::optional<Channel> page;
    if (row.is_feed()) page = reader.take_channel();
    if (!reader.problem().empty()) return BadCall{reader.problem()};

    // A feed is done here: the steps below are for single requests.
    if (page) return ipc::to_payload(call.services.get<Feeds>().open(row, arguments, *page, call.wait));
    bool const updates_nodes = row.command == "update_proxy_provider";
    bool const updates_rules = row.command == "update_rule_provider";
    // Must come before the request, since the core reads the list's file while it answers. A copy
    // made later would leave it with the old content.
    if (updates_nodes) TRY(hand_over_list(call, "proxy-providers", arguments["providerName"]));
    if (updates_rules) TRY(hand_over_list(call, "rule-providers", arguments["providerName"]));
    auto answer = TRY(call.services.get<Mihomo>().ask(row, arguments, call.wait));
    // Reached only if the core accepted the request, because TRY has returned otherwise.
    if (updates_nodes || updates_rules) call.services.get<ProviderWatch>().on_list_updated();
    if (changes_groups(row.command)) call.services.get<Tray>().refresh_soon();
    // Without a conversion the core's answer is dropped and the page gets an empty payload.
    if (!row.for_page.convert) return Payload();
    return Payload{TRY(row.for_page.convert(answer).context("error decoding response body"))};
}

Command command_for(corelink::Endpoint const& row, std::string_view name) {
    Command command{.name = name,
                    .run = run_row,
                    .check =
                        [](Services const& services) {
                            // Asks for every service that run_row can use, though one call needs
                            // only some of them. A service added to run_row belongs here as well.
                            services.get<Mihomo>(), services.get<Feeds>(), services.get<Tray>();
                            services.get<Config>(), services.get<CoreManager>(),
                                services.get<ProviderWatch>();
                        },
                    .is_task = true};
    auto arguments = row.arguments();
    for (std::size_t i = 0; i < arguments.size(); ++i)
        command.argument_types[i] = argument_named(arguments[i]).type;
    if (row.is_feed()) {
        // Set before the name is added, while the size is still the channel's index. A feed whose
        // only argument is "level" has that at 0 and "onMessage" at 1.
        command.argument_types[arguments.size()] = {CommandType::Kind::feed, row.for_page.shape};
        arguments.push_back("onMessage");
        command.result_type = ipc::type_of<std::string>;  // its id
    } else {
        command.result_type = {CommandType::Kind::value,
                               row.for_page.shape ? row.for_page.shape : &shape_of<std::monostate>};
    }
    std::ranges::copy(arguments, command.arguments.begin());
    return command.fails_as_text();
}

}  // namespace

std::span<Command const> core_api_commands() {
    // Static because the commands' names refer to these strings. All are added before the first
    // command is derived, since a growing vector moves its strings.
    static std::vector<std::string> names;
    static auto const commands = [] {
        std::vector<Command> commands(std::begin(own_rows), std::end(own_rows));
        for (auto const& row : corelink::endpoints())
            names.push_back(fmt::format("{}{}", plugin, row.command));
        // names[i] belongs to endpoints()[i], so the first loop must add a name for every row,
        // including those that this one skips.
        for (std::size_t i = 0; i < names.size(); ++i)
            if (std::ranges::find(own_rows, names[i], &Command::name) == std::end(own_rows))
                commands.push_back(command_for(corelink::endpoints()[i], names[i]));
        return commands;
    }();
    return commands;
}

}  // namespace tolmo
