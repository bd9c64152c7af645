// The program on a real desktop: a panel, a window manager, a notification daemon, a mouse and a keyboard.
// Runs inside `tests/support/real-desktop --no-panel`. PROGRAM is what to start; with ONLY, just the
// scenarios run whose name holds that text. ROUNDS is how often lightweight mode is entered.
import assert from "node:assert/strict";
import { execFileSync, spawn } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, readdirSync, renameSync, symlinkSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";

const { PROGRAM, HOME } = process.env;

function run(...[command, ...args]) {
    return execFileSync(command, args.map(String), { encoding: "utf8", stdio: "pipe", maxBuffer: 1 << 26 }).trim();
}
// F1 to F10 go by their key codes: with xkb-data 2.48, xdotool presses Alt too when it is given their names.
const xdotool = (commands) => run("xdotool", ...commands.replace(/\bF(\d+)/g, (_, number) => 66 + Number(number)).split(" "));

// Returns the first truthy result; an exception counts as "not yet".
async function until(holds) {
    let problem = "";
    for (const end = Date.now() + 150_000; Date.now() < end; await sleep(50)) {
        try {
            const result = await holds();
            if (result) return result;
        } catch (error) {
            problem = error;
        }
    }
    assert.fail(`waited in vain for ${holds} ${problem}`);
}

// Starts a process that ends with the scenario. `output` collects what it writes.
let children = [];
function launch(command, args = [], env = {}, end = "SIGTERM") {
    const child = spawn(command, args, { env: { ...process.env, ...env }, stdio: ["ignore", "pipe", "pipe"] });
    child.output = "";
    for (const stream of [child.stdout, child.stderr]) stream.on("data", (text) => (child.output += text));
    child.ended = () => until(() => child.exitCode !== null || child.signalCode).then(() => child.exitCode);
    child.stop = () => (child.kill(end), child.ended());
    children.push(child);
    return child;
}

function scenario(name, body) {
    test(name, { skip: !name.includes(process.env.ONLY ?? "") }, async () => {
        try {
            await body();
            for (const child of children) assert.doesNotMatch(child.output, /\(brask-tolmo:\d+\): \S+-CRITICAL/);
        } catch (error) {
            for (const child of children) console.log(child.output.slice(-3000));
            throw error;
        } finally {
            for (const child of children.splice(0).reverse()) {
                await child.stop();
                child.stdout.destroy();
                child.stderr.destroy();
            }
        }
    });
}

// It can hang while it handles SIGTERM.
const startPanel = () => launch("tests/support/real-desktop", ["--panel"], {}, "SIGKILL");

// A data folder with one profile. `env` leads the program there.
function newHome({ settings = {}, groups = { A_B: ["x", "<b>R&D</b> 🇭🇰"], A: ["B_x", "a\0b", "w".repeat(10_000)] } } = {}) {
    const root = mkdtempSync(join(HOME, "data-"));
    const file = (name) => join(root, "app.brask.tolmo", name);
    const write = (name, content) => writeFileSync(file(name), JSON.stringify(content));
    mkdirSync(file("profiles"), { recursive: true });
    write("tolmo.yaml", { language: "en", ...settings });
    write("profiles.yaml", { current: "L1", items: [{ uid: "L1", type: "local", name: "R&D", file: "L1.yaml" }] });
    write("profiles/L1.yaml", {
        proxies: Object.values(groups).flatMap((nodes) => nodes.map((name) => ({ name, type: "socks5", server: "a", port: 1 }))),
        "proxy-groups": Object.entries(groups).map(([name, nodes]) => ({ name, type: "select", proxies: ["DIRECT", ...nodes] })),
    });
    const env = { XDG_DATA_HOME: root, TOLMO_CORE_JOURNAL: join(root, "journal") };
    const picks = () =>
        readFileSync(env.TOLMO_CORE_JOURNAL, "utf8").trim().split("\n").map(JSON.parse)
            .filter(({ method, target }) => method === "PUT" && target.startsWith("/proxies/"))
            .map(({ target, body }) => `${target} ${JSON.parse(body).name}`);
    return { env, file, write, picks, start: (more) => launch(PROGRAM, [], { ...env, ...more }) };
}

