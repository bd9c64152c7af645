// One of the core's long lists, for the profile in use:
//
//     const rules = coreList({ ask: async () => (await call("plugin:mihomo|get_rules")).rules });
//
// It is asked for again only if it has changed, and never shows what belongs to another profile.
import { computed } from "@preact/signals";
import { call } from "./bridge.ts";
import { type List, type Live, liveList, type LiveSignal } from "./live.ts";
import { profileList } from "./profile_list.ts";
import { coreChanges } from "./run_state.ts";

interface CoreList<T> extends Omit<List<T>, "version" | "owner"> {
    revision?(): Promise<string>; // of what the core changes by itself
}

export function coreList<T>({ revision, ...list }: CoreList<T>): LiveSignal<T> {
    const known = liveList({
        ...list,
        async version() {
            const [lists, own] = await Promise.all([call("get_lists_revision"), revision?.()]);
            return { of: lists.profile, revision: `${lists.revision} ${own}` };
        },
        owner: async () => (await call("get_lists_revision")).profile,
    }, ...coreChanges);
    const shown = computed<Live<T>>(() => {
        const { answer, of } = known.value;
        const { answer: inUse } = profileList.value;
        return answer !== undefined && inUse && (inUse.current ?? null) !== of ? {} : known.value;
    });
    return Object.assign(shown, { refresh: known.refresh, reload: known.reload });
}
