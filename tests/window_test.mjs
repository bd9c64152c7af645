// Drives the program's real window, as a person's browser would be driven: WebKitWebDriver starts the
// program, which hands it the window that is there.
//
// PROGRAM is what to start; PICTURE, where to put a picture of the window.
import assert from "node:assert/strict";
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";

const { PROGRAM, PICTURE } = process.env;
const address = "http://127.0.0.1:4444";
const home = mkdtempSync(join(tmpdir(), "window-test-"));
let driver;
let session;

async function ask(method, path, body) {
    const answer = await fetch(address + path, { method, body: body && JSON.stringify(body) });
    const { value } = await answer.json();
    if (!answer.ok) throw new Error(`${method} ${path}: ${value.error} ${value.message}`);
    return value;
}

async function until(holds, what) {
    for (const end = Date.now() + 10_000; !(await holds());) {
        assert.ok(Date.now() < end, `${what} takes too long`);
        await new Promise((later) => setTimeout(later, 20));
    }
}

// What the page's own way of calling the program gives: {ok} or {err}.
function call(command, args = {}) {
    const script = `const [command, args, done] = arguments;
        __TOLMO_SHELL__.call(command, args).then((ok) => done({ ok }), (err) => done({ err }));`;
    return ask("POST", `${session}/execute/async`, { script, args: [command, args] });
}

function inPage(script) {
    return ask("POST", `${session}/execute/sync`, { script, args: [] });
}

const profile = `
proxies: [{name: HK 01, type: ss, server: a, port: 1}, {name: HK 02, type: ss, server: a, port: 1}]
proxy-groups: [{name: Main, type: select, proxies: [HK 01, HK 02]}]
`;

before(async () => {
    const data = join(home, ".local/share/app.brask.tolmo");
    mkdirSync(join(data, "profiles"), { recursive: true });
    writeFileSync(join(data, "profiles/L1.yaml"), profile);
    writeFileSync(join(data, "profiles.yaml"), "{current: L1, items: [{uid: L1, type: local, file: L1.yaml}]}");
    const env = { ...process.env, HOME: home, LANGUAGE: "en" };
    for (const name of Object.keys(env)) if (/^XDG_.*_HOME$/.test(name)) delete env[name];
    driver = spawn("WebKitWebDriver", ["--port=4444"], { env, detached: true, stdio: ["ignore", "pipe", "pipe"] });
    driver.stdout.pipe(process.stdout);
    driver.stderr.pipe(process.stderr);
    await until(() => ask("GET", "/status").catch(() => false), "the driver's start");
    const options = { binary: PROGRAM, args: ["--automation"] };
    const capabilities = { alwaysMatch: { "webkitgtk:browserOptions": options } };
    session = `/session/${(await ask("POST", "/session", { capabilities })).sessionId}`;
});

after(async () => {
    process.kill(-driver.pid); // and the program, which it started
    await once(driver, "close");
    rmSync(home, { recursive: true, force: true });
});

test("the page shows what the program answers", async () => {
    await until(() => inPage(`return document.querySelector("code")?.textContent.startsWith(${JSON.stringify(home)})`), "the overview");
    assert.equal(await ask("GET", `${session}/title`), "Nimbro");
    writeFileSync(PICTURE, await ask("GET", `${session}/screenshot`), "base64");
});

test("the page's calls succeed, fail and are refused", async () => {
    assert.deepEqual(await call("take_dns_override_notice"), { ok: false });
    assert.deepEqual(await call("get_App_dir"), { err: "Command get_App_dir not found" });
    assert.deepEqual(await call("plugin:fs|remove", { path: home }), { err: "Command plugin:fs|remove not allowed by ACL" });
    const { err } = await call("save_dns_config");
    assert.match(err, /missing required key dnsConfig/);
});

test("a click on a node makes the core use it", async () => {
    const click = (what) => until(() => inPage(`const it = document.querySelector("${what}"); it?.click(); return it !== null;`), what);
    await click("a[href='/proxies']");
    await click("[title='HK 02']");
    await until(async () => (await call("plugin:mihomo|get_group_by_name", { groupName: "Main" })).ok?.now === "HK 02", "the core's change");
    await until(() => inPage("return document.querySelector('.fold').textContent.endsWith('HK 02')"), "the page's change");
    await click("a[href='/']");
});

test("a frame in the page can't call the program", async () => {
    const script = `const done = arguments[0];
        addEventListener("message", ({ data }) => done(data), { once: true });
        document.body.append(Object.assign(document.createElement("iframe"), { sandbox: "allow-scripts", srcdoc:
            "<script>webkit.messageHandlers.program.postMessage(['', 'get_app_dir', '{}', false])" +
            ".then((it) => 'heard: ' + it, String).then((it) => parent.postMessage(it, '*'))</script>" }));`;
    assert.equal(await ask("POST", `${session}/execute/async`, { script, args: [] }), "Error: only the program's own page may call");
});

test("a long list holds only the rows in view", async () => {
    const { top, bottom } = await inPage(`
        for (let i = 1; i <= 500; i++) __TOLMO_SHELL__.take(JSON.stringify([{ event: "profile-changed", payload: "profile " + i }]));
        const frame = () => new Promise(requestAnimationFrame);
        function look(list) {
            const view = list.getBoundingClientRect();
            const rows = [...list.querySelectorAll("[role=listitem]")];
            const seen = rows.map((row) => [row.getBoundingClientRect(), row.querySelector(".detail").textContent])
                .filter(([place]) => place.bottom > view.top && place.top < view.bottom).map(([, text]) => text);
            return { rows: rows.length, first: seen.at(0), last: seen.at(-1) };
        }
        return (async () => {
            await frame();
            const list = document.querySelector("[role=list]");
            const top = look(list);
            list.scrollTop = list.scrollHeight;
            await frame(); // which tells the list
            await frame(); // in which it has drawn itself
            return { top, bottom: look(list) };
        })();`);
    assert.equal(top.first, "profile 500");
    assert.equal(bottom.last, "profile 1");
    assert.ok(bottom.rows < 40, `${bottom.rows} rows exist`);
});

test("the page says that the core has gone, in place of its groups", async () => {
    await inPage("document.querySelector(\"a[href='/proxies']\").click()");
    await until(() => inPage("return document.querySelector('.fold') !== null"), "the groups");
    process.kill(Number(execFileSync("pgrep", ["-x", "tolmo-mihomo"])));
    await until(() => inPage("return document.querySelector('main').textContent.includes(\"The core isn't running.\")"), "the page's notice");
});
