/*
 * Turns text lines into work for a HeadlessShell and writes what comes back as text lines. A
 * reader thread cuts the input into lines, wraps each one in a Request and posts it to the shell,
 * where it becomes either a page call or an action on the shell itself. Answers, events and
 * channel messages all leave through outbox_. unanswered_, guarded by mutex_, counts the answers
 * still owed, and both ways of ending wait for it to reach zero, within a time limit.
 */
#include "shell/headless/driver.h"

#include <poll.h>
#include <unistd.h>

#include "base/base64.h"
#include "base/threads.h"
#include "data/json.h"

namespace tolmo {

namespace {

// How long requests may still be under way after the input has ended.
constexpr auto last_requests_limit = std::chrono::seconds(5);

// Lets a request give one text or a list of them: "a" becomes ["a"], and ["a",1,"b"] becomes
// ["a","b"], since items of another type are dropped. Any other value gives an empty vector.
std::vector<std::string> texts(Value const& value) {
    std::vector<std::string> all;
    if (auto const* text = value.text()) all.push_back(text->str());
    if (auto const* list = value.list())
        for (auto const& item : *list)
            if (auto const* text = item.text()) all.push_back(text->str());
    return all;
}

// "bytes" wins over "args" and must be valid base64, or the call fails before it reaches the
// program. Absent or null "args" become an empty object.
Result<Payload> call_arguments(Value const& line) {
    if (auto const* bytes = line["bytes"].text()) return Payload{TRY(from_base64(*bytes)), true};
    auto const& arguments = line["args"];
    return Payload{arguments.is_null() ? "{}" : write_json(arguments)};
}

}  // namespace

// A request line, which is answered exactly once. A line without an id gets no answer, unless it was no
// request at all.
struct Driver::Request {
    // For {"id":1,...} the prefix becomes "id":1, with its comma, ready to be put before the
    // outcome. Input that is no JSON object leaves the prefix empty but still counts as awaited,
    // so its error goes out without an id.
    Request(Driver& driver, Value read) : driver(&driver), line(std::move(read)) {
        if (auto const* members = line.mapping()) {
            auto const* id = members->find("id");
            if (!id) return;
            prefix = fmt::format(R"("id":{},)", write_json(*id));
        }
        awaited = true;
        // Requests are counted on the reader thread and answered on others, so the count changes
        // only under the mutex.
        std::lock_guard guard(driver.mutex_);
        ++driver.unanswered_;
    }
    // The duty to answer moves along. Otherwise the destructor of the emptied request would send
    // an answer of its own and lower the count twice.
    Request(Request&& other) noexcept
        : driver(other.driver),
          line(std::move(other.line)),
          prefix(std::move(other.prefix)),
          awaited(std::exchange(other.awaited, false)) {}
    // Answers a request that was dropped unanswered, for instance along with a posted task that
    // never ran. After an answer this does nothing. The inner quotes are there because err() takes
    // finished JSON.
    ~Request() { err("\"the program has ended\""); }

    void ok(std::string_view json) { answer(R"("ok":)", json); }
    void err(std::string_view json) { answer(R"("err":)", json); }
    void result(Result<> const& result) {
        if (result)
            ok("null");
        else
            err(write_json(result.failure().full()));
    }

    // A member that is absent or not a text gives `otherwise`.
    std::string text(std::string_view member, std::string_view otherwise = "") const {
        auto const* text = line[member].text();
        return text ? text->str() : std::string(otherwise);
    }

    Driver* driver;
    Value line;

private:
    // Both parts are pasted in unescaped, so `json` must already be JSON: with id 1, ok("null")
    // writes {"id":1,"ok":null}. Only the first call has an effect.
    void answer(std::string_view outcome, std::string_view json) {
        if (!std::exchange(awaited, false)) return;
        // Written before the count falls, so whoever sees zero knows that the outbox has every
        // answer.
        driver->outbox_.write(fmt::format("{{{}{}{}}}", prefix, outcome, json));
        std::lock_guard guard(driver->mutex_);
        --driver->unanswered_;
        driver->answered_.notify_all();
    }

