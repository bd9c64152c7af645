import assert from "node:assert/strict";
import { test } from "node:test";
import { coreIsStopped, followRunState, serviceAwaitsDecision } from "./run_state.ts";
import { program } from "./test_program.ts";

test("the service's choice is offered only once no start waits for it any more", async () => {
    const state = { mode: "NotRunning", serviceNeedsAttention: true, isStarting: false };
    const { says } = program((command) => command === "get_runtime_state" ? { ...state } : null);
    const offeredAfter = async (milliseconds: number, isStarting: boolean) => {
        state.isStarting = isStarting;
        says({ event: "tolmo://run-state-changed", payload: null });
        await new Promise((later) => setTimeout(later, milliseconds));
        return [coreIsStopped.value, serviceAwaitsDecision.value];
    };
    followRunState();
    assert.deepEqual(await offeredAfter(100, false), [false, false]);
    assert.deepEqual(await offeredAfter(600, true), [false, false]);
    assert.deepEqual(await offeredAfter(600, false), [true, true]);
});
