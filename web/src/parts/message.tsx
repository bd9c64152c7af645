// A message with its reason and remedies: as a banner, in a dialog, or as a notice.
import type { ComponentChildren } from "preact";
import { useEffect } from "preact/hooks";
import { explain, faultOf } from "../failure.ts";
import type { Notice } from "../notices.ts";
import { titleAtFault } from "../profile_list.ts";
import { announce } from "../speech.ts";
import { t } from "../texts.ts";
import { Icon } from "./icon.tsx";
import "./message.css";

interface Props extends Omit<Notice, "remedy"> {
    isAnnounced?: boolean; // already
    corner?: ComponentChildren;
    children?: ComponentChildren; // buttons
}

export function Message({ tone, text, about, reason, whole, advice, isAnnounced, corner, children }: Props) {
    useEffect(() => isAnnounced ? undefined : announce({ about, text, reason, advice }), [text, reason, advice]);
    return (
        <div class="message" data-tone={tone}>
            <Icon name={tone === "success" ? "check" : "warning"} />
            <div class="message-body">
                <div class="message-text">
                    {about?.() && <span class="hint"><bdi>{about()}</bdi></span>}
                    <strong>{text}</strong>
                    {reason && <p class="reason" dir="auto">{reason}</p>}
                    {advice && <p>{advice}</p>}
                    {whole && <details><summary>{t("details")}</summary><p class="reason" dir="ltr">{whole}</p></details>}
                </div>
                {children && <div class="buttons">{children}</div>}
            </div>
            {corner}
        </div>
    );
}

export const Failure = ({ text, failure }: { text: string; failure: unknown }) =>
    <Message tone="failure" text={text} about={() => titleAtFault(faultOf(failure))} {...explain(failure)} />;