// The tray, as a panel reads it.
const busCall = (name, path, method, ...args) => run("gdbus", "call", "-e", "-d", name, "-o", path, "-m", method, "--", ...args);
const property = (name, path, owner, key) => busCall(name, path, "org.freedesktop.DBus.Properties.Get", owner, key);

async function findTray() {
    const watcher = "org.kde.StatusNotifierWatcher";
    const name = await until(() => property(watcher, "/StatusNotifierWatcher", watcher, "RegisteredStatusNotifierItems").match(/:[\d.]+/)[0]);
    const menu = (method, ...args) => busCall(name, "/MenuBar", `com.canonical.dbusmenu.${method}`, ...args);
    const items = () =>
        [...menu("GetLayout", 0, -1, "['label']").matchAll(/\((\d+), \{'label': <'(.*?)'>/g)].map(([, number, label]) => ({ number, label }));
    const numberOf = (start) => until(() => items().find(({ label }) => label.startsWith(start)).number);
    const click = async (number) => {
        await sleep(700); // the rate limits of the tray and of the window
        menu("Event", number, "clicked", "<0>", 0);
    };
    await until(() => items().some(({ label }) => label === "Proxies"));
    return {
        name, menu, items, numberOf, click,
        pick: async (label) => click(await numberOf(label)),
        get: (key) => property(name, "/StatusNotifierItem", "org.kde.StatusNotifierItem", key),
    };
}

// Windows.
function windowNamed(title = "Nimbro") {
    try {
        return run("xdotool", "search", "--onlyvisible", "--name", `^${title}$`);
    } catch {
        return "";
    }
}
const windowIsUp = (title) => until(() => windowNamed(title) === xdotool("getactivewindow"));
const geometry = () => run("xwininfo", "-id", windowNamed()).match(/(Absolute.*|Width|Height): +-?\d+/g).map((line) => Number(line.split(":")[1])).join(" ");
const isManaged = (id) => run("xprop", "-root", "_NET_CLIENT_LIST").includes(Number(id).toString(16));
async function closeWindow() {
    xdotool("key alt+F4");
    await until(() => !windowNamed());
}

const screen = () => readFileSync(join(HOME, "Xvfb_screen0"));
const showsMark = () => until(() => screen().includes(Buffer.from([0x03, 0xfe, 0x01]))); // of #01fe03, which nothing else has

// Another program's window, which prints the keys that it gets.
async function otherWindow() {
    const other = launch("stdbuf", ["-oL", "xev", "-name", "Other", "-event", "keyboard"]);
    other.focus = async () => {
        xdotool(`windowactivate ${await until(() => windowNamed("Other"))}`);
        await windowIsUp("Other");
    };
    await other.focus();
    return other;
}

function notifications() {
    run("dunstctl", "close-all");
    return JSON.parse(run("dunstctl", "history")).data[0].map(({ body }) => body.data);
}
const processesNamed = (pattern) => run("ps", "-eo", "pid,stat,comm").split("\n").filter((line) => pattern.test(line) && !/ Z/.test(line));

// The program, with a way to call it as its page does. `begin` leaves the call's promise in `begun`.
async function startWithDrivenPage(home) {
    launch("WebKitWebDriver", ["--port=4444"], home.env);
    const ask = async (path, body) =>
        (await (await fetch(`http://127.0.0.1:4444${path}`, { method: "POST", body: JSON.stringify(body) })).json()).value;
    const capabilities = { alwaysMatch: { "webkitgtk:browserOptions": { binary: PROGRAM, args: ["--automation"] } } };
    const session = await until(async () => (await ask("/session", { capabilities })).sessionId);
    const inPage = (script, ...args) => ask(`/session/${session}/execute/sync`, { script, args });
    await windowIsUp();
    return {
        inPage,
        call: (...args) => inPage("return __TOLMO_SHELL__.call(...arguments).catch((failure) => ({ failure }))", ...args),
        begin: (...args) => inPage("window.begun = __TOLMO_SHELL__.call(...arguments)", ...args),
    };
}

scenario("a panel that comes late or again shows the icon, and mouse and menu work", async () => {
    const home = newHome();
    const program = home.start();
    await windowIsUp();
    const id = windowNamed();
    await closeWindow();
    assert.ok(isManaged(id), "without a panel the window is only minimised");
    xdotool(`windowactivate ${id}`); // as a task bar does
    await windowIsUp();
    await sleep(1600);
    assert.equal(windowNamed(), id, "called back at once, it stays");
    await closeWindow();

    const first = startPanel();
    await findTray();
    await first.stop();
    await until(() => processesNamed(/wrapper/).length === 0);
    startPanel();
    const tray = await findTray();
    assert.match(tray.get("ToolTip"), /'Nimbro 2.6.0', 'System Proxy: off\\nTUN: off\\nProfile: R&amp;D'/);
    await until(() => (xdotool("mousemove 16 16 click 1 sleep .7"), windowNamed()));
    await windowIsUp();
    await closeWindow();
    await until(() => !isManaged(id));

    xdotool("click 3 sleep 2 key --delay 300 Down Down Down Down Right Down Right Down Return");
    await until(() => home.picks().includes("/proxies/A B_x"));
    await tray.pick("Exit");
    assert.equal(await program.ended(), 0);
});

scenario("without a session bus closing only minimises the window, which automatic lightweight mode leaves alone", async () => {
    const settings = { hotkeys: ["open_or_close_dashboard,Ctrl+F9"], enable_auto_light_weight_mode: true, auto_light_weight_minutes: 0 };
    const program = newHome({ settings }).start({ DBUS_SESSION_BUS_ADDRESS: "unix:path=/nowhere" });
    await windowIsUp();
    const id = windowNamed();
    await closeWindow();
    await until(() => program.output.includes("in 0 minutes"));
    await sleep(1000);
    assert.ok(isManaged(id));
    await until(() => (xdotool("key ctrl+F9 sleep .7"), windowNamed()));
    assert.equal(await program.stop(), 0);
});

scenario("the menu shows any name, and wrong calls get errors", async () => {
    startPanel();
    const home = newHome();
    home.start();
    const tray = await findTray();
    const labels = tray.items().map(({ label }) => label);
    for (const label of ["A__B", "<b>R&D</b> 🇭🇰   | -ms", "a b   | -ms"]) assert.ok(labels.includes(label), label);
    assert.ok(labels.every((label) => label.length < 200));

    const exit = await tray.numberOf("Exit");
    for (const call of [
        ["Event", 99999, "clicked", "<0>", 0],
        ["EventGroup", "[(-1, 'clicked', <0>, 0)]"],
        ["GetLayout", 99999, -1, "[]"],
        ["GetProperty", exit, "nothing"],
        ["AboutToShow", 99999],
        ["Nothing"],
    ])
        assert.throws(() => tray.menu(...call), /GDBus\.Error:org\.freedesktop\.DBus\.Error\.(InvalidArgs|UnknownMethod)/, call[0]);
    assert.throws(() => run("dbus-send", "--print-reply", `--dest=${tray.name}`, "/MenuBar", "com.canonical.dbusmenu.Event", "string:x"), /InvalidArgs/);
    tray.menu("Event", exit, "hovered", "<0>", 0);
    assert.equal(tray.menu("GetProperty", exit, "label"), "(<'Exit'>,)");

    // The number of an item that has gone and come back is not valid again.
    const stale = await tray.numberOf("x ");
    await tray.pick("Global Mode");
    await tray.numberOf("GLOBAL");
    await tray.pick("Rule Mode");
    await tray.numberOf("Outbound Modes (Rule)");
    await assert.rejects(tray.click(stale), /InvalidArgs/);
    await tray.pick("www");
    await until(() => home.picks().includes(`/proxies/A ${"w".repeat(10_000)}`));
});

scenario("in a menu of ten thousand nodes a pick changes two marks and nothing else", async () => {
    const list = (count, make) => Array.from({ length: count }, (_, i) => make(i));
    const panel = startPanel();
    const program = newHome({ settings: { enable_silent_start: true }, groups: Object.fromEntries(list(20, (g) => [`G${g}`, list(500, (n) => `node ${g}.${n}`)])) }).start();
    const tray = await findTray();
    await panel.stop();
    const node = await tray.numberOf("node 7.300");
    const monitor = launch("stdbuf", ["-oL", "gdbus", "monitor", "-e", "-d", tray.name]);
    await until(() => monitor.output.includes("is owned by"));
    const signals = () => monitor.output.split("\n").filter((line) => line.startsWith("/"));
    const loopMilliseconds = () => parseInt(readFileSync(`/proc/${program.pid}/schedstat`, "utf8")) / 1e6;
    const loopBefore = loopMilliseconds();

    await tray.pick("Rule Mode"); // refreshes a menu that hasn't changed
    await tray.click(node);
    const clicked = Date.now();
    await until(() => signals().length > 0);
    console.log(`the pick showed after ${Date.now() - clicked} ms`);
    await sleep(1000);
    console.log(`the event loop worked for ${loopMilliseconds() - loopBefore} ms`);
    assert.ok(loopMilliseconds() - loopBefore < 100);
    assert.equal(signals().length, 1, monitor.output);
    assert.match(signals()[0], /ItemsPropertiesUpdated/);
    assert.deepEqual(signals()[0].match(/toggle-state': <\d>/g), ["toggle-state': <0>", "toggle-state': <1>"]);
});

scenario("a held key acts once while another program has the focus, also with the locks on", async () => {
    const program = newHome({ settings: { hotkeys: ["brask_mode_direct,Ctrl+F9"] } }).start();
    await windowIsUp();
    await until(() => processesNamed(/tolmo-mihomo/).length > 0 && program.output.includes("System tray created"));
    const other = await otherWindow();
    const count = () => notifications().filter((body) => body === "Switched to Direct.").length;
    for (const [round, lock] of ["Num_Lock", "Caps_Lock", "Num_Lock", "Caps_Lock"].entries()) {
        xdotool(`key ${lock} keydown ctrl keydown F9 sleep ${round ? 0.1 : 2} keyup ctrl keyup F9`);
        await until(() => count() > round);
    }
    assert.equal(count(), 4);
    assert.doesNotMatch(other.output, /F9/);
});

scenario("a key that isn't global works in our window, and other windows get it", async () => {
    newHome({ settings: { enable_global_hotkey: false, hotkeys: ["reactivate_profiles,Ctrl+F8"] } }).start();
    await windowIsUp();
    await until(() => processesNamed(/tolmo-mihomo/).length > 0);
    const count = () => notifications().filter((body) => body === "Profile Reactivated.").length;
    xdotool("sleep 1 keydown ctrl keydown F8 sleep 2 keyup F8 keyup ctrl");
    await until(() => count() > 0);
    const other = await otherWindow();
    await until(() => (xdotool("key ctrl+F8"), other.output.includes("F8")));
    assert.equal(count(), 1);
});

scenario("lightweight mode leaves no web process, and its rounds leave nothing behind", async () => {
    startPanel();
    const home = newHome();
    const program = home.start();
    const tray = await findTray();
    const item = await tray.numberOf("Lightweight Mode");
    const cores = processesNamed(/tolmo-mihomo/).map(parseFloat);
    // Pools keep their idle threads for a while.
    const threadName = (task) => {
        try {
            return readFileSync(`/proc/${program.pid}/task/${task}/comm`, "utf8").trim();
        } catch {
            return "pool";  // it has just ended
        }
    };
    const threads = () => readdirSync(`/proc/${program.pid}/task`).map(threadName).filter((name) => !/^(pool|brask-tolmo-run)/.test(name));
    let first;
    for (let round = 1; round <= Number(process.env.ROUNDS ?? 3); round++) {
        await windowIsUp();
        await tray.click(item);
        await until(() => !windowNamed() && processesNamed(/WebKitWeb/).length === 0);
        first ??= { threads: threads().length, processes: processesNamed(/WebKit/).length };
        await until(() => threads().length <= first.threads && processesNamed(/WebKit/).length <= first.processes);
        const memory = readFileSync(`/proc/${program.pid}/smaps_rollup`, "utf8").match(/^(Rss|Pss|Anonymous): +\d+/gm);
        console.log(`round ${round}: ${threads().length} threads, ${processesNamed(/WebKit/).length} helpers, kB ${memory.join(" ").replace(/ +/g, " ")}`);
        if (round % 2) await tray.click(item);
        else assert.equal(await home.start().ended(), 0);
    }
    await windowIsUp();
    assert.deepEqual(processesNamed(/tolmo-mihomo/).map(parseFloat), cores);
    // Only the page's process needs a driver for OpenGL.
    assert.doesNotMatch(readFileSync(`/proc/${program.pid}/maps`, "utf8"), /libEGL_mesa/);
});

scenario("the window isn't empty after the page's process has ended behind it", async () => {
    startPanel();
    const home = newHome({ settings: { theme_setting: { css_injection: "nav { background: #01fe03 !important }" } } });
    home.start();
    await findTray();
    await showsMark();
    await sleep(1000); // WebKitGTK itself crashes if a process ends sooner
    await closeWindow();
    const [page] = processesNamed(/ WebKitWebProces/);
    process.kill(parseInt(page), "SIGKILL");
    await until(() => processesNamed(/ WebKitWebProces/).length === 0);
    assert.equal(await home.start().ended(), 0);
    await showsMark();
});

scenario("once an update has replaced WebKitGTK, a new start opens the window", async () => {
    const library = run("/sbin/ldconfig", "-p").match(/\S+\/libjavascriptcoregtk-4.1.so.0$/m)[0];
    const folder = mkdtempSync(join(HOME, "libraries-"));
    run("cp", "-L", library, folder);
    startPanel();
    const program = newHome({ settings: { enable_silent_start: true } }).start({ LD_LIBRARY_PATH: folder });
    const tray = await findTray();
    run("cp", "-L", library, join(folder, "new"));
    renameSync(join(folder, "new"), join(folder, basename(library)));
    await tray.pick("Dashboard");
    assert.equal(await program.ended(), 0);
    await windowIsUp();
    await (await findTray()).pick("Exit");
    await until(() => !windowNamed() && processesNamed(/tolmo-mihomo/).length === 0);
});

scenario("the window comes back with its size, place and maximised state", async () => {
    startPanel();
    const home = newHome();
    let program = home.start();
    const saved = () => JSON.parse(readFileSync(home.file("window_state.json"))).main;
    const restart = async (state) => {
        await program.stop();
        if (state) home.write("window_state.json", state);
        program = home.start();
        await windowIsUp();
    };
    // The window manager may miss a key for a window that has only just come up.
    const toggleMaximised = () => until(async () => {
        const before = saved().maximized;
        xdotool("key alt+F10");
        for (const end = Date.now() + 10_000; saved().maximized === before && Date.now() < end;) await sleep(50);
        return saved().maximized !== before;
    });
    const tray = await findTray();
    await windowIsUp();
    xdotool(`windowsize ${windowNamed()} 700 600 windowmove ${windowNamed()} 200 150`);
    const moved = await until(() => geometry().match(/^2\d\d 1\d\d 700 600$/)[0]); // within its frame
    for (const leave of [closeWindow, () => tray.pick("Lightweight Mode")]) {
        await until(() => saved().width === 700 && saved().x === 200);
        await leave();
        await until(() => !windowNamed());
        await tray.pick("Dashboard");
        await windowIsUp();
        await until(() => geometry() === moved);
    }

    await toggleMaximised();
    const maximised = geometry();
    assert.notEqual(maximised, moved);
    await restart();
    await until(() => geometry() === maximised);
    await toggleMaximised();
    await until(() => geometry() === moved);

    // A program that ends before it has learned that its window is maximised.
    const { width, height, x, y } = saved();
    program.kill("SIGSTOP");
    xdotool("key alt+F10 sleep 1");
    program.kill("SIGTERM");
    program.kill("SIGCONT");
    await program.ended();
    assert.deepEqual({ ...saved(), width, height, x, y }, saved());

    const hasUsualSize = () => /^\d\d?\d? \d+ 940 700$/.test(geometry());
    await restart("broken");
    await until(hasUsualSize);
    await restart({ main: { width: 700, height: 600, x: 3000, y: 100, maximized: true } }); // on a screen that has gone
    await until(() => geometry() === maximised);
    await toggleMaximised();
    await until(hasUsualSize);
});

// As Plasma does at 150 %. The page enlarges itself then.
scenario("the window has its usual size in the page's pixels where the desktop enlarges texts", async () => {
    const home = newHome();
    for (const [resolution, size] of [[108, "1058 788"], [96, "940 700"]]) {
        run("xprop", "-root", "-f", "RESOURCE_MANAGER", "8s", "-set", "RESOURCE_MANAGER", `Xft.dpi: ${resolution}\n`);
        const program = home.start();
        await windowIsUp();
        await until(() => geometry().endsWith(` ${size}`));
        await until(() => existsSync(home.file("window_state.json")));
        await program.stop();
    }
});

scenario("a start that fails says so in a message box", async () => {
    const home = newHome();
    symlinkSync("nowhere/lock", home.file("singleton-instance.lock"));
    const program = home.start();
    await windowIsUp("Nimbro startup failed");
    await until(() => (xdotool("key Return sleep .3"), !windowNamed("Nimbro startup failed")));
    assert.equal(await program.ended(), 1);
});

scenario("a patch changes the left click, and is refused for a key that the window manager holds", async () => {
    startPanel();
    const { call } = await startWithDrivenPage(newHome({ settings: { hotkeys: ["brask_mode_global,Super+Numpad1"] } }));
    await findTray();
    const refused = await call("patch_tolmo_config", { payload: { hotkeys: ["quit,Alt+F4"] } });
    assert.match(refused.failure.detail, /another program holds the shortcut "Alt\+F4"/);
    xdotool("key super+KP_End");
    await until(() => notifications().includes("Switched to Global."));

    assert.equal(await call("patch_tolmo_config", { payload: { tray_event: "tray_menu" } }), null);
    xdotool("sleep 1 mousemove 16 16 click 1 sleep 2 key --delay 300 Up Return"); // Exit
    await until(() => processesNamed(/ brask-tolmo$/).length === 0);
});

scenario("the navigation follows the window's width", async () => {
    const { inPage, begin } = await startWithDrivenPage(newHome());
    const isNarrow = () => inPage("const nav = document.querySelector('nav'); return nav && nav.offsetWidth < 100");
    await until(async () => (await isNarrow()) === false);
    for (const width of [520, 940]) {
        xdotool(`windowsize ${windowNamed()} ${width} 600`);
        await until(async () => (await isNarrow()) === (width === 520));
    }
    await begin("exit_app", {}).catch(() => {}); // the driver's end wouldn't end the program
    await until(() => processesNamed(/ brask-tolmo$/).length === 0);
});

// As it is by itself in Chinese, Japanese and Korean sessions without another one.
scenario("with the input method XIM the window goes on showing what is typed, and what lies under an announcement", async () => {
    const home = newHome();
    const { inPage, call, begin } = await startWithDrivenPage({ ...home, env: { ...home.env, GTK_IM_MODULE: "xim" } });
    const address = "document.querySelector('form input')";
    await until(async () => {
        const [x, y] = await inPage(`
            document.querySelector('nav [href="/profile"]').click();
            const { x, y } = ${address}.getBoundingClientRect();
            return [x + 20, y + 10].map(Math.round)`);
        xdotool(`mousemove --window ${windowNamed()} ${x} ${y} sleep .5 click 1 sleep 1`);
        return (await inPage(`return document.activeElement === ${address}`)) === true;
    });
    const before = screen();
    xdotool("type abc");
    await until(async () => (await inPage(`return ${address}.value`)) === "abc");
    await until(() => !screen().equals(before));

    await call("announce", { text: "w".repeat(60) });
    await sleep(500); // until it has its place
    const mark = '<p style="position: fixed; inset: 2px auto auto 99px; width: 9px; height: 9px; background: #01fe03">';
    await inPage("document.body.insertAdjacentHTML('beforeend', arguments[0])", mark);
    const begun = Date.now();
    await showsMark();
    assert.ok(Date.now() - begun < 5_000, "it showed only once an announcement had ended");
    await begin("exit_app", {}).catch(() => {});
    await until(() => processesNamed(/ brask-tolmo$/).length === 0);
});

scenario("the page uses the clipboard and dialogs, which hold up neither other calls nor a quit", async () => {
    const home = newHome();
    const { inPage, call, begin } = await startWithDrivenPage(home);

    await call("plugin:clipboard-manager|write_text", { text: "香港 01" });
    assert.equal(run("xclip", "-o", "-selection", "clipboard"), "香港 01");
    writeFileSync(home.file("copied"), "from elsewhere");
    launch("xclip", ["-quiet", "-selection", "clipboard", home.file("copied")]);
    await until(async () => (await call("plugin:clipboard-manager|read_text", {})) === "from elsewhere");

    const filters = [{ name: "Backups", extensions: ["zip"] }];
    for (const [key, answer] of [["Return", join(HOME, "b.zip")], ["Escape", null]]) {
        await begin("plugin:dialog|save", { title: "Export", defaultPath: join(HOME, "b.zip"), filters });
        await windowIsUp("Export");
        await until(() => (xdotool(`sleep .5 key ${key} sleep .5`), !windowNamed("Export")));
        assert.equal(await inPage("return begun"), answer);
    }
    await begin("plugin:dialog|open", { title: "Import" });
    await windowIsUp("Import");
    await begin("exit_app", {});
    await until(() => processesNamed(/ brask-tolmo$/).length === 0);
});

scenario("a long profile is copied to its end, with the right mouse button and under a Russian keyboard layout", async () => {
    const home = newHome();
    const text = Array.from({ length: 300 }, (_, index) => index % 2 ? "" : `# line ${index}`).join("\n") + "\nmode: rule";
    writeFileSync(home.file("profiles/L1.yaml"), text);
    const { inPage, call, begin } = await startWithDrivenPage(home);
    for (const control of ['nav [href="/profile"]', '[title="More for “R&D”"]', "[role=menuitem]:nth-of-type(2)"]) {
        await until(() => inPage("const control = document.querySelector(arguments[0]); control?.click(); return control !== null", control));
        await sleep(500); // as a person would
    }
    const [x, y] = await until(() => inPage(`
        const place = document.querySelector(".cm-focused .cm-line")?.getBoundingClientRect();
        return place && [place.x + 20, place.y + 10].map(Math.round)`));
    const copied = () => run("xclip", "-o", "-selection", "clipboard");
    const isCopied = () => copied() === text;
    const openMenu = `mousemove --window ${windowNamed()} ${x} ${y} sleep .5 click 3 sleep 1`;
    const second = "key --delay 300 Down Down Return sleep 1"; // "Select All" if nothing is marked, else "Copy"
    await until(() => (xdotool(`${openMenu} ${second} ${openMenu} ${second}`), isCopied()));

    xdotool("key --delay 250 ctrl+Home shift+Next shift+Next shift+Next shift+Next ctrl+c"); // which passes the end of what is drawn
    await until(() => copied().length < text.length);

    await call("plugin:clipboard-manager|write_text", { text: "" });
    run("setxkbmap", "ru,us");
    await until(() => (xdotool("key ctrl+Home ctrl+Cyrillic_ef ctrl+Cyrillic_es sleep .5"), isCopied()));
    run("setxkbmap", "us");
    await begin("exit_app", {}).catch(() => {});
    await until(() => processesNamed(/ brask-tolmo$/).length === 0);
});

const proxyMode = () => run("gsettings", "get", "org.gnome.system.proxy", "mode");
const proxyIsOn = () => until(() => proxyMode() === "'manual'");
// At the session's end the program has little time. What is left of its cleanup, another process does after it.
const proxyIsOff = () => until(() => proxyMode() === "'none'");
const cores = () => processesNamed(/ tolmo-mihomo$/).map((line) => parseInt(line));

scenario("a second start brings the window back, and a restart gives a new program and core", async () => {
    const home = newHome({ settings: { enable_system_proxy: true } });
    const record = () => JSON.parse(readFileSync(home.file("singleton-instance.json")));
    startPanel();
    const program = home.start();
    const tray = await findTray();
    await windowIsUp();
    await proxyIsOn();
    await closeWindow();
    assert.equal(await home.start().ended(), 0);
    await windowIsUp();

    const [before, [core]] = [record(), cores()];
    await tray.pick("Restart Application");
    await until(() => record().token !== before.token);
    await windowIsUp();
    await proxyIsOn();
    assert.equal(record().port, before.port);
    assert.deepEqual(cores().map((pid) => pid === core), [false]);
    await until(() => processesNamed(/ WebKitWebProces/).length === 1);
    await until(() => !run("ps", "-o", "stat=", "--ppid", program.pid).includes("Z"));

    assert.equal(await program.stop(), 0);
    await proxyIsOff();
});

// Desktops leave a window in the background that was last used before another one was.
function lastUse(id) {
    const holder = run("xprop", "-id", id, "_NET_WM_USER_TIME_WINDOW").match(/0x\w+/)?.[0] ?? id;
    return Number(run("xprop", "-id", holder, "_NET_WM_USER_TIME").match(/\d+$/)[0]);
}

scenario("whatever asks for the window counts as its use, and the desktop's menu quits the program", async () => {
    const home = newHome({ settings: { hotkeys: ["brask_mode_direct,Ctrl+F9"] } });
    const program = home.start();
    await windowIsUp();
    const id = windowNamed();
    const other = await otherWindow();
    async function comesUp(ask) {
        const before = lastUse(id);
        await other.focus();
        await ask();
        await windowIsUp();
        assert.ok(lastUse(id) > before);
    }
    await comesUp(() => home.start().ended());
    await comesUp(async () => {
        await until(() => (xdotool("key ctrl+F9 sleep .3"), Number(run("dunstctl", "count", "displayed")) > 0));
        run("dunstctl", "action"); // as a click does
    });

    const name = run("xprop", "-id", id, "_GTK_UNIQUE_BUS_NAME").match(/"(.*)"/)[1];
    busCall(name, "/Application", "org.gtk.Actions.Activate", "quit", "[]", "{}");
    assert.equal(await program.ended(), 0);
});

scenario("a core that ends behind a closed window is told, and the tray shows that nothing is proxied", async () => {
    startPanel();
    newHome({ settings: { enable_system_proxy: true } }).start();
    const tray = await findTray();
    await windowIsUp();
    await until(() => tray.get("ToolTip").includes("System Proxy: on"));
    await closeWindow();
    process.kill(cores()[0], "SIGKILL");
    await until(() => tray.get("ToolTip").includes("System Proxy: off"));
    await until(() => notifications().some((body) => /^The core isn.*running/.test(body)));
    assert.equal(proxyMode(), "'none'");
});

scenario("the loss of the display turns the proxy off and stops the core", async () => {
    const display = launch("Xvfb", ["-displayfd", "1", "-nolisten", "unix"]);
    const number = await until(() => display.output.match(/^\d+$/m)[0]);
    const program = newHome({ settings: { enable_system_proxy: true } }).start({ DISPLAY: `:${number}` });
    await proxyIsOn();
    await display.stop();
    await program.ended();
    await proxyIsOff();
    await until(() => cores().length === 0);
});
