// A message with its reason and remedies: as a banner, in a dialog, or as a notice.
import type { ComponentChildren } from "preact";
import { explain } from "../failure.ts";
import type { Notice } from "../notices.ts";
import { t } from "../texts.ts";
import { Icon } from "./icon.tsx";
import "./message.css";

interface Props extends Omit<Notice, "remedy"> {
    corner?: ComponentChildren;
    children?: ComponentChildren; // buttons
}

export function Message({ tone, text, about, reason, whole, advice, corner, children }: Props) {
    return (
        <div class="message" data-tone={tone} role={tone === "success" ? "status" : "alert"}>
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

export const Failure = ({ text, failure }: { text: string; failure: unknown }) => <Message tone="failure" text={text} {...explain(failure)} />;
