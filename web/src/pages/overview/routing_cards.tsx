// What decides where traffic goes: the profile, the node and the mode.
import { lastUpdate } from "../../format.ts";
import { Allowance } from "../../parts/allowance.tsx";
import { Dialog, openDialog, useCloseDialog } from "../../parts/dialog.tsx";
import { Chosen, Select } from "../../parts/form.tsx";
import { Card, Empty, Loaded, WithCore } from "../../parts/layout.tsx";
import { currentProfile, hostOf, nameOf, profileList, profiles } from "../../profile_list.ts";
import { followLink } from "../../route.ts";
import { t } from "../../texts.ts";
import { now } from "../../visibility.ts";
import { ImportField, UpdateButton } from "../profiles/controls.tsx";
import { ModeChoice, NodeDelay } from "../proxies/controls.tsx";
import { NodePicker } from "../proxies/node_picker.tsx";
import { canChoose, choose, currentMemberOf, currentOf, fixedOf, type Group, groups, mainGroup, mainGroupName, mode, nameDifferences, proxyView, shownNode } from "../proxies/state.ts";

export function ProfileCard() {
    const profile = currentProfile.value;
    return (
        <Card title={t("card_profile")} buttons={profile?.type === "remote" && <UpdateButton profile={profile} />}>
            <Loaded from={profileList.value}>
                {() => profile
                    ? (
                        <>
                            <div class="current-profile">
                                <a class="name" href="/profile" onClick={followLink}><bdi>{nameOf(profile)}</bdi></a>
                                <p class="about"><bdi>{hostOf(profile)}</bdi> · {lastUpdate((profile.updated ?? 0) * 1000, now.value)}</p>
                            </div>
                            <Allowance of={profile.extra} />
                        </>
                    )
                    : (
                        <>
                            <p>{t(profiles.value.length > 0 ? "no_profile_in_use" : "first_step")}</p>
                            <ImportField />
                            <a class="hint" href="/profile" onClick={followLink}>{t("to_profiles")}</a>
                        </>
                    )}
            </Loaded>
        </Card>
    );
}

export function NodeCard() {
    return <Card title={t("card_proxy")}><WithCore><Loaded from={proxyView.value}>{() => <NodeChoice />}</Loaded></WithCore></Card>;
}

function NodeChoice() {
    const group = mainGroup.value;
    if (!group) return <Empty text={t("no_groups")} hint={t("no_groups_hint")} />;
    const member = currentMemberOf(group);
    return (
        <div class="node-choice">
            <Select label={t("group")} value={group.name} options={groups.value.map(({ name }) => [name, name])}
                onChange={(name) => void (mainGroupName.value = name)} />
            <div>
                <MemberSelect group={group} />
                {member && <NodeDelay group={group} member={member} />}
            </div>
        </div>
    );
}

// A native list of thousands of options is slow to build, and can't be searched.
const mostOptions = 200;

function MemberSelect({ group }: { group: Group }) {
    const current = currentOf(group) ?? "";
    const disabled = !canChoose(group);
    if (group.members.length > mostOptions) {
        return (
            <button class="select" aria-haspopup="dialog" aria-label={`${t("node")}: ${current}`} disabled={disabled}
                onClick={() => openDialog(<MemberDialog group={group} />)}>
                <Chosen name={current} differsAt={nameDifferences.value.get(current)} />
            </button>
        );
    }
    const options = group.members.map(({ name }) => [name, shownNode(name)] as const);
    return <Select label={t("node")} value={current} options={options} differences={nameDifferences.value} disabled={disabled} onChange={(name) => choose(group, name)} />;
}

function MemberDialog({ group }: { group: Group }) {
    const close = useCloseDialog();
    function pick(name: string) {
        close();
        if (name !== fixedOf(group)) void choose(group, name); // what stands in for a lost node can be chosen, too
    }
    return <Dialog title={group.name}><NodePicker names={group.members.map(({ name }) => name)} onPick={pick} /></Dialog>;
}

export function ModeCard() {
    return (
        <Card title={t("card_mode")}>
            <ModeChoice />
            <p class="hint">{t(`mode_${mode.value}_hint`)}</p>
        </Card>
    );
}
