import assert from "node:assert/strict";
import { test } from "node:test";
import { changeSettings, settings, storedSettings } from "./settings.ts";
import { program, settled } from "./test_program.ts";

test("changes show at once, go one after another with only what differs, and spring back if refused", async () => {
    const stored = { theme_mode: "light", traffic_graph: null, default_latency_timeout: 0 };
    const sent: unknown[] = [];
    let running = false;
    program(async (command, { payload }) => {
        if (command === "get_tolmo_config") return { ...stored };
        assert.ok(!running, "a second change");
        running = true;
        await settled();
        running = false;
        if (sent.push(payload) === 1) throw { detail: "refused" };
        return Object.assign(stored, payload) && null;
    });
    await storedSettings.refresh();
    assert.equal(settings.value.default_latency_timeout, 10_000);

    const refused = changeSettings({ enable_tun_mode: true });
    const taken = changeSettings({ theme_mode: "dark", traffic_graph: true });
    assert.ok(settings.value.enable_tun_mode);
    await assert.rejects(refused, /refused/);
    assert.deepEqual([settings.value.enable_tun_mode, settings.value.theme_mode], [false, "dark"]);
    await taken;
    await changeSettings({ theme_mode: "dark" });
    assert.deepEqual(sent, [{ enable_tun_mode: true }, { theme_mode: "dark" }]);
});
