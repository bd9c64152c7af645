// The user's profiles, as the program lists them. What can be done with them is in pages/profiles/state.ts.
import { computed } from "@preact/signals";
import { call } from "./bridge.ts";
import { webAddress } from "./desktop.ts";
import { live } from "./live.ts";
import type { Fault, PrfItem } from "./program.ts";
import { joined, t } from "./texts.ts";

export type Profile = PrfItem & { uid: string };

export const profileList = live(() => call("get_profiles"), "tolmo://refresh-profiles", "profile-changed", "profile-update-completed");

// The same list holds what the user lays over the profiles: merge documents, scripts and edit lists.
export const items = computed(() => (profileList.value.answer?.items ?? []).filter((item): item is Profile => Boolean(item.uid)));
export const profiles = computed(() => items.value.filter(({ type }) => type === "local" || type === "remote"));
export const currentProfile = computed(() => profiles.value.find(({ uid }) => uid === profileList.value.answer?.current));

export const nameOf = (profile: Profile) => profile.name || profile.uid;

const parts = ["rules", "proxies", "groups", "merge", "script"] as const;

// Also of what is laid over a profile: "Work · Merge document"
export function titleOf(item: Profile): string {
    if (item.uid === "Merge") return t("global_merge");
    if (item.uid === "Script") return t("global_script");
    const owner = profiles.value.find(({ option }) => parts.some((part) => option?.[part] === item.uid));
    const part = parts.find((part) => owner?.option?.[part] === item.uid);
    return owner && part ? joined(nameOf(owner), t(`edit_${part}`)) : nameOf(item);
}

export const itemAtFault = (fault?: Fault) => items.value.find(({ uid }) => uid === fault?.values?.item);

export function titleAtFault(fault?: Fault): string | undefined {
    const item = itemAtFault(fault);
    return item && titleOf(item);
}

// The rest of a subscription's address is its password.
export const hostOf = (profile: Profile) => profile.type === "remote" ? webAddress(profile.url)?.host ?? "" : t("profile_local");
