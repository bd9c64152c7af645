// Every kind of fault reaches the page and has its sentence there, in every language. Most are provoked in the program
// itself, and so fail here if a kind gets lost on its way.
import assert from "node:assert/strict";
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { createServer as createTlsServer } from "node:https";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { after, test } from "node:test";
import { pathToFileURL } from "node:url";
import { needsOwnMachine } from "./support/own_machine.mjs";

const folder = mkdtempSync(join(tmpdir(), "faults-"));
const home = join(folder, "home");
const plan = join(folder, "plan.yaml");
const data = join(home, ".local/share/app.brask.tolmo");
after(() => rmSync(folder, { recursive: true }));

// The page's own code, which gets its answers from the driver.
async function loadPage() {
    const { build } = await import(pathToFileURL("web/node_modules/esbuild/lib/main.js"));
    const exports = ["bridge", "failure", "languages", "texts"].map((name) => `export * from "./web/src/${name}.ts";`);
    const file = join(folder, "page.mjs");
    await build({ stdin: { contents: exports.join(""), resolveDir: "." }, bundle: true, platform: "node", format: "esm", outfile: file,
        define: { DASHBOARD_ORIGINS: "[]", HAS_MUSE_AI: "false" }, jsx: "automatic", jsxImportSource: "preact", logLevel: "warning" });
    return import(pathToFileURL(file));
}

function start() {
    const env = { PATH: process.env.PATH, HOME: home, XDG_RUNTIME_DIR: process.env.XDG_RUNTIME_DIR, TOLMO_CORE_PLAN: plan };
    const driver = spawn(process.env.DRIVER, { env, stdio: ["pipe", "pipe", "ignore"] });
    const waiting = new Map();
    let last = 0;
    createInterface({ input: driver.stdout }).on("line", (line) => {
        const answer = JSON.parse(line);
        waiting.get(answer.id)?.(answer);
    });
    const ask = (request) => new Promise((done) => {
        waiting.set(++last, done);
        driver.stdin.write(JSON.stringify({ id: last, ...request }) + "\n");
    });
    const end = () => (driver.stdin.end(), once(driver, "exit"));
    return { driver, ask, end };
}

const working = "proxies: [{name: A, type: direct}]\nproxy-groups: [{name: G, type: select, proxies: [A]}]\nrules: ['MATCH,G']\n";
let lastNode = 0; // the core checks only what is new
const another = () => working.replace("[", `[{name: N${++lastNode}, type: direct}, `);

