// The program's real window, driven as a person's browser would be: WebKitWebDriver starts the program,
// which hands it the window that is there. PROGRAM is what to start.
//
//     const window = await DrivenWindow.start({ "profiles/L1.yaml": "…" });    // files of the data folder
//     await window.click("Profiles", "nav");
//     await window.sees("There are no profiles yet.");
//     await window.end();
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

export const keys = {
    tab: "\uE004", enter: "\uE007", ctrl: "\uE009", f9: "\uE039", escape: "\uE00C", space: " ",
    end: "\uE010", left: "\uE012", down: "\uE015",
};

// Resolves with the first result of `holds` that is true.
export async function until(holds, what) {
    for (const end = Date.now() + 150_000; ;) {
        const result = await holds();
        if (result) return result;
        assert.ok(Date.now() < end, `waited in vain for ${what}`);
        await new Promise((later) => setTimeout(later, 30));
    }
}

async function ask(method, path, body) {
    const answer = await fetch(`http://127.0.0.1:4444${path}`, { method, body: body && JSON.stringify(body) });
    const { value } = await answer.json();
    if (!answer.ok) throw new Error(`${method} ${path}: ${value.error} ${value.message}`);
    return value;
}

// Runs in the page: a control by its text, title or label, within the uppermost dialog if there is one; or the message that
// covers it. One that has just appeared takes no clicks yet.
function findControl(name, within) {
    const top = [...document.querySelectorAll("body, dialog")].at(-1);
    const places = within ? [...top.querySelectorAll(within)] : [top];
    const controls = places.flatMap((place) => [...place.querySelectorAll("a, button, input, select, [contenteditable]")]);
    const names = (it) => [it.textContent, it.title, it.ariaLabel, it.labels?.[0]?.textContent];
    const found = controls.find((it) => names(it).includes(name) && !it.disabled && it.ariaBusy !== "true")
        ?? [...top.querySelectorAll(".form-row")].find((row) => row.querySelector("label").textContent === name)?.querySelector("button");
    if (!found) return undefined;
    found.scrollIntoView({ block: "center" });
    const box = found.getBoundingClientRect();
    const message = document.elementFromPoint(box.left + box.width / 2, box.top + box.height / 2)?.closest(".message");
    if (message && !message.contains(found)) return { message };
    return getComputedStyle(found).pointerEvents === "none" ? undefined : { control: found };
}

export class DrivenWindow {
    home = mkdtempSync(join(tmpdir(), "window-test-"));
    data = join(this.home, ".local/share/app.brask.tolmo");
    #driver;
    #session;
    #clicked;

    static async start(files = {}, environment = {}) {
        const window = new DrivenWindow();
        for (const [name, content] of Object.entries(files)) {
            mkdirSync(dirname(join(window.data, name)), { recursive: true });
            writeFileSync(join(window.data, name), content);
        }
        const inherited = Object.entries(process.env).filter(([name]) => !/^XDG_.*_HOME$/.test(name));
        const desktop = { LANGUAGE: "en", XDG_CURRENT_DESKTOP: "GNOME", GSETTINGS_BACKEND: "keyfile" };
        window.environment = { ...Object.fromEntries(inherited), HOME: window.home, ...desktop, ...environment };
        await window.open();
        return window;
    }

    async open() {
        this.#driver = spawn("WebKitWebDriver", ["--port=4444"], { env: this.environment, detached: true, stdio: ["ignore", "pipe", "pipe"] });
        this.#driver.stdout.pipe(process.stdout);
        this.#driver.stderr.pipe(process.stderr);
        await until(() => ask("GET", "/status").catch(() => false), "the driver's start");
        const capabilities = { alwaysMatch: { "webkitgtk:browserOptions": { binary: process.env.PROGRAM, args: ["--automation"] } } };
        this.#session = `/session/${(await ask("POST", "/session", { capabilities })).sessionId}`;
        await this.has("nav");
    }

    // Ends the program, and keeps its home for another `open`.
    async close() {
        process.kill(-this.#driver.pid); // and the program, which it started
        await once(this.#driver, "close");
    }

    async end() {
        await this.close();
        rmSync(this.home, { recursive: true, force: true });
    }

    ask(method, path, body) {
        return ask(method, this.#session + path, body);
    }

    // Runs a function in the page.
    run(script, ...args) {
        return this.ask("POST", "/execute/sync", { script: `return (${script})(...arguments)`, args });
    }

    // What the page's own way of calling the program gives: {ok} or {err}.
    call(command, args = {}) {
        return this.run((command, args) => __TOLMO_SHELL__.call(command, args).then((ok) => ({ ok }), (err) => ({ err })), command, args);
    }

    has(selector, wanted = true) {
        return until(async () => await this.run((selector) => document.querySelector(selector) !== null, selector) === wanted, selector);
    }

    async sees(text, within = "body") {
        let shown;
        const read = (within) => [...document.querySelectorAll(within)].map((it) => it.textContent).join("\n");
        await until(async () => (shown = await this.run(read, within)).includes(text), `"${text}"`)
            .catch((failure) => assert.fail(`${failure.message}; the page says: ${shown.slice(0, 2000)}`));
    }

    // The page makes room for a message only while the pointer is on that, or elsewhere beside the page.
    async pointAt(origin) {
        await this.ask("POST", "/actions", { actions: [{ type: "pointer", id: "mouse", actions: [{ type: "pointerMove", origin, x: 0, y: 0 }] }] });
    }

    find(name, within) {
        const look = async () => {
            const { control, message } = await this.run(findControl, name, within) ?? {};
            if (message) await this.pointAt(message);
            return control;
        };
        const lookAgain = ({ message }) => assert.match(message, /stale element/); // a message may go by itself meanwhile
        return until(() => look().catch(lookAgain), `"${name}"`);
    }

    async click(name, within, times = 1) {
        const origin = await this.find(name, within);
        if (name === this.#clicked) await new Promise((later) => setTimeout(later, 400)); // or it counts as a double click
        this.#clicked = name;
        const click = [{ type: "pointerDown", button: 0 }, { type: "pointerUp", button: 0 }];
        const actions = [{ type: "pointerMove", origin, x: 0, y: 0 }, ...Array(times).fill(click).flat()];
        await this.ask("POST", "/actions", { actions: [{ type: "pointer", id: "mouse", actions }] });
    }

    async drag(from, to) {
        const [start, end] = [await this.find(from), await this.find(to)];
        const moveTo = (origin) => ({ type: "pointerMove", origin, x: 0, y: 0 });
        const actions = [moveTo(start), { type: "pointerDown", button: 0 }, moveTo(end), { type: "pointerUp", button: 0 }];
        await this.ask("POST", "/actions", { actions: [{ type: "pointer", id: "mouse", actions }] });
    }

    // Holds the keys down together.
    press(...together) {
        const actions = ["keyDown", "keyUp"].flatMap((type) => together.map((value) => ({ type, value })));
        return this.ask("POST", "/actions", { actions: [{ type: "key", id: "keyboard", actions }] });
    }

    // Replaces the text of a field.
    async fill(name, text) {
        await this.click(name);
        await this.press(keys.ctrl, "a");
        await this.type(text);
    }

    async type(text) {
        const focused = Object.values(await this.ask("GET", "/element/active"))[0];
        await this.ask("POST", `/element/${focused}/value`, { text });
    }
}
