/*
 * Makes random but plausible requests to a driven program. The constructor fills the server's
 * address and the program's home into a YAML table of values and parses it, while the commands and
 * their parameters are read from the page's TypeScript source. make_one then plays the user at the
 * tray and window, or picks a command, finds an argument for each parameter by its name, and waits
 * for the answer. The choices draw from one generator, so a seed repeats its sequence as long as
 * the program answers alike.
 */
#include "tests/random_calls.h"

#include <algorithm>
#include <fstream>
#include <ranges>

#include "base/replace_all.h"
#include "data/yaml.h"
#include "tests/installed_copy.h"

namespace tolmo {

namespace {

// By "COMMAND.PARAMETER", else by the parameter alone. $URL and $HOME are filled in.
constexpr std::string_view plausible_values = R"(
apply: &flag [true, false]
enabled: *flag
force: *flag
keepFixed: *flag
unfix: *flag
braskCore: [tolmo-mihomo, tolmo-mihomo-alpha]
channel: [auto, release]
configPath: ["", $HOME/.local/share/app.brask.tolmo/brask-tolmo.yaml]
confirmation: &nothing [null]
defaultPath: *nothing
filters: *nothing
host: *nothing
port: *nothing
secret: *nothing
connectionId: &word [a, b]
text: *word
title: *word
data: [{mode: global}, {ipv6: true}]
destination: &archive [$HOME/exported.zip]
source: *archive
path: [$HOME/exported.zip, $HOME/.local/share/app.brask.tolmo/tolmo.yaml]
dnsConfig: [{dns: {enable: true, nameserver: [127.0.0.1]}}, {dns: {enable: false}}]
forceTimeout: [null, 0, 100]
groupName: [Main, GLOBAL]
iconInfo: [{name: common, previous_t: "1", current_t: "2"}]
id: ["1", "2"]
opened: [null, "a: 1"]
item: [{type: local, name: New}, {type: remote, url: $URL, option: {update_interval: 1}}]
level: [DEBUG, INFO]
name: [Netflix, icon.png]
list: [rules, proxies]
node: &node [A, B, Spare, DIRECT]
nodes: [[{name: A}, {name: Main}], [{name: B, providerName: default}], []]
proxyName: *node
proxyChainExitNode: *node
onDelays: &channel ["__CHANNEL__:1", "__CHANNEL__:2"]
onComplete: *channel
onEvent: *channel
onMessage: *channel
option: [null, {self_proxy: true}, {with_proxy: true, timeout_seconds: 2}]
password: *word
username: *word
profile: [{name: Renamed}, {option: {update_interval: 1440}}, {selected: [{name: Main, now: Spare}]}]
providerName: [default, Main]
proxyChainConfig: [null, [A, Spare], [Spare, B]]
request: [{address: "127.0.0.1:7897", transports: [tcp, udp]}]
settings:
  - {mixedPort: 7910, socks: &off {enabled: false, port: 7898}, http: *off, redir: *off, tproxy: *off}
  - {mixedPort: 7911, socks: {enabled: true, port: 7912}, http: *off, redir: *off, tproxy: *off}
testUrl: &url [$URL]
url: *url
timeout: [200, 1000]
value: [null, light, dark]
unsaved: [true, false]
version: [9.0.0]
left: &edge [0, 0.5, 1]
top: *edge
right: *edge
bottom: *edge
least: [24, 0]
most: [24, 0]
draw_picture.source: [$URL, <svg/>, "data:image/png;base64,iVBORw0KGgo"]
answer_link_question.id: [1, 2, 3]
import: [true, false]
patch_brask_mode.payload: [rule, global, direct]
patch_brask_config.payload:
  [{ipv6: true}, {ipv6: false}, {log-level: debug}, {mode: rule}, {secret: word}, {unified-delay: true},
   {external-controller: "127.0.0.1:9098"}, {tun: {stack: gvisor}}, {mixed-port: 7914}]
patch_tolmo_config.payload:
  [{enable_system_proxy: true}, {enable_system_proxy: true, proxy_auto_config: true}, {proxy_auto_config: false},
   {enable_system_proxy: false}, {enable_proxy_guard: true, proxy_guard_duration: 1}, {enable_proxy_guard: false},
   {enable_tun_mode: true}, {enable_tun_mode: false}, {language: de}, {language: en}, {theme_mode: dark},
   {tolmo_socks_enabled: true}, {tolmo_socks_enabled: false}, {tolmo_mixed_port: 7913},
   {enable_external_controller: true}, {enable_external_controller: false}, {enable_auto_launch: true},
   {hotkeys: ["toggle_system_proxy,Ctrl+P"]}, {hotkeys: []}, {app_log_level: debug}, {app_log_max_size: 16},
   {enable_auto_backup_schedule: true, auto_backup_interval_hours: 1}, {auto_backup_on_change: true},
   {tray_proxy_groups_display_mode: inline}, {auto_check_update: true}, {auto_check_update: false}]
)";

// Commands that change something are where calls collide, so they are picked more often.
constexpr std::string_view frequent_prefixes[] = {"patch_", "save_p", "restart_core", "update_profile",
                                                  "restore_l"};

}  // namespace

