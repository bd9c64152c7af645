// The page's types are true and tight: the compiler takes what the program really says, and refuses mistakes.
import assert from "node:assert/strict";
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { copyFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { test } from "node:test";

const profile = `
proxies: [{name: A, type: direct}]
proxy-groups: [{name: G, type: select, proxies: [A, DIRECT]}]
rules: ["MATCH,G"]`;

// Each is a statement that the compiler must refuse.
const mistakes = [
    `send("patch_tolmo_config", { payload: { language: 5 } })`,
    `send("reorder_profile", { active_id: "a", overId: "b" })`,
    `answer("probe_listener", { status: "conflict", transport: "tcp" })`,
    `event("tolmo://notice-message", ["no_such::notice", ""])`,
    `answer("get_brask_info", { mixed_port: 1, socks_port: 1, port: 1, server: "" })`,
];

// Runs the program, and returns a statement for each call, answer and event.
async function converse(home) {
    const env = { PATH: process.env.PATH, HOME: home, XDG_RUNTIME_DIR: process.env.XDG_RUNTIME_DIR };
    const driver = spawn(process.env.DRIVER, { env, stdio: ["pipe", "pipe", "ignore"] });
    const lines = createInterface({ input: driver.stdout })[Symbol.asyncIterator]();
    const statements = [];
    const note = (what, name, value) => statements.push(`${what}("${name}", ${JSON.stringify(value)})`);
    async function ask(request) {
        driver.stdin.write(JSON.stringify({ id: 1, ...request }) + "\n");
        for (;;) {
            const line = JSON.parse((await lines.next()).value);
            if (line.event) note("event", line.event, line.payload);
            if (line.id) return line;
        }
    }
    async function call(cmd, args) {
        const line = await ask({ cmd, args });
        assert.ok("ok" in line, `${cmd}: ${JSON.stringify(line.err)}`);
        if (args) note("send", cmd, args);
        note("answer", cmd, line.ok);
        return line.ok;
    }
    try {
        await ask({ shell: "started" });
        await call("create_profile", { item: { type: "local", name: "mine" }, fileData: profile });
        const { uid } = (await call("get_profiles")).items.find(({ name }) => name === "mine");
        await call("patch_profiles_config", { profiles: { current: uid } });
        await call("switch_proxy_node", { groupName: "G", proxyName: "DIRECT", unfix: false });
        await call("patch_tolmo_config", { payload: { home_cards: { a: [1, null] }, test_list: [{ name: "t" }] } });
        await call("save_profile_file", { index: uid, fileData: "a: [" });
        await call("probe_listener", { request: { address: "127.0.0.1:7897", transports: ["tcp"] } });
        const questions = readFileSync("web/src/program.ts", "utf8").matchAll(/^ {4}"?((?:\S+\|)?(?:get|take)_\w+)"?\(\)/gm);
        for (const [, command] of questions) await call(command);
    } finally {
        driver.stdin.end();
        await once(driver, "exit");
    }
    return statements;
}

test("the types fit the program's real answers and events, and no mistake", async (context) => {
    const folder = mkdtempSync(join(tmpdir(), "page-types-"));
    context.after(() => rmSync(folder, { recursive: true }));
    const statements = await converse(folder);
    assert.ok(statements.some((one) => one.startsWith('answer("plugin:mihomo|get_proxies"')));

    copyFileSync("web/src/program.ts", join(folder, "program.ts"));
    writeFileSync(join(folder, "tsconfig.json"), JSON.stringify({ compilerOptions: { strict: true, noEmit: true, types: [] } }));
    writeFileSync(join(folder, "said.ts"), `
        import type { Commands, Events } from "./program";
        declare function send<C extends keyof Commands>(command: C, ...args: Parameters<Commands[C]>): void;
        declare function answer<C extends keyof Commands>(command: C, result: ReturnType<Commands[C]>): void;
        declare function event<E extends keyof Events>(name: E, payload: Events[E]): void;
        ${[...statements, ...mistakes.map((one) => "// @ts-expect-error\n" + one)].join(";\n")}`);
    const compiler = spawnSync("web/node_modules/.bin/tsc", ["-p", folder], { encoding: "utf8" });
    assert.equal(compiler.status, 0, compiler.stdout + compiler.stderr);
});
