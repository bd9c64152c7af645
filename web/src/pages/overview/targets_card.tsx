// Sites of the user's choice, and how long each takes to answer through the core.
import { signal } from "@preact/signals";
import { attempt } from "../../action.ts";
import { call } from "../../bridge.ts";
import { webAddress } from "../../desktop.ts";
import { NameSet } from "../../name_set.ts";
import { Button } from "../../parts/button.tsx";
import { DelayButton } from "../../parts/delay_button.tsx";
import { confirmDeletion, Dialog, DialogButton, openDialog } from "../../parts/dialog.tsx";
import { FormRow, TextField, useDraft } from "../../parts/form.tsx";
import { Card, Empty } from "../../parts/layout.tsx";
import { MenuButton } from "../../parts/menu.tsx";
import { OutsideIcon } from "../../parts/outside_icon.tsx";
import { moved, Reorder } from "../../parts/reorder.tsx";
import type { ITolmoTestItem as Target } from "../../program.ts";
import { changeSettings, settings } from "../../settings.ts";
import { t } from "../../texts.ts";

const failed = 10_000;
const delays = signal<ReadonlyMap<string, number>>(new Map()); // by address
const measuring = new NameSet();

const nameOf = (target: Target) => target.name || target.url || "";
const store = (test_list: Target[]) => changeSettings({ test_list });
const keyOf = (target: Target) => target.uid ?? JSON.stringify(target);

function measure(target: Target) {
    const url = target.url ?? "";
    return attempt(t("test_failed", { name: nameOf(target) }), () => measuring.during(url, async () => {
        const delay = await call("test_delay", { url });
        delays.value = new Map(delays.peek()).set(url, delay >= failed ? 0 : Math.max(1, delay));
    }));
}

async function remove(target: Target) {
    if (await confirmDeletion(nameOf(target))) await store(settings.value.test_list.filter((other) => keyOf(other) !== keyOf(target)));
}

export function TargetsCard() {
    const targets = settings.value.test_list;
    const buttons = (
        <>
            {targets.length > 0 && <Button icon="test" title={t("test_all")} onClick={() => Promise.all(targets.map(measure))} />}
            <DialogButton icon="add" title={t("add_target")} dialog={<TargetDialog />} />
        </>
    );
    return (
        <Card title={t("card_test")} buttons={buttons}>
            {targets.length === 0 ? <Empty text={t("no_targets")} hint={t("no_targets_hint")} /> : (
                <Reorder items={targets} keyOf={keyOf} nameOf={nameOf} onMove={(from, to) => attempt(t("move_failed"), () => store(moved(targets, from, to)))}>
                    {(target, handle) => <>{handle}<TargetRow target={target} /></>}
                </Reorder>
            )}
        </Card>
    );
}

function TargetRow({ target }: { target: Target }) {
    const name = nameOf(target);
    const url = target.url ?? "";
    return (
        <>
            {target.icon && <OutsideIcon source={target.icon} />}
            <span class="name"><bdi>{name}</bdi></span>
            <DelayButton name={name} delay={delays.value.get(url)} busy={measuring.has(url)} onClick={() => measure(target)} />
            <MenuButton title={t("more_for", { name })} items={() => [
                { label: t("edit"), run: () => openDialog(<TargetDialog target={target} />) },
                { label: t("delete"), danger: true, failure: t("delete_failed", { name }), run: () => remove(target) },
            ]} />
        </>
    );
}

function TargetDialog({ target }: { target?: Target }) {
    const draft = useDraft({ name: target?.name ?? "", url: target?.url ?? "", icon: target?.icon ?? "" });
    function save() {
        if (!webAddress(draft.value.url)) throw new Error(t("no_web_address"));
        const saved = { ...draft.value, uid: target?.uid ?? Date.now().toString(36) };
        const targets = settings.value.test_list;
        return store(target ? targets.map((other) => keyOf(other) === keyOf(target) ? saved : other) : [...targets, saved]);
    }
    return (
        <Dialog title={target ? nameOf(target) : t("add_target")} edited={draft.edited} onSubmit={save}>
            <FormRow stacked label={t("name")}><TextField prose required {...draft.bind("name")} /></FormRow>
            <FormRow stacked label={t("address")}><TextField required placeholder="https://" {...draft.bind("url")} /></FormRow>
            <FormRow stacked label={t("icon")} hint={t("icon_hint")}><TextField {...draft.bind("icon")} /></FormRow>
        </Dialog>
    );
}
