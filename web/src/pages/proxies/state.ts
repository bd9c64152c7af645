// The core's groups and nodes, the mode, and choosing among them.
import { computed, signal } from "@preact/signals";
import { attempt } from "../../action.ts";
import { call } from "../../bridge.ts";
import { live } from "../../live.ts";
import type { ProxyGroupView as Group, ProxyMemberRef as Member, ProxyNodeView, ProxyViewV1 } from "../../program.ts";
import { coreChanges } from "../../run_state.ts";
import { inTurn } from "../../settings.ts";
import { t } from "../../texts.ts";

export type { Group, Member };

export const modes = ["rule", "global", "direct"] as const;
export const storedMode = live(() => call("get_brask_mode"), "tolmo://refresh-brask-config");
export const mode = computed(() => modes.find((one) => one === storedMode.value.answer?.toLowerCase()) ?? "rule");

export const changeMode = (to: string) => attempt(t("mode_failed"), () => inTurn(() => call("patch_brask_mode", { payload: to })));

export const view = live(() => call("get_proxy_view"), ...coreChanges);

const groupsByName = computed(() => {
    const { global, groups = [] } = view.value.answer ?? {};
    return new Map([...groups, ...(global ? [global] : [])].map((group) => [group.name, group]));
});

// "GLOBAL" decides over everything, but only in its own mode.
export const groups = computed(() => {
    const { global, groups = [] } = view.value.answer ?? {};
    const shown = groups.filter((group) => !group.hidden);
    return global && mode.value === "global" ? [global, ...shown] : shown;
});

// The group that the overview shows and whose node is tested in the background.
export const mainGroupName = signal<string | undefined>(undefined);
export const mainGroup = computed(() => groups.value.find(({ name }) => name === mainGroupName.value) ?? groups.value[0]);

export function nodeOf(member: Member): ProxyNodeView | undefined {
    return member.kind === "node" ? view.value.answer?.records[member.recordId] : undefined;
}
export const recordOf = (member: Member) => nodeOf(member) ?? groupsByName.value.get(member.name);

// The node that a group uses. What the user has just chosen counts until the core's next report.
const chosen = signal<ReadonlyMap<string, { node: string; over?: ProxyViewV1 }>>(new Map());
export function currentOf(group: Group): string | undefined {
    const choice = chosen.value.get(group.name);
    return choice && choice.over === view.value.answer ? choice.node : group.now ?? undefined;
}

export function currentMemberOf(group: Group): Member | undefined {
    const current = currentOf(group);
    return group.members.find(({ name }) => name === current);
}

const selecting = ["Selector", "URLTest", "Fallback"];
export const canChoose = (group: Group) => selecting.includes(group.type);

// Choosing the node once more that a group keeps lets the group choose by itself again.
export async function choose(group: Group, node: string) {
    const unfix = group.type !== "Selector" && group.fixed === node;
    if (!unfix) chosen.value = new Map(chosen.peek()).set(group.name, { node, over: view.peek().answer });
    const switching = () => call("switch_proxy_node", { groupName: group.name, proxyName: node, unfix });
    if (await attempt(t("choice_failed", { node, group: group.name }), switching)) return;
    chosen.value = new Map([...chosen.peek()].filter(([name]) => name !== group.name));
}
