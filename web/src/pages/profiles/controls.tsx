// What the overview shares with the page of the profiles.
import { signal } from "@preact/signals";
import { useAction } from "../../action.ts";
import { webAddress } from "../../desktop.ts";
import { tellSuccess } from "../../notices.ts";
import { Button } from "../../parts/button.tsx";
import { bind, TextField } from "../../parts/form.tsx";
import { Failure } from "../../parts/message.tsx";
import { nameOf, type Profile } from "../../profile_list.ts";
import { t } from "../../texts.ts";
import { importProfile } from "./adding.ts";
import { update, updating } from "./state.ts";

// Outside the component, so that both survive a visit to another page.
const address = signal("");
const importing = signal(false);

async function importAddress() {
    const url = address.peek().trim();
    if (!webAddress(url)) throw new Error(t("no_web_address"));
    const added = await importProfile(url);
    if (address.peek().trim() === url) address.value = "";
    tellSuccess(t("imported"), added && nameOf(added));
}

// A failure stands below the field. A notice would cover it, and it is to be corrected.
export function ImportField() {
    const action = useAction(t("import_failed"));
    async function submit(event: Event) {
        event.preventDefault();
        if (importing.peek()) return;
        importing.value = true;
        await action.run(importAddress);
        importing.value = false;
    }
    return (
        <>
            <form class="tools import" onSubmit={submit}>
                <TextField required label={t("subscription_address")} placeholder={t("subscription_address")} {...bind(address)} />
                <button class="button" data-kind="primary" aria-busy={importing.value}>{t("import")}</button>
            </form>
            {action.failure ? <Failure text={t("import_failed")} failure={action.failure} /> : null}
        </>
    );
}

export function UpdateButton({ profile }: { profile: Profile }) {
    const name = nameOf(profile);
    return <Button icon="update" title={t("update_one", { name })} failure={t("update_failed", { name })} busy={updating.has(profile.uid)} onClick={() => update(profile)} />;
}
