// What can be done with the user's profiles. The operations reject if they fail.
import { computed, signal } from "@preact/signals";
import { type Arguments, call, CallFailure, listen } from "../../bridge.ts";
import { accept } from "../../failure.ts";
import { live } from "../../live.ts";
import { NameSet } from "../../name_set.ts";
import { withdraw } from "../../notices.ts";
import { nameOf, type Profile, profileList, profiles } from "../../profile_list.ts";
import type { ValidationOutcome } from "../../program.ts";
import { runState } from "../../run_state.ts";
import { t } from "../../texts.ts";

// The uid of the profile that the core is going over to.
export const switchingTo = signal<string | undefined>(undefined);
export const updating = new NameSet();

// Once at the page's start: the timer and the tray update profiles too.
export function followProfileUpdates() {
    listen("profile-update-started", ({ uid }) => updating.set(uid, true));
    listen("profile-update-completed", ({ uid }) => updating.set(uid, false));
}

// By the timer. It tells nobody, and tries again.
export const failedUpdates = live(() => call("get_failed_updates"), "profile-update-completed");

// By the uid of each script that has printed something, or failed.
export const scriptOutput = live(async () => Object.entries(await call("get_runtime_logs")).filter(([, lines]) => lines.length > 0), "tolmo://refresh-brask-config");
export const scriptsWork = computed(() => scriptOutput.value.answer?.every(([, lines]) => lines.every(([level]) => level !== "exception")));

// Of a configuration that was refused. They are untrue once the core has taken one over.
export const refusals = [
    "profile_refused", "check_broke_off", "rebuild_failed", "subscription_update_failed", "file_is_missing", "file_is_unreadable",
    "profile_has_error", "merge_has_error", "script_lacks_main",
] as const;

// The notice of a profile that could not be used. It goes once the profile is edited or deleted.
export const refusalOf = (profile: Profile) => t("switch_failed", { name: nameOf(profile) });

async function configure(change: () => Promise<ValidationOutcome>) {
    accept(await change());
    withdraw(...refusals.map((name) => t(name)));
}

export async function use({ uid }: Profile) {
    if (switchingTo.peek()) return;
    switchingTo.value = uid;
    try {
        await configure(() => call("patch_profiles_config", { profiles: { current: uid } })).finally(profileList.refresh);
    } finally {
        switchingTo.value = undefined;
    }
}

export const update = ({ uid }: Profile, { throughCore = false } = {}) => updating.during(uid, () =>
    call("update_profile", { index: uid, option: throughCore ? { self_proxy: true, with_proxy: false } : null })
        .catch(leaveToBanner)
        .finally(() => Promise.all([profileList.refresh(), failedUpdates.refresh()])));

// What the core refuses of a new text is saved all the same, and stays in a banner.
async function leaveToBanner(failure: unknown) {
    await runState.refresh();
    const isSaved = failure instanceof CallFailure && failure.fault?.kind === "profileNotApplied";
    if (!isSaved || !runState.peek().answer?.profileProblem) throw failure;
}

export const patch = ({ uid }: Profile, profile: Arguments<"patch_profile">["profile"]) =>
    call("patch_profile", { index: uid, profile }).finally(profileList.refresh);
export const move = (from: Profile, to: Profile) => call("reorder_profile", { activeId: from.uid, overId: to.uid }).finally(profileList.refresh);
export async function remove(profile: Profile) {
    await call("delete_profile", { index: profile.uid }).finally(profileList.refresh);
    withdraw(refusalOf(profile));
}
export const rebuild = () => configure(() => call("enhance_profiles"));

export const readFile = (uid: string) => call("read_profile_file", { index: uid });

// Fails with the code "PROFILE_FILE_CHANGED" if the file no longer holds what was `opened`.
export async function saveFile(uid: string, text: string, opened?: string) {
    const save = () => call("save_profile_file", { index: uid, fileData: text, opened });
    if (uid === "Merge" || uid === "Script") await configure(save); // they are part of every configuration
    else accept(await save());
    withdraw(...profiles.peek().filter((profile) => profile.uid === uid).map(refusalOf));
}