    std::string prefix;
    bool awaited = false;
};

// reader_ is the last member, so its thread starts only when everything that it uses exists.
Driver::Driver(int input, int output) : input_(input), outbox_(output), reader_([this] { read(); }) {}

// The thread must be joined before the members it uses go. Then shell_ goes before outbox_ and
// mutex_, which a request dropped along with it still needs for its last answer.
Driver::~Driver() { stop_reading(); }

// May run twice, as it does when the destructor follows announce_restart(): the second time there
// is no thread left to join.
void Driver::stop_reading() {
    closed_.stop();
    if (reader_.joinable()) reader_.join();
}

// The command that ended the loop, such as "exit_app", is only now returning on its own thread.
void Driver::await_last_answers() {
    // The limit keeps a call that the program never answers from blocking the end.
    std::unique_lock lock(mutex_);
    wait_until(answered_, lock, Wait(std::chrono::milliseconds(500)), [&] { return unanswered_ == 0; });
}

void Driver::flush() {
    await_last_answers();
    outbox_.flush();
}

void Driver::announce_restart() {
    // With the reader joined first, no further request can come in while the last answers are
    // awaited.
    stop_reading();
    await_last_answers();
    outbox_.write_last(R"({"shell":"restart"})");
    outbox_.flush();
}

// `buffer` keeps the unfinished line between reads. If it holds "ab" and "c\nd" arrives, "abc" is
// handled and "d" stays.
void Driver::read() {
    set_thread_name("headless-in");
    std::string buffer;
    std::array<char, 65536> part;
    while (wait_ready(input_, POLLIN, closed_)) {
        auto count = ::read(input_, part.data(), part.size());
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) break;
        // The older bytes are known to hold no line feed, so the search skips them. A long line
        // that comes in many parts is thus not scanned again from its start for each part.
        auto searched = buffer.size();
        buffer.append(part.data(), count);
        std::size_t begin = 0;
        for (std::size_t end; (end = buffer.find('\n', std::max(begin, searched))) != buffer.npos;
             begin = end + 1)
            handle(std::string_view(buffer).substr(begin, end - begin));
        buffer.erase(0, begin);
        if (begin > part.size()) buffer.shrink_to_fit();  // a line can hold a whole profile
    }
    // When the driver itself stopped the reading, a partial line is not a request, and the shell
    // needs no request to quit.
    if (closed_.ended()) return;
    handle(buffer);  // the last line may lack its line feed

    // Input has ended by itself: give the open requests their time, then quit. The lock is
    // released first because answering a request takes the same mutex.
    std::unique_lock lock(mutex_);
    wait_until(answered_, lock, Wait(closed_, last_requests_limit), [&] { return unanswered_ == 0; });
    lock.unlock();
    shell_.quit();
}

void Driver::handle(std::string_view line) {
    if (line.find_first_not_of(" \t\r") == line.npos) return;
    auto read = read_json(line);
    // The request exists, and is counted, before it is posted, so the wait at the end of the input
    // includes it. Unreadable text becomes a null value, which gets an error without an id.
    Request request(*this, read ? *read : Value());
    if (!read) return request.err(write_json(read.failure().full()));
    shell_.post([this, request = std::move(request)]() mutable {
        if (request.line["cmd"].text())
            handle_call(std::move(request));
        else if (request.line["shell"].text())
            handle_shell(std::move(request));
        else
            request.err(R"("a request has a text \"cmd\" or \"shell\"")");
    });
}

