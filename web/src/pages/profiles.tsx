// The user's profiles: which one the core runs with, and new ones.
import { useSignal } from "@preact/signals";
import { dateOf } from "../format.ts";
import { tellFailure } from "../notices.ts";
import { Icon } from "../parts/icon.tsx";
import { create, list, nameOf, next, profiles, remove, use } from "../profiles.ts";
import type { Profile } from "../profiles.ts";
import { t } from "../texts.ts";
import "./profiles.css";

// For what has just appeared.
const focus = (element: HTMLElement | null) => element?.focus();

export function Profiles() {
    const adding = useSignal<boolean | undefined>(undefined); // false once that is over
    const { answer, failure } = list.value;
    if (!answer) return failure ? <div class="nothing"><p>{t("failed", { reason: failure.message })}</p></div> : null;
    if (adding.value) return <NewProfile done={() => void (adding.value = false)} />;
    const add = (
        <button class="main-button" ref={adding.value === false ? focus : null} onClick={() => void (adding.value = true)}>
            <Icon name="add" />{t("new_profile")}
        </button>
    );
    if (profiles.value.length === 0) return <div class="nothing"><p>{t("no_profiles")}</p><p>{t("no_profiles_hint")}</p>{add}</div>;
    return (
        <>
            <ul class="profiles">
                {profiles.value.map((profile) => <Row key={profile.uid} profile={profile} isCurrent={profile.uid === answer.current} />)}
            </ul>
            {add}
        </>
    );
}

function Row({ profile, isCurrent }: { profile: Profile; isCurrent: boolean }) {
    const about = [t(`profile_${profile.type as "local" | "remote"}`), profile.desc, profile.updated && dateOf(new Date(profile.updated * 1000))];
    return (
        <li class="profile" data-current={isCurrent || undefined} aria-busy={next.value === profile.uid}>
            <button class="pick" title={nameOf(profile)} aria-pressed={isCurrent}
                disabled={isCurrent || next.value !== undefined} onClick={() => use(profile)}>
                <span class="name">{nameOf(profile)}</span>
                <span class="about">{about.filter(Boolean).join(" · ")}</span>
            </button>
            {isCurrent && <span class="in-use">{t("in_use")}</span>}
            <Remove profile={profile} />
        </li>
    );
}

// Asks once more before it does it.
function Remove({ profile }: { profile: Profile }) {
    const sure = useSignal(false);
    return sure.value
        ? <button class="danger" onBlur={() => void (sure.value = false)} ref={focus} onClick={() => remove(profile)}>{t("remove_now")}</button>
        : <button class="plain" title={t("remove", { name: nameOf(profile) })} onClick={() => void (sure.value = true)}><Icon name="remove" /></button>;
}

function NewProfile({ done }: { done(): void }) {
    const name = useSignal("");
    const content = useSignal("");
    const saving = useSignal(false);

    async function read(file?: File) {
        if (!file) return;
        try {
            content.value = await file.text();
            name.value ||= file.name.replace(/\.ya?ml$/i, "");
        } catch (failure) {
            tellFailure(t("file_failed", { name: file.name }), failure as Error);
        }
    }
    // Blanks alone are nothing, and `required` then asks for more.
    function dropBlanks() {
        name.value = name.value.trim();
        if (!content.value.trim()) content.value = "";
    }
    async function save(event: Event) {
        event.preventDefault();
        saving.value = true;
        if (await create(name.value, content.value)) done();
        saving.value = false;
    }
    return (
        <form class="new-profile" onChange={dropBlanks} onSubmit={save}>
            <label>
                {t("profile_name")}
                <input required value={name} onInput={(event) => void (name.value = event.currentTarget.value)} ref={focus} />
            </label>
            <label class="content">
                {t("profile_content")}
                <textarea required spellcheck={false} value={content} placeholder={t("profile_content_hint")}
                    onInput={(event) => void (content.value = event.currentTarget.value)} />
            </label>
            <div class="actions">
                <label class="button">
                    {t("from_file")}
                    <input type="file" accept=".yaml,.yml,.txt" onChange={(event) => read(event.currentTarget.files?.[0])} />
                </label>
                <button class="button" type="button" onClick={done}>{t("cancel")}</button>
                <button class="main-button" disabled={saving.value}>{t("save")}</button>
            </div>
        </form>
    );
}
