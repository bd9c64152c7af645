// Adding a profile, and using one. What the core refuses can be edited at once.
import { attempt } from "../../action.ts";
import { type Arguments, call } from "../../bridge.ts";
import { withdraw } from "../../notices.ts";
import { currentProfile, type Profile, profileList, profiles } from "../../profile_list.ts";
import { runState } from "../../run_state.ts";
import { t } from "../../texts.ts";
import { editFile } from "./editors.tsx";
import { refusalOf, use } from "./state.ts";

export const tryToUse = (profile: Profile) =>
    attempt(refusalOf(profile), () => use(profile), { label: t("edit"), run: () => editFile(profile) });

// It is in use for the program, so a banner says why it isn't for the core.
async function leaveToBanner(profile: Profile) {
    await runState.refresh();
    if (runState.peek().answer?.profileProblem) withdraw(refusalOf(profile));
}

// The first one is used at once. It is there even if the core refuses it, so that is a failure of its own.
async function addAndUse(adding: () => Promise<unknown>): Promise<Profile | undefined> {
    await profileList.refresh();
    const wasInUse = currentProfile.peek();
    const before = new Set(profiles.peek().map(({ uid }) => uid));
    await adding().finally(profileList.refresh);
    const added = profiles.peek().filter(({ uid }) => !before.has(uid)); // others may have come during the download
    const first = currentProfile.peek() ?? added.at(-1);
    if (!wasInUse && first && added.includes(first) && !await tryToUse(first)) await leaveToBanner(first);
    return added.at(-1);
}

export const importProfile = (url: string) => addAndUse(() => call("import_profile", { url }));
export const create = (args: Arguments<"create_profile">) => addAndUse(() => call("create_profile", args));
