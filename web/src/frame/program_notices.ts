// The program's notices: for each kind a sentence and a remedy.
import { attempt } from "../action.ts";
import { call, listen } from "../bridge.ts";
import { copy } from "../desktop.ts";
import { explain, type Explanation, hasFailed, isInText, type Remedy } from "../failure.ts";
import { type Notice, tell } from "../notices.ts";
import { editFileAtFault } from "../pages/profiles/editors.tsx";
import { rebuild } from "../pages/profiles/state.ts";
import { openDnsEditor } from "../pages/settings/dns.tsx";
import { openPortsDialog } from "../pages/settings/ports_dialog.tsx";
import { openServiceDialog } from "../parts/service_dialog.tsx";
import { currentProfile, itemAtFault, nameOf, profileList, profiles, titleAtFault } from "../profile_list.ts";
import type { Fault, NoticeStatus } from "../program.ts";
import { go, type Route, routes } from "../route.ts";
import { runState } from "../run_state.ts";
import { changeSettings } from "../settings.ts";
import { t, type TextName } from "../texts.ts";
import { tellOfDocuments } from "./document_notices.ts";

type MakeRemedy = (message: string, fault?: Fault) => Remedy | undefined;

interface Kind {
    tone: Notice["tone"];
    text: TextName;
    remedy?: MakeRemedy;
    about?(fault?: Fault): string | undefined;
    leftToCaller?: boolean; // if it belongs to a call that fails, since the caller tells why
    leftToBanner?: boolean; // if the same file is why the profile in use can't be used
    values?(message: string): Record<string, string>; // for the sentence; without them the message is the reason
    // The program keeps this notice until it is taken. Resolves with its message, or null if none is waiting.
    take?(wasAnnounced: boolean): Promise<string | null>;
}

const remedy = (label: TextName, run: (...about: Parameters<MakeRemedy>) => unknown): MakeRemedy => (...about) => ({ label: t(label), run: () => run(...about) });
const page = (route: Route) => remedy(routes[route], () => go(route));
const service = remedy("open_service", () => openServiceDialog());
const ports = remedy("ports", openPortsDialog);
const editor = (type?: "merge" | "script") => remedy("edit", (_, fault) => editFileAtFault(fault, type));
const again = remedy("rebuild", () => attempt(t("rebuild_failed"), rebuild));

// A download that failed and a check that took too long may work the next time.
const editorOrAgain: MakeRemedy = (report, fault) => (isInText(fault) ? editor() : again)(report, fault);

// The configuration is built of the profile in use.
const profileAtFault = (fault?: Fault) => titleAtFault(fault) ?? (currentProfile.value && nameOf(currentProfile.value));

const success = (text: TextName): Kind => ({ tone: "success", text });
const warning = (text: TextName, remedy: MakeRemedy): Kind => ({ tone: "warning", text, remedy });
const failure = (text: TextName, remedy: MakeRemedy): Kind => ({ tone: "failure", text, remedy });
const ofFile = (text: TextName, remedy: MakeRemedy): Kind => ({ ...failure(text, remedy), leftToCaller: true, leftToBanner: true, about: titleAtFault });
const ofProfile = (text: TextName, remedy: MakeRemedy): Kind => ({ ...failure(text, remedy), leftToCaller: true, leftToBanner: true, about: profileAtFault });

// A core that doesn't start has a banner.
type Told = Exclude<NoticeStatus, "core_start::error">;

async function isInBanner(fault?: Fault) {
    await Promise.all([runState.refresh(), profileList.refresh()]);
    const problem = runState.peek().answer?.profileProblem;
    const item = (fault?: Fault) => itemAtFault(fault) ?? currentProfile.peek();
    return Boolean(problem) && item(fault) === item(problem!.fault);
}

