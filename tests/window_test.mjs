// Journeys through the program's real window, one after the other in the same home.
// PICTURE is where to put a picture of the window.
import assert from "node:assert/strict";
import { execFile, execFileSync } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { createServer } from "node:http";
import { dirname, join } from "node:path";
import { after, before, test } from "node:test";
import { promisify } from "node:util";
import { DrivenWindow, keys, until } from "./support/driven_window.mjs";
import { needsOwnMachine } from "./support/own_machine.mjs";

const subscription = `
proxies: [{name: HK 01, type: socks5, server: a, port: 1}, {name: HK 02, type: socks5, server: a, port: 1}]
proxy-groups: [{name: Main, type: select, proxies: [HK 01, HK 02]}]
rules: ["MATCH,Main"]
`;

// It serves the subscription, and keeps "/slow" open.
const requests = [];
const server = createServer(({ url }, answer) => {
    requests.push(url);
    if (url === "/slow") answer.write("…");
    else answer.setHeader("Content-Disposition", "attachment; filename=Provider").end(subscription);
});
const plan = join(mkdtempSync(join(tmpdir(), "plan-")), "plan.yaml"); // of the stand-in core
// It passes for a real one, unless the plan is empty.
const planCore = (behaviour = "") => writeFileSync(plan, `{version: v1.19.31, ${behaviour}}`);
let site;
let window;

before(async () => {
    await once(server.listen(0, "127.0.0.1"), "listening");
    site = `127.0.0.1:${server.address().port}`;
    planCore();
    // As in the terminal of VS Code's snap. The user's own folder counts.
    const terminal = { XDG_DATA_HOME: "/proc/snap/code/1", XDG_DATA_HOME_VSCODE_SNAP_ORIG: "" };
    window = await DrivenWindow.start({}, { TOLMO_CORE_PLAN: plan, ...terminal });
});

after(async () => {
    server.closeAllConnections();
    server.close();
    await window.end();
    rmSync(dirname(plan), { recursive: true });
});

async function visit(page) {
    await window.click(page, "nav");
    await window.sees(page, "h1");
}
const stored = async (name) => (await window.call("get_tolmo_config")).ok[name];
const nodeInUse = async () => (await window.call("plugin:mihomo|get_group_by_name", { groupName: "Main" })).ok?.now;

test("from an empty home to a request that is seen in Connections and Logs", async () => {
    await window.sees("Proxy off", "nav");
    await window.call("patch_tolmo_config", { payload: { enable_system_proxy: true } });
    await window.sees("Direct", "nav .status");
    await window.call("patch_tolmo_config", { payload: { enable_system_proxy: false } });
    await window.sees("Proxy off", "nav");
    await window.click("Subscription address");
    await window.type(`http://${site}/sub?token=hidden${keys.enter}`);
    await window.sees("Provider", "[aria-label=Profile]");
    await window.sees("HK 02", "[aria-label=Node]");
    await window.click("System Proxy");
    await window.sees("The desktop uses 127.0.0.1:7897.");
    await window.sees("System Proxy", "nav");
    writeFileSync(process.env.PICTURE, await window.ask("GET", "/screenshot"), "base64");

    const port = execFileSync("gsettings", ["get", "org.gnome.system.proxy.http", "port"], { env: window.environment });
    const curl = promisify(execFile)("curl", ["-s", "--noproxy", "", "-x", `127.0.0.1:${Number(port)}`, `http://${site}/slow`]).catch(() => {});
    await visit("Connections");
    await window.sees(`${site}`, ".table");
    await window.sees("HK 01 ‹ Main", ".table");
    await window.click("Close all connections");
    await curl;
    await visit("Logs");
    await window.sees(`--> ${site}`, ".log");
    await visit("Profiles");
    await window.sees(site);
    assert.ok(!await window.run(() => document.body.innerHTML.includes("token")), "the subscription's password shows");
});

