// Documents in the data folder of which the program could not use a part: what is lost, and where the old file lies.
import { call } from "../bridge.ts";
import { tell } from "../notices.ts";
import type { DocumentNotice } from "../program.ts";
import { t, type TextName } from "../texts.ts";

const texts: Record<DocumentNotice["problem"], TextName> = {
    ValuesLost: "document_values_lost",
    Unreadable: "document_unreadable",
    ChangedByHand: "document_changed",
    ProfilesUnlisted: "profiles_unlisted",
};
const mostNames = 5;

export async function tellOfDocuments() {
    for (const { problem, file, lost, reason, copy } of await call("take_document_notices")) {
        const names = lost.slice(0, mostNames).join(", ") + (lost.length > mostNames ? ", …" : "");
        tell({
            tone: "warning",
            text: t(texts[problem], { file: file.split("/").at(-1)!, lost: names }),
            reason: reason || undefined,
            advice: copy ? t("old_file_kept", { copy }) : undefined,
            remedy: { label: t("open_app_dir"), run: () => call("open_app_dir") },
        });
    }
}