const kinds: Record<Told, Kind> = {
    "import_sub_url::ok": { ...success("imported"), about: () => profiles.value.length > 0 ? nameOf(profiles.value.at(-1)!) : undefined, values: () => ({}) },
    "update_with_brask_proxy": { ...success("updated_through_proxy"), values: (name) => ({ name }) },
    "config_core::change_success": success("core_changed"),

    "import_sub_url::error": { ...failure("import_failed", page("/profile")), about: (fault) => fault?.values?.link },
    "update_failed": ofProfile("subscription_update_failed", page("/profile")),
    "update_failed_even_with_brask": {
        ...failure("update_failed_on_all_routes", page("/profile")),
        leftToCaller: true,
        about: titleAtFault,
    },
    "reactivate_profiles::error": ofProfile("rebuild_failed", editor()),

    "config_validate::boot_error": ofProfile("profile_refused", editorOrAgain),
    "config_validate::error": ofProfile("profile_refused", editor()),
    "config_validate::process_terminated": ofProfile("check_broke_off", again),
    "config_validate::file_not_found": ofFile("file_is_missing", page("/profile")),
    "config_validate::yaml_read_error": ofFile("file_is_unreadable", page("/profile")),
    "config_validate::yaml_syntax_error": ofFile("profile_has_error", editor()),
    "config_validate::yaml_mapping_error": ofFile("profile_has_error", editor()),
    "config_validate::merge_syntax_error": ofFile("merge_has_error", editor("merge")),
    "config_validate::merge_mapping_error": ofFile("merge_has_error", editor("merge")),
    "config_validate::script_error": { ...ofFile("script_has_error", editor("script")), leftToCaller: false }, // it is left out, and the rest applied
    "config_validate::script_syntax_error": ofFile("script_has_error", editor("script")),
    "config_validate::script_missing_main": ofFile("script_lacks_main", editor("script")),

    "set_config::error": failure("apply_failed", page("/logs")),
    "config_core::change_error": { ...failure("core_change_failed", page("/logs")), leftToCaller: true },
    "app_restart::core_stop_failed": failure("restart_blocked", page("/logs")),
    "app_quit::core_stop_failed": failure("exit_blocked", page("/logs")),

    "service_core::repair_required": {
        ...warning("service_needs_repair", service),
        take: async () => await call("take_service_repair_notice") ? "" : null,
    },
    "service_core::sidecar_fallback": {
        ...warning("service_fallback", service),
        async take() {
            const notice = await call("take_service_fallback_notice");
            return notice && (notice.kind === "coreRejected" ? notice.reason : t(`fallback_${notice.kind}`));
        },
    },
    "service_core::app_data_not_owned": {
        ...warning("data_folder_not_owned", (command) => command ? remedy("copy", copy)(command) : undefined),
        // The program keeps only the command that mends it, and there may be none. So null means that no notice waits,
        // unless one has just been announced.
        take: async (wasAnnounced) => await call("take_service_owner_notice") ?? (wasAnnounced ? "" : null),
    },
    "tun_mode::auto_disabled": warning("tun_was_disabled", remedy("open_service", () => openServiceDialog({ forTun: true }))),
    "tun_mode::auto_disable_failed": failure("tun_disable_failed", remedy("switch_tun_off", () => changeSettings({ enable_tun_mode: false }, { again: true }))),
    "dns_override::auto_disabled": {
        ...warning("dns_override_was_disabled", remedy("dns", openDnsEditor)),
        take: async () => await call("take_dns_override_notice") ? "" : null,
    },
    // There may be several at once.
    "document::not_taken_over": { ...warning("document_unreadable", () => undefined), take: async () => (await tellOfDocuments(), null) },
    "enhance::discarded_keys": { ...warning("keys_discarded", page("/settings")), take: () => call("take_discarded_keys_notice") },
    "enhance::left_out_keys": { ...warning("keys_left_out", page("/profile")), take: () => call("take_left_out_keys_notice") },
    "enhance::left_out_nodes": { ...warning("nodes_left_out", page("/profile")), take: () => call("take_left_out_nodes_notice") },
    "mixed_port::fallback": {
        ...warning("port_moved", ports),
        values: (message) => ({ old: message.split(",")[0] ?? "", new: message.split(",")[1] ?? "" }),
    },
    "mixed_port::fallback_error": failure("no_free_port", ports),
    "data_folder::old_copy_left": warning("old_data_copy_left", remedy("copy", copy)),
    "backup::lacks_files": warning("backup_lacks_files", page("/profile")),
};

function show({ tone, text, about, remedy, values }: Kind, message: string, fault?: Fault) {
    const explanation: Partial<Explanation> = values ? {} : explain(message, fault);
    explanation.remedy ??= remedy?.(message, fault);
    tell({ tone, text: t(text, values?.(message)), about: () => about?.(fault), ...explanation });
}

// Without a text, it only looks whether such a notice is waiting. `call` is the one that it belongs to.
async function hear(status: NoticeStatus, text: string | null, fault?: Fault, call?: Promise<unknown>) {
    if (status === "core_start::error") return;
    // The program calls a file unreadable whatever is wrong with it.
    const isReadable = status === "config_validate::yaml_read_error" && fault?.kind !== "fileRead";
    const kind = kinds[isReadable ? "config_validate::yaml_syntax_error" : status];
    if (kind.leftToCaller && call && await hasFailed(call)) return;
    const message = kind.take ? await kind.take(text !== null) : text;
    if (message !== null && !(kind.leftToBanner && await isInBanner(fault))) show(kind, message, fault);
}

// Listens at once, and shows the notices when the language is `known`.
export function followProgramNotices(known: Promise<unknown>) {
    const hearLater = (...notice: Parameters<typeof hear>) => void known.then(() => hear(...notice)).catch(console.error);
    listen("tolmo://notice-message", ([status, text, fault], call) => hearLater(status, text, fault, call));
    for (const [status, { take }] of Object.entries(kinds)) if (take) hearLater(status as NoticeStatus, null);
}
