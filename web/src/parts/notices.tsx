// The latest notices, over the page until they are dismissed or have been there long enough.
import { dismiss, notices } from "../notices.ts";
import { t } from "../texts.ts";
import { Icon } from "./icon.tsx";
import "./notices.css";

export function Notices() {
    return (
        <div class="notices" role="alert">
            {notices.value.map((notice) => (
                <div key={notice.number} class="notice" onAnimationEnd={() => dismiss(notice)}>
                    <p>{notice.text}</p>
                    <p class="reason">{notice.reason}</p>
                    <button class="plain" title={t("dismiss")} onClick={() => dismiss(notice)}><Icon name="close" /></button>
                </div>
            ))}
        </div>
    );
}
