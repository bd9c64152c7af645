// What decides where traffic goes: the profile, the node and the mode.
import { lastUpdate } from "../../format.ts";
import { Allowance } from "../../parts/allowance.tsx";
import { Select } from "../../parts/form.tsx";
import { Card, Empty, Loaded, WithCore } from "../../parts/layout.tsx";
import { followLink } from "../../route.ts";
import { t } from "../../texts.ts";
import { now } from "../../visibility.ts";
import { ImportField, UpdateButton } from "../profiles/controls.tsx";
import { current, hostOf, list, nameOf, profiles } from "../profiles/state.ts";
import { ModeChoice, NodeDelay } from "../proxies/controls.tsx";
import { canChoose, choose, currentMemberOf, currentOf, groups, mainGroup, mainGroupName, mode, view } from "../proxies/state.ts";

export function ProfileCard() {
    const profile = current.value;
    return (
        <Card title={t("card_profile")} buttons={profile?.type === "remote" && <UpdateButton profile={profile} />}>
            <Loaded from={list.value}>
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
    return <Card title={t("card_proxy")}><WithCore><Loaded from={view.value}>{() => <NodeChoice />}</Loaded></WithCore></Card>;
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
                <Select label={t("node")} value={currentOf(group) ?? ""} options={group.members.map(({ name }) => [name, name])}
                    disabled={!canChoose(group)} onChange={(name) => choose(group, name)} />
                {member && <NodeDelay group={group} member={member} />}
            </div>
        </div>
    );
}

export function ModeCard() {
    return (
        <Card title={t("card_mode")}>
            <ModeChoice />
            <p class="hint">{t(`mode_${mode.value}_hint`)}</p>
        </Card>
    );
}
