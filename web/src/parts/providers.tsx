// The dialog of the core's providers, of nodes or of rules, to update one or all.
import { type ComponentChildren, createContext } from "preact";
import { useContext, useMemo } from "preact/hooks";
import { attempt } from "../action.ts";
import { call } from "../bridge.ts";
import { NameSet } from "../name_set.ts";
import { t } from "../texts.ts";
import { Button } from "./button.tsx";
import { Dialog } from "./dialog.tsx";
import { Empty } from "./layout.tsx";

const Updates = createContext<{ updating: NameSet; start(name: string): Promise<unknown> }>(undefined!);

export function ProviderList({ names, update, refresh, children }: {
    names: string[];
    update(name: string): Promise<unknown>;
    refresh(): Promise<unknown>;
    children: ComponentChildren;
}) {
    const updates = useMemo(() => {
        const updating = new NameSet();
        const start = (name: string) => attempt(t("update_failed", { name }), () => updating.during(name, async () => {
            await update(name);
            await call("sync_runtime_providers");
            await refresh();
        }));
        return { updating, start };
    }, []);
    return (
        <Dialog title={t("providers")} buttons={<Button icon="update" onClick={() => Promise.all(names.map(updates.start))}>{t("update_all")}</Button>}>
            <Updates.Provider value={updates}>
                {names.length > 0 ? <div class="panel lines">{children}</div> : <Empty text={t("no_providers")} />}
            </Updates.Provider>
        </Dialog>
    );
}

export function ProviderEntry({ name, about, button, children }: { name: string; about: string[]; button?: ComponentChildren; children?: ComponentChildren }) {
    const { updating, start } = useContext(Updates);
    return (
        <div class="entry">
            <div>
                <span class="name"><bdi>{name}</bdi></span>
                <span class="hint">{about.filter(Boolean).join(" · ")}</span>
                {children}
            </div>
            {button}
            <Button icon="update" title={t("update_one", { name })} busy={updating.has(name)} onClick={() => start(name)} />
        </div>
    );
}
