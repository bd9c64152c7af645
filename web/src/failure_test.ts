import assert from "node:assert/strict";
import { test } from "node:test";
import { CallFailure } from "./bridge.ts";
import { explain } from "./failure.ts";
import { tellFailure } from "./notices.ts";
import { profileList } from "./profile_list.ts";
import type { FaultKind } from "./program.ts";
import { program } from "./test_program.ts";

const failure = (kind: FaultKind | undefined, values?: Record<string, string>, code?: string) =>
    new CallFailure({ detail: "all that was reported", code, fault: kind && { kind, values } });

test("a fault's sentence stands in the report's place, which becomes a detail", () => {
    assert.deepEqual(explain(failure("diskFull")), {
        reason: "The disk is full.",
        whole: "all that was reported",
        advice: "Free some space and try again.",
        remedy: undefined,
    });
    const missing = explain(failure("geoDataMissing", { said: "no data", file: "ASN.mmdb", address: "https://a.example/asn" }));
    assert.equal(missing.reason, "no data");
    assert.match(missing.advice!, /needs ASN\.mmdb.* https:\/\/a\.example\/asn.*\/geo-data\/shared$/);
});

test("what the call was to do gives the advice where the fault gives none", () => {
    const advice = (kind?: FaultKind) => explain(failure(kind, {}, "PROFILE_IMPORT_FAILED")).advice;
    assert.equal(advice("addressUnknown"), "Check the address and your connection.");
    assert.equal(advice(), "Check the address and your connection.");
    assert.equal(advice("serverFault"), "Try again later.");
});

test("a notice leads to where its advice can be followed, and nowhere if nothing in the window helps", () => {
    const remedy = (kind: FaultKind) => tellFailure("failed", failure(kind), { label: "Else", run() {} }).remedy?.label;
    assert.deepEqual([remedy("nodeSilent"), remedy("coreSilent"), remedy("diskFull"), remedy("coreRejected")], ["Proxies", "Settings", undefined, "Else"]);
});

test("a failure that a profile is to blame for says which one, and leads to the profiles", async () => {
    program(() => ({ current: "R1", items: [{ uid: "R1", type: "local", name: "Work", file: "R1.yaml" }] }));
    await profileList.refresh();
    const { about, reason, remedy } = tellFailure("failed", new CallFailure({
        detail: 'failed to read current profile "R1": YAML syntax error: at line 2',
        fault: { kind: "yamlSyntax", values: { item: "R1", said: "YAML syntax error: at line 2" } },
    }));
    assert.deepEqual([about?.(), reason, remedy?.label], ["Work", "YAML syntax error: at line 2", "Profiles"]);
});

test("of a core that has ended, the exit code and its last error count", () => {
    assert.equal(explain(failure("coreEnded", { exitCode: "2", said: "no space left" })).reason, "Exit code: 2\nno space left");
    assert.equal(explain(failure("coreEnded", { exitCode: "137" })).reason, "Exit code: 137");
});
