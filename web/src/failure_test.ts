import assert from "node:assert/strict";
import { test } from "node:test";
import { CallFailure } from "./bridge.ts";
import { explain } from "./failure.ts";
import { tellFailure } from "./notices.ts";
import { profileList } from "./profiles.ts";
import { program } from "./test_program.ts";

const log = (message: string) => `time="2026-01-02T03:04:05Z" level=info msg="Start"
time="2026-01-02T03:04:05Z" level=error msg="${message}"
configuration file /home/me/check.yaml test failed`;

test("what the core lacks is named, with the way to mend it", () => {
    const advice = (message: string) => explain(new CallFailure({ detail: log(message), code: "invalid_coreRejected" })).advice;
    assert.match(advice("invalid tun stack")!, /version 1\.19\.31/);
    const download = (file: string) => `rules[0] [GEOSITE,cn,DIRECT] error: can't download ${file}: Get \\"https://a.example/${file}\\": timeout`;
    assert.match(advice(download("GeoSite.dat"))!, /needs GeoSite\.dat.* https:\/\/a\.example\/GeoSite\.dat\./);
    assert.match(advice(download("MMDB"))!, /needs geoip\.metadb/);
    assert.match(advice(download("ASN"))!, /needs ASN\.mmdb/);
    assert.match(advice("proxy 0: unsupport proxy type: x")!, /Correct what it names/);
});

test("reports in the words of another system or language become a sentence, and stay as details", () => {
    const reasons = {
        "static webpki roots fallback failed after platform TLS verifier failed: Request failed": "The server's certificate isn't trusted.",
        "导入订阅失败: the remote profile data is invalid yaml: the document is not a mapping": "This isn't a configuration.",
        "导入订阅失败: the remote profile data is invalid yaml: did not find expected key at line 3 column 1": "The YAML has an error in line 3.",
        "yaml: unmarshal errors:\n  line 1: cannot unmarshal !!str `<html><...` into config.RawConfig": "This isn't a configuration.",
        'failed to transform to yaml mapping "/home/me/R1.yaml"': "This isn't a configuration.",
        "the update was refused: the signature doesn't match the content; another source failed: Failed to connect to a.example": "The update's signature is wrong, so it wasn't installed.",
        "the server answered with status 401, expected 207": "The server refuses access.",
        "failed to fetch remote profile with status 404 Not Found": "The server doesn't know this address.",
        "failed to fetch remote profile with status 503 Service Unavailable": "The server has a fault of its own or is too busy.",
        "the remote profile data is invalid yaml: control characters are not allowed at line 1": "This isn't a configuration.",
        'install service failed: failed to start "pkexec": No such file or directory': "The program pkexec, which asks for the administrator's password, isn't installed.",
        "failed to write temporary file for \"/home/me/tolmo.yaml\": No space left on device": "The disk is full.",
        "service detection failed: the Windows service is stopped and no longer starts with Windows": "The service has stopped.",
        "service detection failed: Failed to connect to IPC server: the operation timed out": "The service doesn't answer.",
        "service control IPC unavailable after sustained transport failure": "The service has stopped.",
        "service control IPC unavailable after sustained transport failure: the service still runs": "The service doesn't answer.",
        'failed to create temporary file "/home/me/tolmo.tmp" for "/home/me/tolmo.yaml": Read-only file system': "The data folder can't be written to.",
    };
    for (const [report, wanted] of Object.entries(reasons)) {
        const { reason, whole, advice } = explain(new CallFailure({ detail: report, code: "PROFILE_IMPORT_FAILED" }));
        assert.equal(reason, wanted);
        assert.ok(report.endsWith(whole!) && advice, report);
    }
    const killed = explain(new CallFailure({ detail: 'time="1" level=info msg="Start"', code: "invalid_processTerminated" }));
    assert.equal(killed.reason, "The core was ended before it had checked the configuration.");
});

test("a core that hangs is named, with the page where it can be restarted", () => {
    const { reason, advice, remedy } = tellFailure("failed", new CallFailure("the operation timed out"));
    assert.deepEqual([reason, advice, remedy?.label], ["The core doesn't answer.", "If that lasts, restart the core.", "Settings"]);
});

test("a new core that doesn't run is no matter of the connection", () => {
    const failure = new CallFailure({ code: "CORE_UPGRADE_FAILED", detail: "core replaced but failed to restart: the core has ended: without output" });
    assert.deepEqual([explain(failure).reason, explain(failure).advice], ["The new version of the core doesn't run.", "Try again later."]);
});

test("where the chosen node is dead, the notice leads to the page with the others", () => {
    const { reason, remedy } = tellFailure("failed", new Error("failed to fetch remote profile: the chosen node doesn't answer"), { label: "Else", run() {} });
    assert.equal(reason, "The chosen node doesn't answer.");
    assert.equal(remedy?.label, "Proxies");
    assert.equal(tellFailure("failed", new Error("failed to fetch remote profile"), { label: "Else", run() {} }).remedy?.label, "Else");
});

test("a profile is only said to be at fault, and offered for editing, if its text is what was refused", () => {
    const told = (detail: string) => {
        const refusal = new CallFailure({ detail: `failed to switch to profile "R1": ${detail}`, code: "invalid_coreRejected" });
        const { advice, remedy } = tellFailure("failed", refusal, { label: "Edit", run() {} });
        return [advice, remedy?.label];
    };
    assert.deepEqual(told("proxy 0: missing type"), ["The core refuses this configuration. Correct what it names and try again.", "Edit"]);
    assert.deepEqual(told("the companion service does not answer, so the core runs on unchanged: the operation timed out"),
        ["If that lasts, repair the service.", "Settings"]);
    assert.deepEqual(told('failed to write temporary file for "/home/me/check.yaml": No space left on device'), ["Free some space and try again.", undefined]);
});

test("a failure that names a profile says which one, and leads to the profiles", async () => {
    program(() => ({ current: "R1", items: [{ uid: "R1", type: "local", name: "Work", file: "R1.yaml" }] }));
    await profileList.refresh();
    const { about, reason, remedy } = tellFailure("failed", new Error('failed to read current profile "R1": YAML syntax error: at line 2'));
    assert.deepEqual([about?.(), reason, remedy?.label], ["Work", "YAML syntax error: at line 2", "Profiles"]);
});

test("of a core that has ended, the exit code and the last error count, whatever else it had printed", () => {
    const printed = 'time="1" level=warning msg="provider a: status 403"\ntime="2" level=error msg="no space left"\n';
    assert.equal(explain(`${printed}Process terminated with code: 2`).reason, "Exit code: 2\nno space left");
    assert.equal(explain('level=error msg="yaml:\\n  \\"7\\""').reason, 'yaml:\n  "7"');
    assert.equal(explain(`${printed}Process terminated by signal: 9`).reason, "Exit code: 137");
});