// Members are initialised in the order of their declaration, so url_ is set before plausible_
// reads it. The parameter url has been moved from by then and can't be used there.
RandomCalls::RandomCalls(DrivenProgram& program, std::string url, unsigned seed)
    : program_(program),
      url_(std::move(url)),
      random_(seed),
      plausible_(read_yaml(replace_all(replace_all(std::string(plausible_values), "$URL", url_), "$HOME",
                                       program.home().native()))
                     .take()) {}

// For "A" the group Main has the proxies A and Spare, names that the table of values also uses, so
// that later choices can hit. The node goes into the YAML without quotes and has to be a plain
// word.
std::string RandomCalls::profile(std::string_view node) {
    return fmt::format(
        "proxies: [{{name: {0}, type: socks5, server: a, port: 1}}, {{name: Spare, type: socks5, server: a, "
        "port: 1}}]\n"
        "proxy-groups: [{{name: Main, type: select, proxies: [{0}, Spare]}}]\n",
        node);
}

// From lines such as:    "plugin:x|y"(args: { a: string; b?: number }): null;
std::vector<RandomCalls::Signature> RandomCalls::read_signatures() {
    std::ifstream file(built_programs() / "../../web/src/program.ts");
    std::vector<Signature> signatures;
    std::string line;
    // Skips what precedes the interface. If the file is missing or has no such line, the loop
    // below finds nothing either, and the check for an empty list reports it.
    while (std::getline(file, line) && line != "export interface Commands {") {
    }
    while (std::getline(file, line) && line != "}") {
        auto const start = line.find_first_not_of(" \"");
        if (line[start] == '/' || line[start] == '*') continue;
        // The name ends at its closing quote or, if it has none, at the parenthesis: the line
        // above gives plugin:x|y.
        Signature signature{line.substr(start, line.find_first_of("\"(", start) - start)};
        // These two would end the program that the following calls need.
        if (signature.command == "exit_app" || signature.command == "restart_app") continue;
        // open + 7 is the opening brace, and a name starts two characters after it or after a
        // semicolon. In the line above the brace gives `a` and the next semicolon `b`, cut at its
        // question mark. The semicolon at the line's end lies behind "})" and stops the loop.
        if (auto const open = line.find("(args: {"); open != line.npos)
            for (auto at = open + 7; at < line.find("})"); at = line.find(';', at + 1))
                signature.parameters.push_back(line.substr(at + 2, line.find_first_of("?:", at) - at - 2));
        bool const frequent = std::ranges::any_of(
            frequent_prefixes, [&](auto prefix) { return signature.command.starts_with(prefix); });
        // The copies serve as weights: make_one picks evenly from the list, so a frequent command
        // comes up five times as often as another.
        signatures.insert(signatures.end(), frequent ? 5 : 1, signature);
    }
    // make_one takes a remainder by the size of this list, which must not be zero.
    if (signatures.empty()) throw std::runtime_error("web/src/program.ts lists no commands");
    return signatures;
}

RandomCalls::Outcome RandomCalls::make_one() {
    return one_in(20) ? use_desktop() : call(signatures_[random_() % signatures_.size()]);
}

// Waits for its own answer by the id, so one RandomCalls has one command open at a time, and calls
// collide when several callers share a program. An error from the program is a normal outcome and
// is returned as succeeded = false.
RandomCalls::Outcome RandomCalls::call(Signature const& signature) {
    auto const& command = signature.command;
    Mapping arguments;
    for (auto const& name : signature.parameters) arguments.set(name, argument(command, name));
    bool const is_dialog = command.starts_with("plugin:dialog|");
    // For a dialog the && stops before one_in, so its arguments go out whole and no random number
    // is drawn.
    auto const id = program_.begin(
        {{"cmd", command}, {"args", !is_dialog && one_in(5) ? damaged(arguments) : Value(arguments)}});
    auto const answer = program_.wait_for_answer(id);
    // Without a window every other caller's call fails.
    if (command == "entry_lightweight_mode") program_.ask({{"shell", "tray-click"}});
    return {command, answer.mapping()->contains("ok")};
}

