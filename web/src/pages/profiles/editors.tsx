// Opens the editors of a profile's files. Each rejects if its file can't be read.
import { call, CallFailure } from "../../bridge.ts";
import { confirmOverwrite, openDialog } from "../../parts/dialog.tsx";
import { openEditor } from "../../parts/editor/editor.tsx";
import { currentProfile, itemAtFault, type Profile, profileList, titleOf } from "../../profile_list.ts";
import type { Fault } from "../../program.ts";
import { go } from "../../route.ts";
import { t } from "../../texts.ts";
import { EditListsDialog, type ListType, listTypes } from "./edit_lists_dialog.tsx";
import { readFile, saveFile } from "./state.ts";

// Resolves with whether the text was saved: an update or another program may have changed the file, and then the user decides.
function saver(uid: string, opened: string) {
    return async (text: string): Promise<boolean> => {
        try {
            await saveFile(uid, text, opened);
        } catch (failure) {
            if (!(failure instanceof CallFailure) || failure.code !== "PROFILE_FILE_CHANGED") throw failure;
            if (!await confirmOverwrite()) return false;
            await saveFile(uid, text);
        }
        opened = text;
        return true;
    };
}

async function edit(uid: string, title: string, type: string | null, hint?: string) {
    const text = await readFile(uid);
    openEditor({ title, hint: hint ?? (type === "merge" ? t("edit_merge_hint") : undefined), syntax: type === "script" ? "javascript" : "yaml", text, save: saver(uid, text) });
}

export const editFile = (profile: Profile) =>
    edit(profile.uid, titleOf(profile), profile.type, profile.type === "remote" ? t("edit_subscription_hint") : undefined);

export const editGlobal = (type: "merge" | "script") => edit(type === "merge" ? "Merge" : "Script", t(`global_${type}`), type);

export async function editCompanion(profile: Profile, type: "merge" | "script" | ListType) {
    const uid = profile.option![type]!;
    const title = titleOf({ uid } as Profile);
    if (type === "merge" || type === "script") return edit(uid, title, type);
    const own = call("get_profile_entries", { index: profile.uid, list: listTypes[type].key }).catch(() => []); // of a broken profile
    const [yaml, text, entries] = await Promise.all([import("../../yaml.ts"), readFile(uid), own]);
    openDialog(<EditListsDialog {...{ title, type, yaml, text, own: entries }} save={saver(uid, text)} />);
}

// The file that is to blame; else, unless that is a merge document or script, the one of the profile in use.
export async function editFileAtFault(fault?: Fault, type?: "merge" | "script") {
    await profileList.refresh();
    const item = itemAtFault(fault) ?? (type ? undefined : currentProfile.peek());
    return item ? editFile(item) : go("/profile");
}

export async function showRuntimeConfig() {
    openEditor({ title: t("runtime_config"), syntax: "yaml", text: await call("get_runtime_yaml") });
}
