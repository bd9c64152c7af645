// The latest notices, in the corner that the user has chosen.
import { dismiss, type Notice, notices } from "../notices.ts";
import { settings } from "../settings.ts";
import { t } from "../texts.ts";
import { Button } from "./button.tsx";
import { Message } from "./message.tsx";

export function Notices() {
    return (
        <div class="notices" data-position={settings.value.notice_position}>
            {[...notices.value].reverse().map((notice) => <OneNotice key={notice.text} notice={notice} />)}
        </div>
    );
}

function OneNotice({ notice }: { notice: Notice }) {
    const { remedy } = notice;
    return (
        <Message {...notice} corner={<Button icon="close" title={t("dismiss")} onClick={() => dismiss(notice)} />}>
            {remedy && <Button onClick={() => (dismiss(notice), remedy.run())}>{remedy.label}</Button>}
        </Message>
    );
}
