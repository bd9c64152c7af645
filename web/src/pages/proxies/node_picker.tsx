// A list of nodes with a search field, for a dialog.
import { useSignal } from "@preact/signals";
import { matcher } from "../../matcher.ts";
import { CutName } from "../../parts/cut_name.tsx";
import { bind, SearchField } from "../../parts/form.tsx";
import { Icon, type IconName } from "../../parts/icon.tsx";
import { Empty } from "../../parts/layout.tsx";
import { VirtualList } from "../../parts/virtual_list.tsx";
import { t } from "../../texts.ts";
import { nameDifferences } from "./state.ts";

export function NodePicker({ names, icon, onPick }: { names: string[]; icon?: IconName; onPick(name: string): void }) {
    const search = useSignal("");
    const found = names.filter(matcher(search.value));
    return (
        <div class="node-picker">
            <div class="tools"><SearchField label={t("search_nodes")} autofocus {...bind(search)} /></div>
            <div class="panel fill">
                {found.length === 0 ? <Empty text={t("no_match")} /> : (
                    <VirtualList items={found} rowHeight={34} keyOf={(name) => name} label={t("search_nodes")} resetOn={search.value}>
                        {(name) => (
                            <button type="button" class="list-choice" tabIndex={-1} onClick={() => onPick(name)}>
                                {icon && <Icon name={icon} />}<span class="name"><CutName name={name} differsAt={nameDifferences.value.get(name)} /></span>
                            </button>
                        )}
                    </VirtualList>
                )}
            </div>
        </div>
    );
}
