import assert from "node:assert/strict";
import { test } from "node:test";
import { matcher } from "./matcher.ts";

test("a text matches if it holds every word, whatever their order and letter case", () => {
    const nodes = ["🇭🇰 HK 01 (x2)", "🇭🇰 HK 02", "🇯🇵 JP 01"];
    const found = (typed: string) => nodes.filter(matcher(typed));
    assert.deepEqual(found(" 01 hk"), [nodes[0]]);
    assert.deepEqual(found("(x2)"), [nodes[0]]);
    assert.deepEqual(found(".*"), []);
    assert.deepEqual(found("  "), nodes);
    assert.ok(matcher("domain-suffix a-b")("DomainSuffix a-b.example"));
    for (const typed of ["ingiltere", "İngiltere", "INGILTERE", "ıngıltere"]) assert.ok(matcher(typed)("İngiltere"), typed);
    assert.ok(matcher("istanbul")("İSTANBUL") && matcher("ışık")("IŞIK"));
});
