// Answers about the machine, the core and the program that several pages show.
import { computed } from "@preact/signals";
import { call } from "./bridge.ts";
import { live, polled } from "./live.ts";
import { coreChanges } from "./run_state.ts";

// The core looks for its data there too. Asked for at the page's start, since a notice needs it at once.
export const dataFolder = live(() => call("get_app_dir"));

export const desktopFacilities = live(() => call("get_desktop_facilities"));

export const programVersion = live(() => call("plugin:app|version"));
export const coreVersion = live(async () => (await call("plugin:mihomo|get_version")).version, "tolmo://run-state-changed", "tolmo://refresh-brask-config");
// The one that `./run` starts without a real core calls itself so. It sends all traffic out directly.
export const coreStandsIn = computed(() => coreVersion.value.answer === "stand-in");
// What the core runs with. A panel can change that without an event.
export const coreConfig = polled(() => call("plugin:mihomo|get_base_config"), ...coreChanges);
// Another than the stored one if that was taken. A core that has only just started reports 0.
export const mixedPort = live(async () => (await call("plugin:mihomo|get_base_config")).mixedPort || (await call("get_brask_info")).mixed_port, ...coreChanges);

// The network interfaces that have an address.
export const interfaces = polled(async () => (await call("get_network_interfaces_info"))
    .map(({ name, addr }) => ({ name, addresses: addr.map((address) => "V4" in address ? address.V4.ip : address.V6.ip) }))
    .filter(({ addresses }) => addresses.length > 0));