test("a connection stays below the pointer when another comes and when all end, and its marked node until the next click", async () => {
    const connect = (host) => execFile("curl", ["-s", "--noproxy", "", "-x", "http://127.0.0.1:7897", `http://${host}:${site.split(":")[1]}/slow`]);
    await visit("Connections");
    const first = connect("127.0.0.1");
    await window.sees("127.0.0.1", ".virtual-list");
    await window.pointAt(await window.run(() => document.querySelector(".virtual-list [role=row]")));
    const second = connect("localhost");
    await window.sees("localhost", ".virtual-list"); // the newest comes first, but for this
    assert.match(await window.run(() => document.querySelector(".virtual-list [role=row]").ariaLabel), /^127.*, HK 01 ‹ Main/);
    await window.run(() => getSelection().selectAllChildren([...document.querySelectorAll(".virtual-list .cut-name")].at(-1))); // whose row would move
    await window.pointAt(await window.run(() => document.querySelector("h1")));
    const third = connect("127.0.0.1");
    await window.sees("Connections: 3");
    assert.equal(await window.run(() => String(getSelection())), "HK 01 ‹ Main");
    await window.click("Pause");
    assert.ok(await window.run(() => getSelection().isCollapsed));
    await window.click("Pause");
    await window.pointAt(await window.run(() => document.querySelector(".virtual-list [role=row]")));
    for (const connection of [first, second, third]) connection.kill();
    await window.sees("Connections: 0");
    assert.match(await window.run(() => document.querySelector(".virtual-list").textContent), /^127/);
});

test("the status follows the desktop when another program changes its proxy, and says if all goes directly", async () => {
    const set = (schema, key, value) => execFileSync("gsettings", ["set", `org.gnome.system.proxy${schema}`, key, value], { env: window.environment });
    await visit("Overview");
    set(".http", "port", "8080");
    await window.sees("The desktop uses 127.0.0.1:8080.");
    await window.sees("Proxy off", "nav");
    await window.call("patch_tolmo_config", { payload: { enable_system_proxy: false } }); // which leaves that one
    set("", "mode", "none");
    await window.sees("The desktop uses no proxy.");
    await window.call("patch_tolmo_config", { payload: { enable_system_proxy: true } });
    await window.sees("System Proxy", "nav");
    set("", "mode", "none");
    await window.sees("Proxy off", "nav");
    await window.click("System Proxy"); // whose switch is off by now
    await window.sees("System Proxy", "nav");
    await window.call("patch_brask_mode", { payload: "direct" });
    await window.sees("Direct", "nav .status");
    await window.call("patch_brask_mode", { payload: "rule" });
    await window.sees("System Proxy", "nav .status");
});

test("the page's calls succeed, fail and are refused", async () => {
    assert.deepEqual(await window.call("take_dns_override_notice"), { ok: false });
    assert.deepEqual(await window.call("get_App_dir"), { err: "Command get_App_dir not found" });
    assert.deepEqual(await window.call("plugin:fs|remove", { path: window.home }), { err: "Command plugin:fs|remove not allowed by ACL" });
    assert.match((await window.call("save_dns_config")).err, /missing required key dnsConfig/);
});

test("the program outlives megabytes of answers", async () => {
    const name = "é".repeat(20_000); // which the refusal repeats
    for (let round = 0; round < 100; round++) assert.equal((await window.call(name)).err, `Command ${name} not found`);
    await window.sees("System Proxy", "nav");
});

test("a profile whose name has no end can be seen and deleted", async () => {
    const name = "اب".repeat(15_000);
    await window.call("create_profile", { item: { type: "local", name }, fileData: subscription });
    await window.ask("POST", "/refresh", {});
    await window.has("nav");
    await visit("Profiles");
    await window.click(`More for “${name.slice(0, 990)}…`);
    await window.click("Delete");
    await window.sees("This cannot be undone.", "dialog");
    await window.click("Delete");
    await until(async () => !JSON.stringify(await window.call("get_profiles")).includes(name), "the profile's end");
});

test("a node is chosen with a click, and with the keys of a list that is one tab stop", async () => {
    await visit("Proxies");
    await window.click("HK 02");
    await until(async () => await nodeInUse() === "HK 02", "the core's change");
    await window.sees("HK 02", ".fold");

    await window.click("Fastest first");
    await window.click("Fastest first");
    for (const key of [keys.tab, keys.down, keys.left, keys.left, keys.enter]) await window.press(key);
    await until(async () => await nodeInUse() === "HK 01", "the core's change");
    const readOut = () => document.getElementById(document.querySelector(".virtual-list").getAttribute("aria-activedescendant")).title;
    assert.equal(await window.run(readOut), "HK 01");
    assert.equal(await window.run(() => [...document.querySelectorAll(".virtual-list *")].filter((it) => it.tabIndex >= 0).length), 0);
});

test("in a closed list, a key that scrolls chooses nothing, and an arrow does", async () => {
    await visit("Overview");
    await window.run(() => {
        globalThis.choices = 0;
        const list = document.querySelector("select[aria-label=Node]");
        list.addEventListener("change", () => void choices++);
        list.focus();
    });
    await window.press(keys.end);
    assert.equal(await window.run(() => choices), 0);
    await window.press(keys.down);
    await until(async () => await nodeInUse() === "HK 02", "the core's change");
});