test("every kind of fault is told in every language", needsOwnMachine, async (context) => {
    const page = await loadPage();
    mkdirSync(home);
    execFileSync("mount", ["-t", "tmpfs", "-o", "size=64M", "own-home", home]);
    context.after(() => execFileSync("umount", ["-l", home]));
    const plans = (text) => writeFileSync(plan, text);
    plans("");
    const { driver, ask, end } = start();
    context.after(end);
    page.connect({
        async call(cmd, args) {
            const { ok, err, fault } = await ask({ cmd, args });
            if (err !== undefined) throw fault ? { detail: err, fault } : err;
            return ok;
        },
        hear() {},
    });
    const call = async (command, args) => {
        const answer = await page.call(command, args);
        page.accept(answer);
        return answer;
    };
    await ask({ shell: "started" });

    const served = {
        "/page": "<!DOCTYPE html><title>Log in</title>",
        "/links": "ss://abc@example.com:1#a\nss://abc@example.com:2#b",
        "/broken": "proxies: [\n- a: b: c",
        "/text": "hello",
        "/good": working,
    };
    const serve = ({ url }, response) => {
        const body = served[url];
        response.writeHead(body === undefined ? Number(url.slice(1)) : 200).end(body);
    };
    const listening = async (server) => (await once(server.listen(0, "127.0.0.1"), "listening"), context.after(() => server.close()), server.address().port);
    const port = await listening(createServer(serve));
    const key = join(folder, "key"), cert = join(folder, "cert");
    execFileSync("openssl", ["req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj", "/CN=localhost", "-keyout", key, "-out", cert], { stdio: "ignore" });
    const securePort = await listening(createTlsServer({ key: readFileSync(key), cert: readFileSync(cert) }, serve));
    const adding = (path) => () => call("import_profile", { url: `http://127.0.0.1:${port}/${path}` });

    let davAnswers; // by method: status and headers, or nothing for a connection that breaks off
    const davPort = await listening(createServer(({ method }, response) => {
        const [status, headers] = davAnswers[method] ?? [201];
        if (status) response.writeHead(status, headers).end("text");
        else response.destroy();
    }));
    const atWebDav = (answers, command = "create_webdav_backup") => async () => {
        davAnswers = answers;
        await call("save_webdav_config", { url: `http://127.0.0.1:${davPort}/`, username: "me", password: "word" });
        await call(command, { filename: "a.zip" });
    };

    await call("create_profile", { item: { type: "local", name: "mine" }, fileData: working });
    const { uid, file } = (await call("get_profiles")).items.find(({ name }) => name === "mine");
    await call("patch_profiles_config", { profiles: { current: uid } });
    const profile = join(data, "profiles", file);
    // Of a changed file of the profile in use.
    const rebuilding = (text, command = "enhance_profiles", args = {}) => async () => {
        writeFileSync(profile, text);
        await call(command, args).finally(() => writeFileSync(profile, working));
    };
    const coreWith = (argument) => Number(readdirSync("/proc").find((pid) => {
        try {
            const words = readFileSync(`/proc/${pid}/cmdline`, "utf8").split("\0");
            return readlinkSync(`/proc/${pid}/exe`).includes("tolmo-mihomo") && words.includes(argument);
        } catch {
            return false;
        }
    }));
    const until = async (get) => {
        for (;;) {
            const found = await get();
            if (found) return found;
            await new Promise((done) => setTimeout(done, 20));
        }
    };
    const savingScript = (text) => () => call("save_profile_file", { index: "Script", fileData: text });
    const changing = () => call("patch_tolmo_config", { payload: { language: "en", app_log_max_count: Math.floor(Math.random() * 100) } });

    const provoked = {
        async fileMissing() {
            rmSync(profile);
            await call("enhance_profiles").finally(() => writeFileSync(profile, working));
        },
        async fileRead() {
            rmSync(profile);
            mkdirSync(profile);
            await call("enhance_profiles").finally(() => (rmSync(profile, { recursive: true }), writeFileSync(profile, working)));
        },
        yamlSyntax: rebuilding("proxies: ["),
        yamlMapping: rebuilding("- a"),
        scriptSyntax: savingScript("function main( {"),
        scriptMissingMain: savingScript("const a = 1;"),
        coreRejected: rebuilding(`${working}dns: {enable: true, nameserver: ['no://thing']}`),
        async coreTooOld() {
            plans("{says: 'invalid tun stack', answers: [{status: 500, message: no}], exit-after: 200, exit-code: 1}");
            await call("restart_core").finally(() => (plans(""), call("restart_core")));
        },
        async geoDataMissing() {
            await rebuilding(working.replace("rules: [", "geox-url: {geosite: 'http://127.0.0.1:9/'}\nrules: ['GEOSITE,cn,G', "))();
            const fault = await until(async () => (await call("get_runtime_state")).missingGeoData?.fault);
            await call("enhance_profiles");
            throw new page.CallFailure({ detail: fault.values.said, fault });
        },
        async processTerminated() {
            plans("check: {hold: true}");
            const rebuilt = rebuilding(another())().finally(() => plans(""));
            process.kill(await until(() => coreWith("-t")), "SIGKILL");
            const failure = await rebuilt.catch((failure) => failure);
            assert.equal((await call("get_runtime_state")).profileProblem.fault.kind, "processTerminated");
            throw failure;
        },

        accessRefused: atWebDav({ MKCOL: [401] }),
        addressUnknown: atWebDav({ GET: [404] }, "restore_webdav_backup"),
        serverFault: adding("503"),
        serverFull: atWebDav({ PUT: [507] }),
        fileTooLarge: atWebDav({ PUT: [413] }),
        connectionLost: atWebDav({ PUT: [] }),
        noWebDavFolder: atWebDav({ MKCOL: [409] }),
        async addressMoved() {
            const elsewhere = createServer((_, response) => response.writeHead(401).end());
            const address = `http://127.0.0.1:${await listening(elsewhere)}/new/`;
            await atWebDav({ MKCOL: [301, { Location: `${address}brask-tolmo-nox-backup/` }] })().catch((failure) => {
                assert.equal(failure.fault.values.address, address);
                throw failure;
            });
        },
        loginKindUnknown: atWebDav({ MKCOL: [401, { "WWW-Authenticate": "Digest realm=dav" }] }),
        backupDamaged: atWebDav({ GET: [200] }, "restore_webdav_backup"),
        subscriptionRefused: adding("403"),
        webPage: adding("page"),
        linkList: adding("links"),
        brokenYaml: adding("broken"),
        noConfiguration: adding("text"),
        serverUnreachable: () => call("import_profile", { url: "http://127.0.0.1:9/" }),
        certificateUntrusted: () => call("import_profile", { url: `https://localhost:${securePort}/good` }),
        async profileNotApplied() {
            await adding("good")();
            const { uid } = (await call("get_profiles")).items.findLast(({ type }) => type === "remote");
            await call("patch_profiles_config", { profiles: { current: uid } });
            served["/good"] = "proxies: [{name: B}]";
            await call("update_profile", { index: uid });
        },

        async changeUnderWay() {
            plans("check: {hold: true}");
            writeFileSync(profile, another());
            const earlier = ask({ cmd: "enhance_profiles" }); // the page would let its next call wait
            await until(() => coreWith("-t"));
            await call("restart_core").finally(() => plans(""));
            await earlier;
        },
        async diskFull() {
            const ballast = join(home, "ballast");
            assert.throws(() => writeFileSync(ballast, Buffer.alloc(80 << 20)));
            await call("create_profile", { item: { type: "local", name: "another" }, fileData: working }).finally(() => rmSync(ballast));
        },
        async folderNotWritable() {
            execFileSync("mount", ["--bind", data, data]);
            execFileSync("mount", ["-o", "remount,bind,ro", data]);
            await changing().finally(() => execFileSync("umount", ["-l", data]));
        },

        async coreSilent() {
            const core = await until(() => coreWith("-ext-ctl-unix"));
            process.kill(core, "SIGSTOP");
            await until(() => /^State:\tT/m.test(readFileSync(`/proc/${core}/status`, "utf8")));
            await call("plugin:mihomo|get_version").finally(() => process.kill(core, "SIGCONT"));
        },
        async coreEnded() {
            process.kill(coreWith("-ext-ctl-unix"), "SIGKILL");
            const failure = await until(() => page.call("get_core_startup_error"));
            await call("restart_core");
            throw new page.CallFailure(failure);
        },
    };
    // The program's other tests provoke these, with a service, a publisher or another user's rights.
    const known = readFileSync("web/src/program.ts", "utf8").match(/export type FaultKind =([^;]*);/)[1].match(/\w+/g);
    assert.deepEqual(Object.keys(provoked).filter((kind) => !known.includes(kind)), []);

    const failures = {};
    for (const kind of known) {
        failures[kind] = new page.CallFailure({ detail: "as it was reported", fault: { kind } });
        if (!provoked[kind]) continue;
        const failure = await provoked[kind]().then(() => assert.fail(`${kind}: no failure`), (failure) => failure);
        assert.equal(failure.fault?.kind, kind, `${kind}: ${failure.stack} ${JSON.stringify(failure)}`);
        failures[kind] = failure;
    }
    assert.equal(failures.yamlSyntax.fault.values.item, uid);
    const sentences = {};
    for (const code of Object.keys(page.languages)) {
        await page.loadLanguage(code);
        for (const [kind, failure] of Object.entries(failures)) {
            const { reason, advice = "" } = page.explain(failure);
            const told = `${reason}\n${advice}`;
            if (provoked[kind]) assert.doesNotMatch(told, /\{\w*\}/, `${code}: ${kind}`);
            (sentences[kind] ??= new Set()).add(told);
        }
    }
    // What a few report needs no words of the page's.
    const untold = Object.keys(sentences).filter((kind) => sentences[kind].size < Object.keys(page.languages).length);
    assert.deepEqual(untold, ["fileRead", "coreNotApproved", "profileNotApplied"]);
});
