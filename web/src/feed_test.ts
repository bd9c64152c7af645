import assert from "node:assert/strict";
import { test } from "node:test";
import { call } from "./bridge.ts";
import { follow } from "./feed.ts";
import type { CoreTraffic } from "./program.ts";
import { program } from "./test_program.ts";

test("a lost feed is opened again, however it was lost, until it is left", async () => {
    const told: unknown[] = [];
    const closed: unknown[] = [];
    let opened = 0;
    let finish: () => void;
    const finished = new Promise<void>((done) => void (finish = done));
    const { says } = program(async (command, args) => {
        await null; // messages may come before the answer, but not within the call
        if (command === "plugin:mihomo|ws_disconnect") {
            assert.equal(args.forceTimeout, 0);
            if (closed.push(args.id) === 3) finish();
            return;
        }
        const channel = Number(String(args.onMessage).replace("__CHANNEL__:", ""));
        const say = (...frames: unknown[]) => frames.forEach((message) => says({ channel, message }));
        opened++;
        if (opened === 1) return Promise.reject("no core");
        if (opened === 2) say({ upload: 2 }, "Websocket error: it broke", { upload: -1 });
        if (opened === 3) say({ upload: 3 }); // and then no word
        if (opened === 4) {
            say({ upload: 4 });
            leave();
        }
        return `feed ${opened}`;
    });
    const leave = follow<CoreTraffic>((onMessage) => call("plugin:mihomo|ws_traffic", { onMessage }), (frame) => told.push(frame), { silence: 20, pause: 1 });
    await finished;
    assert.deepEqual(told, [{ upload: 2 }, { upload: 3 }, { upload: 4 }]);
    assert.deepEqual(closed, ["feed 2", "feed 3", "feed 4"]);
});