// All members are read before the request moves into the answer callback, which leaves its line
// emptied.
void Driver::handle_call(Request request) {
    auto arguments = call_arguments(request.line);
    if (!arguments) return request.err(write_json(arguments.failure().full()));
    auto command = request.text("cmd");
    auto window = request.text("window", main_window);
    auto url = request.text("origin", own_page);
    // Bytes make the outcome two members, "ok":null and "bytes", since JSON cannot hold them
    // directly. A fault likewise adds a second member after "err".
    Answer answer([request = std::move(request)](bool ok, Payload payload) mutable {
        if (payload.bytes)
            request.ok(fmt::format(R"(null,"bytes":"{}")", to_base64(payload.data)));
        else if (ok)
            request.ok(payload.data);
        else
            request.err(payload.fault.empty() ? payload.data
                                              : fmt::format(R"({},"fault":{})", payload.data, payload.fault));
    });
    shell_.call({command, *std::move(arguments), window, url, nullptr, std::move(answer)});
}

void Driver::handle_shell(Request request) {
    using Handler = void (*)(HeadlessShell&, Request);
    // Built once, at the first shell request. The handlers capture nothing, so they convert to
    // plain function pointers, and each owns its request and may answer later, as "started" does.
    static std::map<std::string_view, Handler> const handlers{
        {"started",
         [](HeadlessShell& shell, Request request) {
             shell.when_started([request = std::move(request)]() mutable { request.ok("null"); });
         }},
        {"state", [](HeadlessShell& shell, Request request) { request.ok(write_json(shell.state())); }},
        {"pass",
         [](HeadlessShell&, Request request) {
             auto seconds = request.line["seconds"].number();
             // Written as a negated range so that a NaN, for which every comparison is false, is
             // refused too.
             if (!seconds || !(*seconds >= 0 && *seconds <= 1e9))
                 return request.err(R"("\"seconds\" must be a number from 0 to 1e9")");
             Clock::pass(std::chrono::duration_cast<Duration>(std::chrono::duration<double>(*seconds)));
             request.ok("null");
         }},
        {"answer",
         [](HeadlessShell& shell, Request request) {
             // Without a usable number this asks for dialog 0, which never exists, as ids begin at
             // 1.
             auto dialog = request.line["dialog"].integer<std::uint64_t>().value_or(0);
             request.result(shell.answer(dialog, texts(request.line["value"])));
         }},
        {"tray-click",
         [](HeadlessShell& shell, Request request) {
             auto item = request.text("item");
             // A double click without an item is two calls of click_tray(), of which only the
             // second one's result is reported.
             if (request.line["double"].boolean(false)) (void)shell.click_tray();
             request.result(item.empty() ? shell.click_tray() : shell.click_menu(item, request.text("in")));
         }},
        {"open-tray-menu",
         [](HeadlessShell& shell, Request request) { request.result(shell.open_tray_menu()); }},
        {"press-key",
         [](HeadlessShell& shell, Request request) { request.result(shell.press_key(request.text("key"))); }},
        {"close-window",
         [](HeadlessShell& shell, Request request) {
             request.result(shell.close_window(request.text("window", main_window)));
         }},
        {"focus",
         [](HeadlessShell& shell, Request request) {
             auto focused = request.line["focused"].boolean(true);
             request.result(shell.set_focus(request.text("window", main_window), focused));
         }},
        {"open-link",
         [](HeadlessShell& shell, Request request) {
             shell.open_links(texts(request.line["url"]));
             request.ok("null");
         }},
    };
    auto handler = handlers.find(request.text("shell"));
    if (handler == handlers.end())
        return request.err(write_json(fmt::format("unknown request \"{}\"", request.text("shell"))));
    handler->second(shell_, std::move(request));
}

// The name is encoded here, while `json` goes in as it is and must be valid already.
void Driver::on_event(std::string_view name, std::string_view json) {
    outbox_.write(fmt::format(R"({{"event":{},"payload":{}}})", write_json(name), json));
}

// `taken` travels with the line into the outbox. Events have no such callback, so their sender
// learns nothing about the writing.
void Driver::on_message(std::uint64_t channel, std::string_view json,
                        std::move_only_function<void(bool)> taken) {
    outbox_.write(fmt::format(R"({{"channel":{},"message":{}}})", channel, json), std::move(taken));
}

void Driver::on_desktop(Value what) { outbox_.write(write_json(what)); }

}  // namespace tolmo
