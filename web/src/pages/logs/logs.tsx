// What the core says about its work.
import { useEffect } from "preact/hooks";
import { call } from "../../bridge.ts";
import { dateAndTime, timeOfDay } from "../../format.ts";
import { Button, CopyButton, PauseButton } from "../../parts/button.tsx";
import { Dialog, openDialog } from "../../parts/dialog.tsx";
import { bind, SearchField, Select } from "../../parts/form.tsx";
import { Empty, Page } from "../../parts/layout.tsx";
import { VirtualList } from "../../parts/virtual_list.tsx";
import { coreIsStopped } from "../../run_state.ts";
import { t } from "../../texts.ts";
import { clear, filter, followLogs, hasLines, level, levels, type Line, paused, shownLines } from "./state.ts";
import "./logs.css";

const levelColors = new Map([["info", "info"], ["warning", "fair"], ["error", "bad"], ["fatal", "bad"]]);
const asText = ({ time, level, text }: Line) => `${new Date(time).toISOString()} ${level} ${text}`;

export function Logs() {
    useEffect(followLogs, []);
    const folder = <Button failure={t("open_failed", { name: t("open_logs_dir") })} onClick={() => call("open_logs_dir")}>{t("open_logs_dir")}</Button>;
    return (
        <Page name="logs" buttons={folder}>
            <div class="tools">
                <Select label={t("level")} options={levels.map((name) => [name, t(`level_${name}`)])} {...bind(level)} />
                <SearchField label={t("filter")} {...bind(filter)} />
                <PauseButton paused={paused} />
                <CopyButton text={() => shownLines.value.map(asText).join("\n")} />
                <Button icon="remove" title={t("clear")} onClick={clear} />
            </div>
            <div class="panel fill"><Lines /></div>
        </Page>
    );
}

function Lines() {
    if (!hasLines.value) {
        return coreIsStopped.value
            ? <Empty text={t("no_core")} hint={t("written_logs_hint")} />
            : <Empty text={t("no_logs")} hint={t("no_logs_hint")} />;
    }
    if (shownLines.value.length === 0) return <Empty text={t("no_match")} />;
    return (
        <div class="log" dir="ltr">
            <VirtualList followsEnd items={shownLines.value} rowHeight={24} keyOf={(line) => line.number} label={t("logs")}
                resetOn={filter.value + level.value} onOpen={showWhole}>
                {(line) => (
                    <div class="line">
                        <time role="gridcell">{timeOfDay(line.time)}</time>
                        <span role="gridcell" class="toned" data-color={levelColors.get(line.level)}>{line.level}</span>
                        <span role="gridcell" class="name">{line.text}</span>
                    </div>
                )}
            </VirtualList>
        </div>
    );
}

function showWhole(line: Line) {
    openDialog(<Dialog title={dateAndTime(line.time)} buttons={<CopyButton text={asText(line)} />}><code>{line.text}</code></Dialog>);
}
