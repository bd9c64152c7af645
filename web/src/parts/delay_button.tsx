// A measured delay in its colour; a click measures it again.
import { delayText } from "../format.ts";
import { t } from "../texts.ts";
import { Icon } from "./icon.tsx";

interface Props {
    name: string;
    delay: number | undefined; // 0: no answer; undefined: not measured
    busy: boolean;
    onClick(): void;
    tabIndex?: number;
}

export function DelayButton({ name, delay, busy, onClick, tabIndex }: Props) {
    const speed = delay === undefined ? undefined : delay === 0 || delay >= 500 ? "poor" : delay < 200 ? "good" : "fair";
    return (
        <button type="button" class="delay" data-speed={speed} aria-busy={busy} title={t("test_one", { name })} tabIndex={tabIndex} onClick={onClick}>
            {delay === undefined ? <Icon name="test" /> : delayText(delay)}
        </button>
    );
}
