// All settings on one page, made from the table in sections.tsx.
import { signal } from "@preact/signals";
import { matcher } from "../../matcher.ts";
import { bind, FormRow, SearchField } from "../../parts/form.tsx";
import { Empty, Page } from "../../parts/layout.tsx";
import { isTextName, language, t, type TextName } from "../../texts.ts";
import type { Row } from "./rows.tsx";
import { sections } from "./sections.tsx";
import "./settings.css";

const filter = signal("");
language.subscribe(() => void (filter.value = "")); // what was typed is a word of the language before

function hintOf(row: Row): string | undefined {
    const hint = `${row.name}_hint`;
    return row.hint ? row.hint() : isTextName(hint) ? t(hint) : undefined;
}

function matching(section: TextName, rows: Row[]): Row[] {
    const matches = matcher(filter.value);
    return rows.filter((row) => {
        const words = `${t(section)} ${t(row.name)} ${hintOf(row) ?? ""} ${row.holds?.() ?? ""}`;
        return matches(`${words} ${words.replace(/\s/g, "")}`); // "login" for "log in"
    });
}

export function SettingsPage() {
    const shown = sections.map(([name, rows]) => [name, matching(name, rows)] as const).filter(([, rows]) => rows.length > 0);
    return (
        <Page name="settings" buttons={<SearchField label={t("search_settings")} {...bind(filter)} />}>
            <div class="sections">
                {shown.map(([name, rows]) => (
                    <section key={name} aria-label={t(name)}>
                        <h2>{t(name)}</h2>
                        <div class="panel lines">
                            {rows.map((row) => <FormRow key={row.name} label={t(row.name)} hint={hintOf(row)}><row.Control /></FormRow>)}
                        </div>
                    </section>
                ))}
                {shown.length === 0 && <Empty text={t("no_match")} />}
            </div>
        </Page>
    );
}
