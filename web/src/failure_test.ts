import assert from "node:assert/strict";
import { test } from "node:test";
import { CallFailure } from "./bridge.ts";
import { explain } from "./failure.ts";

const log = (message: string) => `time="2026-01-02T03:04:05Z" level=info msg="Start"
time="2026-01-02T03:04:05Z" level=error msg="${message}"
configuration file /home/me/check.yaml test failed`;

test("what the core lacks is named, with the way to mend it", () => {
    const advice = (message: string) => explain(new CallFailure({ detail: log(message), code: "invalid_coreRejected" })).advice;
    assert.match(advice("invalid tun stack")!, /version 1\.19\.31/);
    const download = (file: string) => `rules[0] [GEOSITE,cn,DIRECT] error: can't download ${file}: Get \\"https://a.example/${file}\\": timeout`;
    assert.match(advice(download("GeoSite.dat"))!, /needs GeoSite\.dat.* https:\/\/a\.example\/GeoSite\.dat\./);
    assert.match(advice(download("MMDB"))!, /needs geoip\.metadb/);
    assert.match(advice("proxy 0: unsupport proxy type: x")!, /Correct what it names/);
});
