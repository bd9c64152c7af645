// The latest notices, in the corner that the user has chosen.
import { useLayoutEffect, useRef } from "preact/hooks";
import { dismiss, identityOf, type Notice, notices } from "../notices.ts";
import { settings } from "../settings.ts";
import { t } from "../texts.ts";
import { Button } from "./button.tsx";
import { useSize } from "./layout.tsx";
import { Message } from "./message.tsx";

export function Notices() {
    const place = useRef<HTMLDivElement>(null);
    const { height } = useSize(place);
    // The page makes room for what doesn't go by itself, or the buttons that are needed next would be covered.
    const room = notices.value.some(({ tone }) => tone !== "success") ? height : 0;
    useLayoutEffect(() => {
        const { style } = place.current!.parentElement!;
        style.setProperty("--notices", `${room}px`);
        return () => style.removeProperty("--notices");
    }, [room]);
    return (
        <div class="notices" ref={place} data-position={settings.value.notice_position}>
            {[...notices.value].reverse().map((notice) => <OneNotice key={identityOf(notice)} notice={notice} />)}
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