// Picks one of six requests evenly. Half of the time steps are of one second, and 3600 lets an
// hourly schedule, such as the table's auto_backup_interval_hours: 1, fall due.
RandomCalls::Outcome RandomCalls::use_desktop() {
    auto const request = pick(
        List::of(Mapping{{"shell", "tray-click"},
                         {"item", pick(List::of("tray_system_proxy", "tray_tun_mode", "tray_restart_brask",
                                                "tray_global_mode", "tray_dashboard"))}},
                 Mapping{{"shell", "tray-click"}}, Mapping{{"shell", "press-key"}, {"key", "Ctrl+P"}},
                 Mapping{{"shell", "close-window"}, {"window", "main"}},
                 Mapping{{"shell", "open-link"}, {"url", "brask://install-config?url=" + url_}},
                 Mapping{{"shell", "pass"}, {"seconds", pick(List::of(1, 1, 5, 3600))}}));
    return {request["shell"].text()->str(), program_.ask(*request.mapping()).mapping()->contains("ok")};
}

// Names that stand for something the program holds are answered by asking it what exists now,
// which sends extra requests before the command itself. Other names come from the table.
Value RandomCalls::argument(std::string_view command, std::string_view name) {
    auto any_profile = [&] {
        // Half of the picks are fixed names, which may no longer exist. The rest are profiles that
        // the program lists at this moment.
        return one_in(2) ? pick(List::of("L1", "R1"))
                         : any_of(program_.ask({{"cmd", "get_profiles"}})["ok"]["items"], "uid");
    };
    if (name == "index" || name == "uid" || name == "profileUid" || name == "activeId" || name == "overId")
        return any_profile();
    if (name == "profiles") return Mapping{{"current", any_profile()}};
    if (name == "filename") return any_of(program_.ask({{"cmd", "list_local_backup"}})["ok"], "filename");
    // Two usable profiles, a script, and a text that isn't valid YAML.
    if (name == "fileData")
        return pick(List::of(profile("A"), profile("B"), "function main(config) { return config }", "a: ["));
    // The longer key goes first: `source` of draw_picture gets a picture, while `source` of
    // another command falls through to the archive.
    for (auto const& key : {fmt::format("{}.{}", command, name), std::string(name)})
        if (auto const* values = plausible_[key].list()) return pick(*values);
    throw std::runtime_error(fmt::format("no values are listed for `{}` of {}", name, command));
}

Value RandomCalls::any_of(Value const& list, std::string_view member) {
    // A request that failed has no list under "ok" and ends up here like an empty list, with a
    // name that stands for nothing.
    return list.list() && !list.list()->empty() ? pick(*list.list())[member] : Value("none");
}

// Replaces one part, at any depth. Relative paths stay below the driver's working folder's parent.
Value RandomCalls::damaged(Value value) {
    // At each mapping the chance is 1 in 8 to replace it whole, otherwise one member is damaged in
    // turn. With {payload: {ipv6: true}} the whole goes in 8 of 64 cases, the payload in 7, and
    // the inner value in 49. Lists aren't entered but replaced as one part.
    if (auto const* members = value.mapping(); members && !members->empty() && !one_in(8)) {
        auto const& [key, member] = members->begin()[random_() % members->size()];
        // A copy takes the change, so that key and member, which refer into the original, stay
        // valid.
        auto changed = *members;
        changed.set(key, damaged(member));
        return changed;
    }
    // Wrong types and edges: 70,000 is above the highest port, 65,535, and the largest unsigned
    // number doesn't fit a signed one. The length 12 is given because the zero byte would
    // otherwise end the string after `a`; the last character takes three bytes.
    return pick(List::of(Value(), true, 0, -1, 70'000, 1e300, std::numeric_limits<std::uint64_t>::max(), "",
                         "../x", std::string("a\0\n'\"%s{}香", 12), std::string(5000, 'x'), List(),
                         List::of(List(), 1), Mapping()));
}

}  // namespace tolmo
