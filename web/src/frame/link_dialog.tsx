// A link asks to import a subscription. Any web page can open one, so the user decides first.
import { useEffect, useMemo } from "preact/hooks";
import { call } from "../bridge.ts";
import { live } from "../live.ts";
import { Dialog, openDialog, useCloseDialog } from "../parts/dialog.tsx";
import { Facts } from "../parts/layout.tsx";
import type { LinkQuestion } from "../program.ts";
import { t } from "../texts.ts";

const question = live(() => call("get_link_question"), "tolmo://link-question-changed");

const answer = (id: number, agreed: boolean) => call("answer_link_question", { id, import: agreed });

export function followLinks() {
    let latest = 0;
    question.subscribe(({ answer: asked }) => {
        if (!asked || asked.id === latest) return;
        latest = asked.id;
        openDialog(<LinkDialog {...asked} />, { onClosed: () => void answer(asked.id, false) });
    });
}

// Until then, a click or key was meant for what the dialog has covered.
const noticedAfter = 500;

function LinkDialog({ id, name, host }: LinkQuestion) {
    const close = useCloseDialog();
    const isAnswered = question.value.answer?.id !== id; // elsewhere
    useEffect(() => void (isAnswered && close()), [isAnswered]);
    const shownAt = useMemo(() => Date.now(), []);
    const submit = () => Date.now() - shownAt < noticedAfter ? false : answer(id, true);
    return (
        <Dialog size="small" title={t("link_question")} submit={t("import")} failure={t("import_failed")} onSubmit={submit}>
            <Facts facts={[[t("host"), host], [t("name"), name]]} />
            <p class="hint">{t("link_question_hint")}</p>
        </Dialog>
    );
}
