import assert from "node:assert/strict";
import { test } from "node:test";
import { restartCore, setUpService } from "./run_state.ts";
import { program, settled } from "./test_program.ts";

test("a password prompt holds up no change, but the service's replacement does", async () => {
    const asked: string[] = [];
    let install = () => {};
    const { says } = program((command) => {
        if (!command.startsWith("get_")) asked.push(command);
        return command === "install_service" ? new Promise((done) => void (install = () => done({ status: "installed" }))) : null;
    });
    const setup = setUpService("install_service");
    await restartCore();
    assert.deepEqual(asked, ["install_service", "restart_core"]);

    says({ event: "tolmo://run-state-changed", payload: { opInFlight: true } });
    const restart = restartCore();
    await settled();
    assert.equal(asked.length, 2);
    install();
    assert.deepEqual(await setup, { status: "installed" });
    await restart;
    assert.equal(asked.length, 3);
});
