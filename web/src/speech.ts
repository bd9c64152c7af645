// Has a screen reader say what appears by itself. The program's window does that, since WebKitGTK tells no reader of
// live regions. So what is announced mustn't be one as well: another reader would say it twice.
import { call } from "./bridge.ts";

interface Announcement {
    about?(): string | undefined; // the name of what it is about
    text: string;
    reason?: string;
    advice?: string;
}

export function announce({ about, text, reason, advice }: Announcement) {
    const said = [about?.(), text, reason, advice].filter(Boolean).join("\n");
    void call("announce", { text: said }).catch(console.error);
}
