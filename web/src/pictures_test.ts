import assert from "node:assert/strict";
import { test } from "node:test";
import { withPictures } from "./pictures.ts";
import { program } from "./test_program.ts";

test("a style sheet gets its pictures, and one that is made to hold up the page doesn't", async () => {
    const asked: string[] = [];
    program((_, { source }) => (asked.push(String(source)), Promise.resolve(new ArrayBuffer(24))));
    const css = (urls: string[]) => urls.map((url) => `a { background: url(${url}) }`).join("\n");
    const drawn = await withPictures(css(["data:image/png;base64,iVBOR/w0+gg==", `"data:image/svg+xml,<svg fill='url(#a)'/>"`, "'data:image/gif,x'", "#b"]));
    assert.deepEqual(asked, ["data:image/png;base64,iVBOR/w0+gg==", "data:image/svg+xml,<svg fill='url(#a)'/>", "data:image/gif,x"]);
    assert.match(drawn, /^(a { background: url\("blob:[^"]+"\) }\n){3}a { background: url\(#b\) }$/);

    const start = performance.now();
    for (const part of ["url(data:image/", "url(", `url("data:image/`, "url( "]) await withPictures(part.repeat(2 ** 19 / part.length));
    assert.ok(performance.now() - start < 10_000);
});
