// The user's profiles: which one the core runs with, and what is laid over all of them.
import { useMemo } from "preact/hooks";
import { attempt } from "../../action.ts";
import { call } from "../../bridge.ts";
import { openInBrowser, webAddress } from "../../desktop.ts";
import { lastUpdate, relativeTime } from "../../format.ts";
import { live } from "../../live.ts";
import { Allowance } from "../../parts/allowance.tsx";
import { Button } from "../../parts/button.tsx";
import { confirmDeletion, DialogButton, openDialog } from "../../parts/dialog.tsx";
import { FormRow } from "../../parts/form.tsx";
import { Empty, Loaded, Page } from "../../parts/layout.tsx";
import { MenuButton, type MenuItem } from "../../parts/menu.tsx";
import { Reorder } from "../../parts/reorder.tsx";
import { currentProfile, hostOf, nameOf, type Profile, profileList, profiles } from "../../profile_list.ts";
import { t } from "../../texts.ts";
import { now } from "../../visibility.ts";
import { tryToUse } from "./adding.ts";
import { ImportField, UpdateButton } from "./controls.tsx";
import { editCompanion, editFile, editGlobal, showRuntimeConfig } from "./editors.tsx";
import { DetailsDialog, NewProfileDialog } from "./profile_dialogs.tsx";
import { ScriptOutputDialog } from "./script_output.tsx";
import { failedUpdates, move, rebuild, remove, switchingTo, update, updating } from "./state.ts";
import "./profiles.css";

export function Profiles() {
    return (
        <Page name="profiles" buttons={<DialogButton icon="add" dialog={<NewProfileDialog />}>{t("new_profile")}</DialogButton>}>
            <ImportField />
            <Loaded from={profileList.value}>{() => <List />}</Loaded>
            <h2>{t("for_all_profiles")}</h2>
            <ForAllProfiles />
        </Page>
    );
}

function List() {
    const all = profiles.value;
    if (all.length === 0) return <div class="panel"><Empty text={t("no_profiles")} hint={t("no_profiles_hint")} /></div>;
    return (
        <Reorder items={all} keyOf={({ uid }) => uid} nameOf={nameOf} onMove={(from, to) => attempt(t("move_failed"), () => move(all[from]!, all[to]!))}>
            {(profile, handle) => (
                <div class="profile" data-current={profile === currentProfile.value || undefined}>{handle}<Row profile={profile} /></div>
            )}
        </Reorder>
    );
}

function Row({ profile }: { profile: Profile }) {
    const name = nameOf(profile);
    const isCurrent = profile === currentProfile.value;
    return (
        <>
            <button class="pick" title={name} aria-pressed={isCurrent} aria-busy={switchingTo.value === profile.uid || updating.has(profile.uid)}
                onClick={() => isCurrent || tryToUse(profile)}>
                <span class="title">
                    <span class="name"><bdi>{name}</bdi></span>
                    {isCurrent && <span class="badge" data-color="accent">{t("in_use")}</span>}
                </span>
                {profile.desc && <span class="about"><bdi>{profile.desc}</bdi></span>}
                <span class="hint">
                    <bdi>{hostOf(profile)}</bdi> · {lastUpdate((profile.updated ?? 0) * 1000, now.value)}
                    {profile.type === "remote" && <NextUpdate of={profile} />}
                </span>
                <Allowance of={profile.extra} />
            </button>
            {profile.type === "remote" && <UpdateButton profile={profile} />}
            <MenuButton title={t("more_for", { name })} items={() => menuOf(profile)} />
        </>
    );
}

function NextUpdate({ of: { uid, option, updated } }: { of: Profile }) {
    const time = useMemo(() => live(() => call("get_next_update_time", { uid }), "tolmo://timer-updated", "profile-update-completed"), [uid, updated]);
    const seconds = time.value.answer;
    const hasFailed = failedUpdates.value.answer?.includes(uid);
    const soonest = now.value + (hasFailed ? 60_000 : 0); // "now" would promise too much
    if (!option?.update_interval && option?.allow_auto_update !== false) return <> · {t("no_update_interval")}</>;
    return (
        <>
            {hasFailed && <> · {t("last_update_failed")}</>}
            {seconds && <> · {t("next_update", { when: relativeTime(Math.max(seconds * 1000, soonest), now.value) })}</>}
        </>
    );
}

const companions = ["rules", "proxies", "groups", "merge", "script"] as const;

function menuOf(profile: Profile): (MenuItem | "separator" | false)[] {
    const name = nameOf(profile);
    const isRemote = profile.type === "remote";
    const opening = (label: string, run: () => unknown) => ({ label, run, failure: t("open_failed", { name }) });
    return [
        isRemote && { label: t("update"), failure: t("update_failed", { name }), run: () => update(profile) },
        isRemote && { label: t("update_through_core"), failure: t("update_failed", { name }), run: () => update(profile, { throughCore: true }) },
        opening(t("details"), () => openDialog(<DetailsDialog profile={profile} />)),
        webAddress(profile.home) !== undefined && opening(t("home_page"), () => openInBrowser(profile.home!)),
        "separator",
        opening(t("edit_file"), () => editFile(profile)),
        ...companions.map((type) => Boolean(profile.option?.[type]) && opening(t(`edit_${type}`), () => editCompanion(profile, type))),
        opening(t("open_file_outside"), () => call("view_profile", { index: profile.uid })),
        "separator",
        {
            label: t("delete"),
            danger: true,
            failure: t(profile === currentProfile.value ? "delete_current_failed" : "delete_failed", { name }),
            run: async () => await confirmDeletion(name) && remove(profile),
        },
    ];
}

function ForAllProfiles() {
    const failure = t("load_failed");
    return (
        <div class="panel lines">
            <FormRow label={t("global_merge")} hint={t("global_merge_hint")}>
                <Button failure={failure} onClick={() => editGlobal("merge")}>{t("edit")}</Button>
            </FormRow>
            <FormRow label={t("global_script")} hint={t("global_script_hint")}>
                <DialogButton dialog={<ScriptOutputDialog />}>{t("script_output")}</DialogButton>
                <Button failure={failure} onClick={() => editGlobal("script")}>{t("edit")}</Button>
            </FormRow>
            <FormRow label={t("runtime_config")} hint={t("runtime_config_hint")}>
                <Button failure={t("rebuild_failed")} success={t("rebuilt")} onClick={rebuild}>{t("rebuild")}</Button>
                <Button failure={failure} onClick={showRuntimeConfig}>{t("show")}</Button>
            </FormRow>
        </div>
    );
}
