// What the program offers its page: commands with their arguments and results, and events.
// A command or an event that a page needs is one more line here.

export interface Commands {
    "plugin:app|version"(): string;
    get_system_info(): SystemInfo;
    get_app_uptime(): number; // in milliseconds
    get_app_dir(): string;

    get_profiles(): { current: string | null; items: Profile[] | null };
    create_profile(args: { item: { type: "local"; name: string }; fileData: string }): null;
    delete_profile(args: { index: string }): null;
    patch_profiles_config(args: { profiles: { current: string } }): Outcome;

    get_proxy_view(): ProxyView;
    switch_proxy_node(args: { groupName: string; proxyName: string; unfix: boolean }): null;
    get_brask_mode(): string | null;
    patch_brask_mode(args: { payload: string }): null;
    get_tolmo_config(): Settings;
    get_sidecar_failure(): { detail: string | null }; // why the core couldn't start

    "plugin:mihomo|delay_group"(args: Test & { groupName: string; keepFixed: boolean }): Record<string, number>;
    "plugin:mihomo|delay_proxy_by_name"(args: Test & { proxyName: string }): { delay: number };
    "plugin:mihomo|healthcheck_node_in_provider"(args: Test & { providerName: string; proxyName: string }): { delay: number };
    "plugin:mihomo|ws_traffic"(args: { onMessage: string }): string; // this gives an id for the next one
    "plugin:mihomo|ws_disconnect"(args: { id: string; forceTimeout: number }): null;
}

export interface Events {
    "tolmo://refresh-brask-config": null;
    "tolmo://refresh-tolmo-config": null;
    "tolmo://refresh-profiles": null;
    "tolmo://refresh-proxy-config": null;
    "tolmo://notice-message": [notice: string, text: string];
    "profile-changed": string; // these three and the next name a profile by its uid
    "tolmo://timer-updated": string;
    "profile-update-started": { uid: string };
    "profile-update-completed": { uid: string };
    "tolmo://run-state-changed": object;
    "tolmo://pending-failures-changed": null;
}

export interface SystemInfo {
    system_name: string;
    system_version: string;
}

// What the page reads of the program's settings.
export interface Settings {
    default_latency_test: string | null;
    default_latency_timeout: number | null;
}

// Something else than a profile stands in the same list: what the user lays over them.
export interface Profile {
    uid: string;
    type: "local" | "remote" | "merge" | "script" | "rules" | "proxies" | "groups";
    name: string | null;
    desc: string | null;
    updated: number | null; // in seconds since 1970
}

// What became of a changed configuration. Only with a valid one anything has changed.
export type Outcome = { status: "valid" | "busy" } | { status: "invalid"; message: string } | { status: "skipped" };

// How a delay is measured; the answer is in milliseconds too, and 0 if there was none in time.
export interface Test {
    testUrl: string;
    timeout: number;
}

// In the last second, in bytes.
export interface Traffic {
    up: number;
    down: number;
}

// The running core's groups and nodes. Every node is in `records`, under an id that holds in this one view.
export interface ProxyView {
    global: ProxyGroup | null;
    groups: ProxyGroup[];
    records: Record<string, ProxyNode>;
}
export interface ProxyGroup {
    name: string;
    type: string;
    now?: string;
    fixed?: string; // the member that a group keeps although it chooses by itself; may be empty
    hidden?: boolean;
    testUrl?: string;
    history: Delay[];
    members: ({ name: string } & ({ kind: "group" } | { kind: "node"; recordId: string } | { kind: "unresolved" }))[];
}
export interface ProxyNode {
    name: string;
    type: string;
    history: Delay[];
    source: { kind: "core" } | { kind: "provider"; providerName: string };
}
export interface Delay {
    time: string;
    delay: number;
}
