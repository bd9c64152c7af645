// The user's profiles, and what he does with them.
import { computed, signal } from "@preact/signals";
import { call, listen } from "./bridge.ts";
import { live } from "./live.ts";
import { tellFailure } from "./notices.ts";
import type { ValidationOutcome as Outcome, PrfItem } from "./program.ts";
import { t } from "./texts.ts";

export const list = live(() => call("get_profiles"), "tolmo://refresh-profiles", "profile-changed");
export type Profile = PrfItem & { uid: string }; // the program gives every item one
export const profiles = computed(() =>
    (list.value.answer?.items ?? []).filter((item): item is Profile => item.type === "local" || item.type === "remote"));
export const nameOf = (profile: Profile) => profile.name || profile.uid;

// The profile that the core is going over to.
export const next = signal<string | undefined>(undefined);

// Fails unless the core has taken over the change.
function accept(outcome: Outcome) {
    if (outcome.status !== "valid") throw new Error(outcome.status === "invalid" ? outcome.message : t("core_is_busy"));
}

// For whatever makes the core go over to another profile. If that one can't be read, the answer says
// no more than that; a notice before it names the line.
async function switching(change: () => Promise<void>) {
    let place: string | undefined;
    const forget = listen("tolmo://notice-message", ([notice, text]) => {
        if (notice === "config_validate::yaml_syntax_error") place = text;
    });
    try {
        await change();
    } catch (failure) {
        throw place ? new Error(place) : failure;
    } finally {
        forget();
    }
}

export async function use(profile: Profile) {
    if (next.peek()) return;
    next.value = profile.uid;
    try {
        await switching(async () => accept(await call("patch_profiles_config", { profiles: { current: profile.uid } })));
    } catch (failure) {
        tellFailure(t("switch_failed", { name: nameOf(profile) }), failure as Error);
    }
    await list.refresh();
    next.value = undefined;
}

// Says whether it is there. The first profile is used at once.
export async function create(name: string, content: string): Promise<boolean> {
    try {
        await call("create_profile", { item: { type: "local", name }, fileData: content });
    } catch (failure) {
        tellFailure(t("create_failed", { name }), failure as Error);
        return false;
    }
    await list.refresh();
    const [only, ...others] = profiles.value;
    if (only && others.length === 0) await use(only);
    return true;
}

export async function remove(profile: Profile) {
    const isCurrent = list.peek().answer?.current === profile.uid;
    try {
        await switching(async () => void (await call("delete_profile", { index: profile.uid })));
    } catch (failure) {
        // The one in use stays if the core can't go over to the next.
        tellFailure(t(isCurrent ? "remove_current_failed" : "remove_failed", { name: nameOf(profile) }), failure as Error);
    }
    await list.refresh();
}
