// The rules that the core goes through for each connection, in their order.
import { computed, signal } from "@preact/signals";
import { call } from "../../bridge.ts";
import { coreList } from "../../core_list.ts";
import { lastUpdate } from "../../format.ts";
import { live } from "../../live.ts";
import { matcher } from "../../matcher.ts";
import { CutName, differencesOf } from "../../parts/cut_name.tsx";
import { DialogButton } from "../../parts/dialog.tsx";
import { bind, SearchField } from "../../parts/form.tsx";
import { Age, Empty, Loaded, Page, WithCore } from "../../parts/layout.tsx";
import { ProviderEntry, ProviderList } from "../../parts/providers.tsx";
import { type Column, Table } from "../../parts/table.tsx";
import { coreChanges, coreRuns } from "../../run_state.ts";
import { t } from "../../texts.ts";
import { now } from "../../visibility.ts";

const rules = coreList({ ask: async () => (await call("plugin:mihomo|get_rules")).rules });
const providers = live(async () => {
    const { providers } = await call("plugin:mihomo|get_rule_providers");
    return Object.values(providers).sort((a, b) => a.name.localeCompare(b.name));
}, ...coreChanges);

const filter = signal("");

// The table's items are places in the list, since older cores don't number their rules.
const found = computed(() => {
    const all = rules.value.answer ?? [];
    const places = [...all.keys()];
    if (!filter.value.trim()) return places;
    const matches = matcher(filter.value);
    return places.filter((place) => matches(`${all[place]!.type},${all[place]!.payload},${all[place]!.proxy}`)); // as in a profile
});

const ruleAt = (place: number) => rules.peek().answer?.[place];
const targetColors: Record<string, string> = { "DIRECT": "good", "REJECT": "bad", "REJECT-DROP": "bad" };

const differences = computed(() => differencesOf(rules.value.answer?.map(({ proxy }) => proxy) ?? []));

function target(place: number) {
    const name = ruleAt(place)?.proxy ?? "";
    return (
        <div class="toned" title={name} data-color={Object.hasOwn(targetColors, name) ? targetColors[name] : "accent"}>
            <CutName name={name} differsAt={differences.value.get(name)} />
        </div>
    );
}

const columns: Column<number>[] = [
    { name: "number", width: 44, rank: 1, numeric: true, cell: (place) => <span class="hint">{place + 1}</span> },
    { name: "type", width: 108, grows: 1.4, cell: (place) => <span title={ruleAt(place)?.type}>{ruleAt(place)?.type}</span> },
    { name: "matches", width: 120, grows: 3, cell: (place) => <bdi dir="ltr" title={ruleAt(place)?.payload}>{ruleAt(place)?.payload}</bdi> },
    { name: "target", width: 80, grows: 1.4, cell: target },
];

export function Rules() {
    return (
        <Page name="rules" buttons={coreRuns.value && <ProvidersButton />}>
            <div class="tools"><SearchField label={t("filter")} {...bind(filter)} /></div>
            <WithCore><List /></WithCore>
        </Page>
    );
}

function List() {
    const empty = <Loaded from={rules.value}>{(all) => <Empty text={t(all.length > 0 ? "no_match" : "no_rules")} />}</Loaded>;
    return (
        <>
            <Age of={rules.value} />
            <Table items={found.value} columns={columns} keyOf={(place) => place} label={t("rules")} resetOn={filter.value} empty={empty} />
            <p class="hint">{t("rule_count", { count: found.value.length })}</p>
        </>
    );
}

function ProvidersButton() {
    return providers.value.answer?.length ? <DialogButton icon="providers" dialog={<ProvidersDialog />}>{t("providers")}</DialogButton> : null;
}

const update = (providerName: string) => call("plugin:mihomo|update_rule_provider", { providerName });

function ProvidersDialog() {
    const all = providers.value.answer ?? [];
    return (
        <ProviderList names={all.map(({ name }) => name)} update={update} refresh={providers.refresh}>
            {all.map(({ name, vehicleType, behavior, ruleCount, updatedAt }) => (
                <ProviderEntry key={name} name={name} about={[vehicleType, behavior, t("rule_count", { count: ruleCount }), lastUpdate(updatedAt, now.value)]} />
            ))}
        </ProviderList>
    );
}
