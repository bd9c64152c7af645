import assert from "node:assert/strict";
import { test } from "node:test";
import { lineOf } from "./failure.ts";
import { readEditLists, readMapping, writeEditLists } from "./yaml.ts";

test("edit lists keep the spelling of what they hold", () => {
    const nodes = readEditLists("prepend:\n  - name: 'a, b'\n    password: 0123\n    port: '443'\n    alpn:\n      - h2\ndelete: ['x: y', '007']");
    assert.deepEqual(nodes, { prepend: ["{name: 'a, b', password: 0123, port: '443', alpn: [h2]}"], append: [], delete: ["x: y", "007"] });
    assert.deepEqual(readEditLists(writeEditLists(nodes, true)), nodes);

    const rules = { prepend: ["DOMAIN-REGEX,^a: #\\d,DIRECT"], append: [], delete: [] };
    assert.deepEqual(readEditLists(writeEditLists(rules, false)), rules);
    assert.deepEqual(readEditLists("# nothing yet\n"), { prepend: [], append: [], delete: [] });
});

test("a broken document is told with its line", () => {
    assert.throws(() => readMapping("a: 1\nb: 2\n c: 3"), (error) => lineOf(error) === 3);
    assert.throws(() => readMapping("[1]"), /keys with values/);
});
