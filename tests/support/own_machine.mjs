// Options of a test that mounts, or looks at all processes: test("…", needsOwnMachine, () => …). It is skipped where
// tests/own-machine can't give it that.
export const needsOwnMachine = { skip: process.env.OWN_MACHINE === "no" && "needs a machine of its own" };