test("a double click on a menu's button opens the menu, and hits nothing in it or beside it", async () => {
    await visit("Profiles");
    await window.click("More for “Provider”", "main", 2);
    await window.click("Details");
    await window.sees("Provider", "dialog h2");
    await window.press(keys.escape);
    await window.has("dialog", false);
});

test("a broken edit is refused at its line, not lost to Esc, mended and saved", async () => {
    await visit("Profiles");
    await window.click("More for “Provider”");
    await window.click("Edit the file");
    await window.has(".cm-focused");
    const text = () => window.run(() => document.querySelector(".cm-content").textContent);
    const unchanged = await text();
    await window.press(keys.down);
    await window.type("a: b: c");
    await window.press(keys.ctrl, keys.end);
    await window.press(keys.ctrl, "s");
    await window.sees("This could not be saved.", "dialog");
    await window.sees("a: b: c", ".cm-activeLine");
    assert.equal(await window.run(() => document.querySelectorAll(".message").length), 1);

    const edited = await text();
    await window.press(keys.escape);
    await window.sees("Discard your changes?");
    await window.press("x");
    await window.press(keys.ctrl, "s");
    await window.click("Cancel");
    await window.has(".cm-focused");
    assert.equal(await text(), edited);
    // The program can't just exit either, and the page leads nowhere else meanwhile.
    for (const command of ["exit_app", "restart_app", "entry_lightweight_mode"]) {
        await window.call(command);
        await window.sees("Discard your changes?");
        await window.click("Cancel");
        await window.has(".cm-focused");
    }
    // What is typed slowly is taken back in several steps.
    await until(async () => (await window.press(keys.ctrl, "z"), await text() === unchanged), "the text as it was");
    await window.press(keys.ctrl, keys.end);
    await window.type("keep-alive-interval: 42");
    await window.press(keys.tab);
    await window.has(".editor :focus", false);
    await window.click("Save");
    await window.has("dialog", false);
    assert.equal((await window.call("get_runtime_config")).ok["keep-alive-interval"], 42);
    assert.equal(await window.run(() => document.activeElement.title), "More for “Provider”");
});

