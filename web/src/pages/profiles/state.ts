// The user's profiles, and what can be done with them. The operations reject if they fail.
import { computed, signal } from "@preact/signals";
import { attempt } from "../../action.ts";
import { type Arguments, call, listen } from "../../bridge.ts";
import { webAddress } from "../../desktop.ts";
import { accept } from "../../failure.ts";
import { live } from "../../live.ts";
import { NameSet } from "../../name_set.ts";
import type { PrfItem } from "../../program.ts";
import { inTurn } from "../../settings.ts";
import { t } from "../../texts.ts";

export type Profile = PrfItem & { uid: string };

export const list = live(() => call("get_profiles"), "tolmo://refresh-profiles", "profile-changed", "profile-update-completed");

// The same list holds what the user lays over the profiles: merge documents, scripts and edit lists.
export const items = computed(() => (list.value.answer?.items ?? []).filter((item): item is Profile => Boolean(item.uid)));
export const profiles = computed(() => items.value.filter(({ type }) => type === "local" || type === "remote"));
export const current = computed(() => profiles.value.find(({ uid }) => uid === list.value.answer?.current));

export const nameOf = (profile: Profile) => profile.name || profile.uid;
// The rest of a subscription's address is its password.
export const hostOf = (profile: Profile) => profile.type === "remote" ? webAddress(profile.url)?.host ?? "" : t("profile_local");

// The profile that the core is going over to.
export const next = signal<string | undefined>(undefined);
export const updating = new NameSet();

// Once at the page's start: the timer and the tray update profiles too.
export function followProfileUpdates() {
    listen("profile-update-started", ({ uid }) => updating.set(uid, true));
    listen("profile-update-completed", ({ uid }) => updating.set(uid, false));
}

export async function use({ uid }: Profile) {
    if (next.peek()) return;
    next.value = uid;
    try {
        accept(await inTurn(() => call("patch_profiles_config", { profiles: { current: uid } })).finally(list.refresh));
    } finally {
        next.value = undefined;
    }
}

// Resolves with the new profile if it should be used at once: when none was in use before.
async function add(adding: () => Promise<unknown>): Promise<Profile | undefined> {
    await list.refresh();
    const wasInUse = current.peek();
    const before = new Set(profiles.peek().map(({ uid }) => uid));
    await adding().finally(list.refresh);
    return wasInUse ? undefined : profiles.peek().find(({ uid }) => !before.has(uid));
}

// The profile is there even if the core refuses it, so that is a failure of its own.
async function addAndUse(adding: () => Promise<unknown>) {
    const first = await add(adding);
    if (first) await attempt(t("switch_failed", { name: nameOf(first) }), () => use(first));
}

export const importProfile = (url: string) => addAndUse(() => call("import_profile", { url }));
export const create = (args: Arguments<"create_profile">) => addAndUse(() => call("create_profile", args));

export const update = ({ uid }: Profile, { throughCore = false } = {}) => updating.during(uid, () =>
    call("update_profile", { index: uid, option: throughCore ? { self_proxy: true, with_proxy: false } : null }).finally(list.refresh));

export const patch = ({ uid }: Profile, profile: Arguments<"patch_profile">["profile"]) =>
    call("patch_profile", { index: uid, profile }).finally(list.refresh);
export const move = (from: Profile, to: Profile) => call("reorder_profile", { activeId: from.uid, overId: to.uid }).finally(list.refresh);
export const remove = ({ uid }: Profile) => inTurn(() => call("delete_profile", { index: uid })).finally(list.refresh);
export const rebuild = async () => accept(await inTurn(() => call("enhance_profiles")));

export const readFile = (uid: string) => call("read_profile_file", { index: uid });

// Fails with the code "PROFILE_FILE_CHANGED" if the file no longer holds what was `opened`.
export async function saveFile(uid: string, text: string, opened?: string) {
    accept(await inTurn(() => call("save_profile_file", { index: uid, fileData: text, opened })));
    if (uid === "Merge" || uid === "Script") await rebuild(); // saving applies only the files of the profile in use
}
