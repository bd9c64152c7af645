// The cards that the user has chosen. The first two take a new user from nothing to a working proxy.
import type { ComponentType } from "preact";
import { Page } from "../../parts/layout.tsx";
import { MenuButton } from "../../parts/menu.tsx";
import { changeSettings, settings } from "../../settings.ts";
import { t } from "../../texts.ts";
import { AddressesCard, CoreCard, ProgramCard, SystemCard } from "./fact_cards.tsx";
import { NetworkCard } from "./network_card.tsx";
import { ModeCard, NodeCard, ProfileCard } from "./routing_cards.tsx";
import { TargetsCard } from "./targets_card.tsx";
import { TrafficCard } from "./traffic_card.tsx";
import "./overview.css";

const cards = {
    network: NetworkCard,
    profile: ProfileCard,
    proxy: NodeCard,
    mode: ModeCard,
    traffic: TrafficCard,
    test: TargetsCard,
    ip: AddressesCard,
    braskinfo: CoreCard,
    systeminfo: SystemCard,
    info: ProgramCard,
} satisfies Record<string, ComponentType>;
type CardName = keyof typeof cards;
const names = Object.keys(cards) as CardName[];

// The setting is stored unchecked, so it may be anything.
function chosenCards(): Record<string, boolean> {
    const stored = Object(settings.value.home_cards) as Record<string, unknown>;
    return Object.fromEntries(names.map((name) => [name, Boolean(stored[name] ?? name !== "info")]));
}

const menu = () => names.map((name) => ({
    label: t(`card_${name}`),
    checked: chosenCards()[name],
    failure: t("setting_failed", { name: t("choose_cards") }),
    run: () => changeSettings({ home_cards: { ...chosenCards(), [name]: !chosenCards()[name] } }),
}));

export function Overview() {
    const chosen = chosenCards();
    return (
        <Page name="overview" buttons={<MenuButton icon="cards" title={t("choose_cards")} items={menu} />}>
            <div class="cards">
                {names.filter((name) => chosen[name]).map((name) => {
                    const Shown = cards[name];
                    return <Shown key={name} />;
                })}
            </div>
        </Page>
    );
}
