// What the overview shares with the page of the proxies.
import { useLayoutEffect } from "preact/hooks";
import { DelayButton } from "../../parts/delay_button.tsx";
import { Choice } from "../../parts/form.tsx";
import { t } from "../../texts.ts";
import { delayOf, followDelay, isGroupTested, isNodeTested, testNode } from "./delays.ts";
import { changeMode, type Group, type Member, mode, modes } from "./state.ts";

export function ModeChoice() {
    return <Choice label={t("card_mode")} value={mode.value} options={modes.map((one) => [one, t(`mode_${one}`)])} onChange={changeMode} />;
}

export function NodeDelay({ group, member, tabIndex }: { group: Group; member: Member; tabIndex?: number }) {
    useLayoutEffect(() => followDelay(member), [member]);
    return (
        <DelayButton name={member.name} delay={delayOf(member)} busy={isNodeTested(member) || isGroupTested(group)}
            tabIndex={tabIndex} onClick={() => testNode(group, member)} />
    );
}
