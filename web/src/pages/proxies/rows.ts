// The rows of the list: what the user has opened, searched for and sorted.
import { computed, signal, untracked } from "@preact/signals";
import { call, listen } from "../../bridge.ts";
import { matcher } from "../../matcher.ts";
import { go } from "../../route.ts";
import { delayOf, isGroupTested } from "./delays.ts";
import { type Group, groups, type Member, proxyView, storedMode } from "./state.ts";

// A group's own row, or one with as many of its members as stand side by side.
export interface Row {
    group: Group;
    members?: Member[];
    key: string;
    heading?: Row; // the group's own row, over its members
}

export const columns = signal(3);
export const search = signal("");
export const fastestFirst = signal(false);

// Until the user opens or closes one, the first group is open.
const chosenOpen = signal<ReadonlySet<string> | undefined>(undefined);
const open = computed(() => chosenOpen.value ?? new Set(groups.value.slice(0, 1).map((group) => group.name)));

const isSearching = computed(() => search.value.trim() !== "");
export const isOpen = (group: Group) => isSearching.value || open.value.has(group.name);

export function toggle(group: Group) {
    const names = new Set(open.peek());
    if (!names.delete(group.name)) names.add(group.name);
    chosenOpen.value = names;
}

// The group that the user has picked in the tray's menu, until the list has been scrolled to it.
export const pickedGroup = signal<string | undefined>(undefined);

async function showPickedGroup() {
    const name = await call("take_picked_group");
    if (name === null) return;
    go("/proxies");
    search.value = "";
    chosenOpen.value = new Set(open.peek()).add(name);
    pickedGroup.value = name;
    await Promise.all([proxyView.refresh(), storedMode.refresh()]); // it may have gone since that menu was made
    if (!groups.peek().some((group) => group.name === name)) pickedGroup.value = undefined;
}

export function followPickedGroups() {
    const show = () => void showPickedGroup().catch(console.error);
    listen("tolmo://group-picked", show);
    show();
}

// Untested nodes come before those that don't answer. A test of the whole group sorts its nodes anew once it has ended, and
// other tests don't: else a node would move away as it is clicked.
function sorted(group: Group, members: Member[]): Member[] {
    const place = (delay = 1e9) => delay || 2e9;
    void isGroupTested(group);
    return untracked(() => members.map((member) => [place(delayOf(member)), member] as const)).sort(([a], [b]) => a - b).map(([, member]) => member);
}

export const rows = computed(() => {
    const matches = matcher(search.value);
    const across = columns.value;
    const all: Row[] = [];
    for (const group of groups.value) {
        const found = isSearching.value ? group.members.filter(({ name }) => matches(name)) : group.members;
        if (isSearching.value && found.length === 0) continue;
        const heading = { group, key: `group ${group.name}` };
        all.push(heading);
        if (!isOpen(group)) continue;
        const members = fastestFirst.value ? sorted(group, found) : found;
        for (let at = 0; at < members.length; at += across) {
            all.push({ group, members: members.slice(at, at + across), key: `${at} ${group.name}`, heading });
        }
    }
    return all;
});