test("what is typed while a save runs stays, and a newer file isn't replaced without a question", async () => {
    const uid = (await window.call("get_profiles")).ok.current;
    const file = async () => (await window.call("read_profile_file", { index: uid })).ok;
    await window.click("More for “Provider”");
    await window.click("Edit the file");
    await window.has(".cm-focused");
    await window.press(keys.ctrl, keys.end);
    await window.type(`${keys.enter}# saved${keys.enter}`);
    planCore("check: {hold: true}");
    await window.press(keys.ctrl, "s");
    await window.has("dialog [aria-busy=true]");
    await window.type("# typed meanwhile");
    await window.press(keys.escape);
    assert.equal(await window.run(() => document.querySelectorAll("dialog").length), 1, "a question, though all is being saved");
    planCore();
    await window.has("dialog [aria-busy=true]", false);
    assert.match(await file(), /# saved\n$/);
    await window.sees("# typed meanwhile", "dialog");

    const newer = await file() + "# by another program\n";
    writeFileSync(join(window.data, "profiles", `${uid}.yaml`), newer);
    await window.press(keys.ctrl, "s");
    await window.sees("Replace the newer text?");
    await window.press(keys.escape);
    await window.has("dialog + dialog", false);
    assert.equal(await file(), newer);
    await window.sees("# typed meanwhile", "dialog");
    await window.press(keys.ctrl, "s");
    await window.click("Replace");
    await window.has("dialog", false);
    assert.ok((await file()).endsWith("# saved\n# typed meanwhile"));
});

const runtime = async () => (await window.call("get_runtime_config")).ok;

async function saveDialog() {
    await window.click("Save");
    await window.has("dialog", false);
}

test("a profile's details and edit lists are saved without losing its other files", async () => {
    await window.click("More for “Provider”");
    await window.click("Details");
    await window.fill("Minutes between updates", "120");
    await saveDialog();
    await window.sees("Next update in 2 hours");

    await window.click("More for “Provider”");
    await window.click("Edit rules");
    await window.click("Add");
    await window.click("Before", ".text-list");
    await window.type("DOMAIN,a.example,DIRECT");
    await window.click("Leave out");
    await window.click("MATCH,Main");
    await window.click("After");
    await window.click("Add");
    await window.click("After", ".text-list");
    await window.type("MATCH,Main,no-resolve");
    await saveDialog();
    assert.deepEqual((await runtime()).rules, ["DOMAIN,a.example,DIRECT", "MATCH,Main,no-resolve"]);
});

test("the dialogs of the settings reach the core, and a taken port is told at its field", async () => {
    await visit("Settings");
    await window.click("Ports");
    await window.fill("Mixed port", site.split(":")[1]);
    await window.click("Save");
    await window.sees("Another program uses this port.", ".form-row");
    await window.fill("Mixed port", "7897");
    await window.click("SOCKS port", ".form-control");
    await saveDialog();

    await window.fill("Search settings", "mtu");
    await window.click("TUN Mode");
    await window.fill("MTU", "1400");
    await saveDialog();
    await window.fill("Search settings", keys.escape);
    await window.click("External controller");
    await window.click("Open the controller");
    await window.fill("Secret", "chosen");
    await saveDialog();
    await window.click("Allow LAN");
    await window.click("Override the profile's DNS");
    await until(async () => (await runtime()).dns?.enable, "the DNS override");
    await window.click("Own DNS settings");
    await window.has(".cm-focused");
    await window.press(keys.ctrl, "a");
    await window.type("dns: {enable: true, nameserver: [10.1.1.1]}");
    await saveDialog();

    const { tun, dns, secret, ...config } = await runtime();
    assert.deepEqual([tun.mtu, tun["dns-hijack"], dns.nameserver, secret], [1400, ["any:53"], ["10.1.1.1"], "chosen"]);
    assert.deepEqual([config["socks-port"], config["external-controller"], config["allow-lan"]], [7898, "127.0.0.1:9097", true]);
});

test("a hotkey is pressed into its row, a number keeps to its range, and the pages are put in order by dragging", async () => {
    await window.press(keys.ctrl, "a");
    assert.equal(await window.run(() => getSelection().toString()), "", "there is nothing to copy");
    await window.click("Rule Mode");
    await window.press(keys.ctrl, keys.f9);
    await until(async () => (await stored("hotkeys"))?.join() === "brask_mode_rule,Ctrl+F9", "the hotkey");

    await window.fill("Hours between backups", `7${keys.escape}`);
    assert.equal(await window.run(() => document.activeElement.value), "24");
    await window.fill("Hours between backups", `0${keys.enter}`);
    await window.sees("Enter a whole number from 1 to 168.");
    await window.fill("Hours between backups", `9${keys.tab}`);
    await until(async () => await stored("auto_backup_interval_hours") === 9, "the number");
    await window.has(".message", false);

    await window.click("Order of the pages");
    await window.has("dialog");
    await window.drag(...["Logs", "Overview"].map((name) => `Move “${name}”: drag, or use the arrow keys`));
    await saveDialog();
    await window.sees("LogsOverviewProxies", "nav");
});

test("a notice leaves the navigation free, from right to left too, and Escape dismisses it", async () => {
    await window.fill("Hours between backups", `0${keys.enter}`);
    await window.has(".notices .message");
    for (const language of ["ar", "en"]) {
        await window.call("patch_tolmo_config", { payload: { language } });
        await window.has(`[lang=${language}]`);
        assert.ok(!await window.run(() => {
            const [notice, nav] = [".notices .message", "nav"].map((it) => document.querySelector(it).getBoundingClientRect());
            return notice.left < nav.right && nav.left < notice.right;
        }), language);
    }
    await window.press(keys.escape);
    await window.has(".message", false);
});

test("a double click on a notice's × hits nothing beneath it", async () => {
    await window.fill("Hours between backups", `0${keys.enter}`);
    await window.run(() => {
        globalThis.strays = 0;
        addEventListener("click", ({ target }) => void (strays += target.closest(".notices") ? 0 : 1), true);
    });
    await window.click("Dismiss", ".notices", 2);
    await window.has(".message", false);
    assert.equal(await window.run(() => strays), 0);
});

test("a word typed into the settings' search doesn't hide them in another language", async () => {
    for (const [word, language] of [["Language", "de"], ["Sprache", "en"]]) {
        await window.press(keys.ctrl, "f");
        await window.type(word);
        await window.has("section + section", false);
        await window.call("patch_tolmo_config", { payload: { language } });
        await window.has("section + section");
    }
});

test("notices that are too many for the window keep to their part of it, and the latest is in view", async () => {
    const longest = "could not reach the server ".repeat(20);
    const statuses = ["update_failed", "set_config::error", "config_core::change_error", "reactivate_profiles::error"];
    for (const notice_position of ["bottom-left", "top-right"]) {
        await window.call("patch_tolmo_config", { payload: { notice_position } });
        await window.has(`.notices[data-position=${notice_position}]`);
        for (const status of statuses) {
            const event = { event: "tolmo://notice-message", payload: [status, longest] };
            await window.run((event) => __TOLMO_SHELL__.take(JSON.stringify([event])), event);
        }
        await window.sees("The configuration could not be built again.", ".notices");
        const [top, latest, end] = await window.run(() => {
            const latest = document.querySelector(".notices .message").getBoundingClientRect();
            return [document.querySelector(".notices").getBoundingClientRect().top, latest.top, latest.bottom - innerHeight];
        });
        assert.ok(top >= 0 && latest >= top && end <= 0, `${notice_position}: ${[top, latest, end]}`);
        await window.run(() => [...document.querySelectorAll(".form-row")].find((row) => row.textContent.startsWith("Ports")).querySelector("button").click());
        await window.has("dialog .notices");
        await window.has("dialog .message", false); // they would cover it
        await window.press(keys.escape);
        await window.has("dialog", false);
        for (const _ of statuses) await window.press(keys.escape);
        await window.has(".message", false);
    }
});

test("a refused profile is named, its notice moves nothing under the pointer, and leads to its editor", async () => {
    const fileData = "proxies: [{name: A, type: direct}, {name: A, type: direct}]";
    await window.call("create_profile", { item: { type: "local", name: "Broken" }, fileData });
    await window.run(() => __TOLMO_SHELL__.take(JSON.stringify([{ event: "tolmo://refresh-profiles", payload: null }])));
    await visit("Profiles");
    const room = () => window.run(() => [...document.querySelectorAll(".room")].reduce((sum, { offsetHeight }) => sum + offsetHeight, 0));
    await until(async () => await room() === 0, "the room of earlier notices to go");
    await window.run(() => {
        const { left, top, width, height } = document.querySelector(".pick[title=Provider]").getBoundingClientRect();
        new MutationObserver((_, observer) => {
            if (!document.querySelector(".notices .message")) return;
            observer.disconnect();
            globalThis.clicked = document.elementFromPoint(left + width / 2, top + height / 2).closest("button").title;
        }).observe(document.body, { childList: true, subtree: true });
    });
    await window.click("Broken");
    await window.sees("“Broken” cannot be used.", ".notices");
    assert.equal(await window.run(() => clicked), "Provider", "a quick second click must hit what was there before");
    await new Promise((later) => setTimeout(later, 1500));
    assert.equal(await room(), 0, "the page must not move under the pointer");
    await window.pointAt(await window.run(() => document.querySelector(".notices .message")));
    await until(() => window.run(() => {
        const notice = document.querySelector(".notices .message").getBoundingClientRect();
        const buttons = [...document.querySelectorAll(".page button")].map((button) => button.getBoundingClientRect());
        return buttons.every(({ left, right, top, bottom }) => bottom <= notice.top || top >= notice.bottom || right <= notice.left || left >= notice.right);
    }), "the buttons to be free");
    await window.click("Edit", ".notices");
    await window.sees("Broken", "dialog h2");
    await window.press(keys.escape);
    await window.call("delete_profile", { index: (await window.call("get_profiles")).ok.items.find(({ name }) => name === "Broken").uid });
});

test("a style sheet that hides the page goes by itself, and its text stays", async () => {
    await visit("Settings");
    await window.click("Own style sheet");
    await window.has(".cm-focused");
    await window.type("body { visibility: hidden !important }");
    await window.press(keys.ctrl, "s");
    const isHidden = () => window.run(() => getComputedStyle(document.body).visibility === "hidden");
    await until(isHidden, "the style sheet");
    await until(async () => !await isHidden(), "the old style sheet");
    assert.equal((await stored("theme_setting"))?.css_injection ?? null, null);
    await window.sees("visibility: hidden", "dialog .cm-content");
    await window.press(keys.escape);
    await window.click("Discard");
});

const useStyle = (css_injection) => window.call("patch_tolmo_config", { payload: { theme_setting: { css_injection } } });

test("one that came with a backup and hides the page is left out and named, any other stays", async () => {
    const hidden = ["body { display: none }", "body { opacity: 0.01 }", "* { color: white !important; background: white !important; fill: white !important; stroke: white !important; border-color: white !important }",
        "body::after { content: ''; position: fixed; inset: 0; background: #eee; z-index: 9; pointer-events: none }", "main { visibility: hidden }", "nav { width: 0; overflow: hidden }"];
    for (const css of hidden) {
        await useStyle(css);
        await window.sees("Your own style sheet hides the page", ".notices");
        await window.click("Dismiss", ".notices");
        assert.equal(await window.run(() => getComputedStyle(document.body).opacity), "1");
    }
    await useStyle("dialog { display: none }");
    await visit("Settings");
    await window.click("Own style sheet");
    await window.sees("Your own style sheet hides the page", "dialog");
    await window.press(keys.escape);
    await window.has("dialog", false);
    await useStyle("nav { background: #a8c; opacity: 0.8 } h1 { display: none }");
    await new Promise((later) => setTimeout(later, 2000));
    assert.equal(await window.run(() => getComputedStyle(document.querySelector("nav")).opacity), "0.8");
    await useStyle(null);
});

test("a colour is readable in both themes, wherever it was chosen", async () => {
    // Of what a button shows, as WCAG defines it.
    const contrast = () => {
        const button = document.body.appendChild(Object.assign(document.createElement("button"), { className: "button" }));
        button.dataset.kind = "primary";
        const context = document.createElement("canvas").getContext("2d");
        const [text, ground] = ["color", "backgroundColor"].map((name) => {
            context.fillStyle = getComputedStyle(button)[name];
            context.fillRect(0, 0, 1, 1);
            const [red, green, blue] = [...context.getImageData(0, 0, 1, 1).data].map((part) => part / 255 <= 0.04045 ? part / 255 / 12.92 : ((part / 255 + 0.055) / 1.055) ** 2.4);
            return 0.2126 * red + 0.7152 * green + 0.0722 * blue + 0.05;
        });
        button.remove();
        return Math.max(text, ground) / Math.min(text, ground);
    };
    for (const theme_mode of ["dark", "light"])
        for (const primary_color of ["#8844aa", "black", "white", "yellow", "rgb(0 0 255 / 20%)", "gray"]) {
            await window.call("patch_tolmo_config", { payload: { theme_mode, theme_setting: { primary_color } } });
            await until(async () => await window.run(contrast) >= 4.5, `${primary_color} in the ${theme_mode} theme`);
        }
    await window.call("patch_tolmo_config", { payload: { theme_mode: "system", theme_setting: {} } });
});

test("a killed core has a banner, whose button brings it back", async () => {
    await visit("Proxies");
    await window.has(".fold");
    process.kill(Number(execFileSync("pgrep", ["-x", "tolmo-mihomo"])), "SIGKILL");
    await window.sees("The core isn't running.", ".banners");
    await window.sees("Core stopped", "nav");
    await window.has(".fold", false);
    await window.click("Restart core");
    await window.has(".fold");
    await window.has(".banners > *", false);
});

test("a profile is deleted by keyboard: the focused button is described by the question, and the focus goes to its neighbour", async () => {
    for (const name of ["A", "B", "C"]) await window.call("create_profile", { item: { type: "local", name }, fileData: subscription });
    await window.run(() => __TOLMO_SHELL__.take(JSON.stringify([{ event: "tolmo://refresh-profiles", payload: null }])));
    await visit("Profiles");
    await window.has("[title='More for “C”']");
    await window.run(() => document.querySelector("[title='More for “B”']").focus());
    await window.press(keys.enter);
    await window.has(".menu :focus");
    await window.press(keys.end);
    await window.press(keys.enter);
    await window.has("footer :focus");
    const description = () => document.activeElement.getAttribute("aria-describedby").split(" ").map((id) => document.getElementById(id).textContent).join(" ");
    assert.equal(await window.run(description), "Delete “B”? This cannot be undone.");
    await window.press(keys.tab);
    await window.press(keys.enter);
    await window.has("[title='More for “C”']:focus");
    for (const { uid, name } of (await window.call("get_profiles")).ok.items) if (["A", "C"].includes(name)) await window.call("delete_profile", { index: uid });
});

test("a core that hangs, or only stands in for a real one, has a banner", async () => {
    const core = Number(execFileSync("pgrep", ["-x", "tolmo-mihomo"]));
    process.kill(core, "SIGSTOP");
    await window.sees("The core doesn't answer", ".banners");
    await window.sees("Core not answering", "nav");
    writeFileSync(plan, "");
    await window.click("Restart core", ".banners");
    await window.sees("This core only stands in", ".banners");
    await window.sees("Direct", "nav .status");
    planCore();
    await window.call("restart_core");
    await window.has(".banners > *", false);
});

test("a backup is made, and brings back a deleted profile and the theme", async () => {
    await visit("Settings");
    await window.click("Backups on this machine");
    await window.click("Back up now");
    await window.sees(".zip", "dialog");
    await window.press(keys.escape);

    await window.call("patch_tolmo_config", { payload: { theme_mode: "dark" } });
    await window.has("[data-theme=dark]");
    await visit("Profiles");
    await window.click("More for “Provider”");
    await window.click("Delete");
    await window.sees("Delete “Provider”?");
    await window.click("Delete");
    await window.sees("There are no profiles yet.");

    await visit("Settings");
    await window.click("Backups on this machine");
    await window.click("Restore");
    await window.sees(".zip”?");
    await window.click("Restore");
    await window.sees("The backup was restored.");
    await window.has("[data-theme=light]");
    await window.press(keys.escape);
    await visit("Profiles");
    await window.sees("Provider", ".profile[data-current]");
});

test("a setting is changed by keyboard alone, and kept over a restart", async () => {
    const focusedText = () => window.run(() => document.activeElement.textContent);
    await until(async () => (await window.press(keys.tab), await focusedText() === "Settings"), "the link's focus");
    await window.press(keys.enter);
    await window.sees("Settings", "h1");
    await window.press(keys.ctrl, "f");
    await window.type("narrow nav");
    await window.press(keys.tab);
    await window.press(keys.space);
    await until(() => stored("collapse_navbar"), "the change");
    assert.match(readFileSync(join(window.data, "tolmo.yaml"), "utf8"), /collapse_navbar: true/);

    await window.close();
    await window.open();
    await window.has("nav[data-collapsed=true]");
});

test("a profile that the core refuses at the start has a banner, and its update brings it back", async () => {
    await window.close();
    rmSync(join(window.data, ".accepted-config"));  // else the same text isn't checked again
    planCore("check: {exit: 1, out: 'level=error msg=refused'}");
    await window.open();
    await window.sees("“Provider” cannot be used, so programs connect directly.", ".banners");
    await window.sees("Direct", "nav .status");
    planCore();
    await window.click("Update", ".banners");
    await window.has(".banners .message", false);
    assert.ok(await nodeInUse());
});

test("markup in outside names stays text on every route, and the page loads nothing from outside", async () => {
    const markup = `<img id=markup src=http://${site}/leak>`;
    const icon = `<svg xmlns="http://www.w3.org/2000/svg" onload="fetch('http://${site}/leak')"><image href="http://${site}/leak"/></svg>`;
    const fileData = JSON.stringify({
        "proxies": [{ name: `${markup}node`, type: "socks5", server: "a", port: 1 }],
        "proxy-groups": [{ name: `${markup}group`, type: "select", icon, proxies: [`${markup}node`] }],
        "rules": [`DOMAIN,${markup},DIRECT`, `MATCH,${markup}group`],
    });
    await window.call("create_profile", { item: { type: "local", name: markup, desc: markup }, fileData });
    const { uid } = (await window.call("get_profiles")).ok.items.find(({ name }) => name === markup);
    assert.deepEqual(await window.call("patch_profiles_config", { profiles: { current: uid } }), { ok: { status: "valid" } });
    const theme_setting = { css_injection: `</style>${markup} {} body { background: url(http://${site}/leak) }` };
    await window.call("patch_tolmo_config", { payload: { test_list: [{ name: markup, icon, url: "javascript:1" }], theme_setting } });
    const curl = execFile("curl", ["-s", "--noproxy", "", "-x", "127.0.0.1:7897", `http://${site}/slow`], () => {});

    for (const page of ["Overview", "Proxies", "Profiles", "Connections", "Rules", "Logs", "Checks", "Settings"]) {
        await visit(page);
        if (page !== "Checks" && page !== "Settings") await window.sees(markup, "main");
        if (page === "Proxies") await window.has(".outside-icon");
        assert.equal(await window.run(() => document.getElementById("markup")), null, page);
    }
    curl.kill();
    assert.equal(await window.run((site) => fetch(`http://${site}/leak`, { mode: "no-cors" }).then(() => "sent", () => "refused"), site), "refused");
    assert.ok(!requests.includes("/leak"));
});

test("a picture that would take all memory takes none, as an icon or in a style sheet, and hinders no other", needsOwnMachine, async () => {
    const svg = (content) => `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" viewBox="0 0 9 9">${content}</svg>`;
    const nested = Array.from({ length: 12 }, (_, at) => `<g id="a${at + 1}">${`<use xlink:href="#a${at}"/>`.repeat(10)}</g>`);
    const icons = [svg(`<rect id="a0" width="1" height="1"/>${nested.join("")}`), svg('<circle r="4" cx="4" cy="4"/>')];
    const groups = icons.map((icon, at) => ({ name: `Icon ${at}`, type: "select", icon, proxies: ["DIRECT"] }));
    const { current } = (await window.call("get_profiles")).ok;
    await window.call("save_profile_file", { index: current, fileData: JSON.stringify({ "proxy-groups": groups, "rules": ["MATCH,DIRECT"] }) });
    const memory = () => Number(execFileSync("ps", ["-C", "WebKitWebProcess", "-o", "rss="])) / 1024;
    await visit("Settings");
    const before = memory();
    await visit("Proxies");
    await window.sees("Icon 1", ".fold");
    await window.has(".outside-icon");
    await new Promise((later) => setTimeout(later, 3000));
    assert.equal(await window.run(() => document.querySelectorAll(".outside-icon").length), 1);
    const [bomb, honest] = icons.map((icon) => `"data:image/svg+xml,${encodeURIComponent(icon)}"`);
    await useStyle(`nav { background: url(${honest}) } main { background: url(${bomb}), \\75rl(${bomb}), image-set(${bomb} 1x) }`);
    await until(() => window.run(() => getComputedStyle(document.querySelector("nav")).backgroundImage.startsWith('url("blob:')), "the picture");
    await new Promise((later) => setTimeout(later, 3000));
    assert.ok(memory() - before < 100, `${before} MB became ${memory()} MB`);
    await useStyle(null);
});

test("a frame in the page can't call the program", async () => {
    const outcome = await window.run(() => new Promise((done) => {
        addEventListener("message", ({ data }) => done(data), { once: true });
        const frame = Object.assign(document.createElement("iframe"), { sandbox: "allow-scripts", hidden: true });
        frame.srcdoc = "<script>webkit.messageHandlers.program.postMessage(['', 'get_app_dir', '{}', false])"
            + ".then((it) => 'heard: ' + it, String).then((it) => parent.postMessage(it, '*'))</script>";
        frame.onload = () => setTimeout(done, 1000, "its script didn't run");
        document.body.append(frame);
    }));
    assert.equal(outcome, "its script didn't run");
    const withoutWord = await window.run(() => webkit.messageHandlers.program.postMessage(["", "get_app_dir", "{}", false]).catch(String));
    assert.equal(withoutWord, "Error: only the program's own page may call");
});

test("a long list holds only the rows in view, and its end is a key away", async () => {
    const { current } = (await window.call("get_profiles")).ok;
    const rules = Array.from({ length: 5000 }, (_, at) => `DOMAIN,site${at + 1}.example,DIRECT`);
    await window.call("save_profile_file", { index: current, fileData: JSON.stringify({ proxies: [], rules }) });
    await visit("Rules");
    await window.sees("site1.example");
    await window.press(keys.ctrl, "f");
    await window.press(keys.tab);
    await window.press(keys.end);
    await window.sees("site5000.example", "[aria-selected=true]");
    assert.ok(await window.run(() => document.querySelectorAll("[role=row]").length) < 40);
    await window.press(keys.ctrl, "f");
    await window.type("DOMAIN,site4321.example"); // as the profile writes it
    await window.sees("Rules: 1");
});

test("among many groups and nodes, names can be read whole, a node is searched for, a heading dragged and a letter jumped to", async () => {
    const { current } = (await window.call("get_profiles")).ok;
    const names = Array.from({ length: 500 }, (_, at) => `Hong Kong ${at} | IEPL | x1.5`);
    const fileData = JSON.stringify({
        "proxies": names.map((name) => ({ name, type: "socks5", server: "a", port: 1 })),
        "proxy-groups": ["Main", ..."ABCDEFGHIJKLNOPQ"].map((name) => ({ name, type: "select", proxies: names })),
    });
    await window.call("save_profile_file", { index: current, fileData });
    await visit("Overview");
    await window.click("Node: Hong Kong 0 | IEPL | x1.5");
    await window.has("dialog");
    await window.type("499");
    await window.click("Hong Kong 499 | IEPL | x1.5");
    await until(async () => await nodeInUse() === "Hong Kong 499 | IEPL | x1.5", "the core's change");

    await visit("Proxies");
    await window.has(".fold");
    const cut = () => [...document.querySelectorAll(".node .cut-name > *")].filter((part) => part.scrollWidth > part.clientWidth).length;
    assert.equal(await window.run(cut), 0, "names that are cut");
    await window.drag("MainSelector · Hong Kong 499 | IEPL | x1.5500", "Overview"); // released outside the heading
    await until(async () => await stored("proxy_group_tools_position") === "left", "the tools' move");
    await window.has(".fold[aria-expanded=true]");
    await window.click("B", ".letters");
    await window.sees("BSelector", "[data-heading]");
});
