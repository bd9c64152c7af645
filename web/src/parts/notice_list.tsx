// The latest notices, in the corner that the user has chosen.
import { dismiss, identityOf, type Notice, notices } from "../notices.ts";
import { settings } from "../settings.ts";
import { t } from "../texts.ts";
import { Button } from "./button.tsx";
import { Docked } from "./docked.tsx";
import { Message } from "./message.tsx";

export function Notices({ shown = () => true }: { shown?(notice: Notice): boolean }) {
    const present = notices.value.filter(shown);
    const lasting = present.some(({ tone }) => tone !== "success");
    return (
        <Docked class="notices" takesRoom={lasting} data-lasting={lasting || undefined} data-position={settings.value.notice_position}>
            {present.reverse().map((notice) => <OneNotice key={identityOf(notice)} notice={notice} />)}
        </Docked>
    );
}

function OneNotice({ notice }: { notice: Notice }) {
    const { remedy } = notice;
    return (
        <Message {...notice} isAnnounced corner={<Button icon="close" title={t("dismiss")} onClick={() => dismiss(notice)} />}>
            {remedy && <Button onClick={() => (dismiss(notice), remedy.run())}>{remedy.label}</Button>}
        </Message>
    );
}
