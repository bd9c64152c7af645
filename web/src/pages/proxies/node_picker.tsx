// A list of nodes to pick from, for a dialog.
import { CutName } from "../../parts/cut_name.tsx";
import { Icon, type IconName } from "../../parts/icon.tsx";
import { SearchList } from "../../parts/search_list.tsx";
import { t } from "../../texts.ts";
import { nameDifferences } from "./state.ts";

export function NodePicker({ names, icon, onPick }: { names: string[]; icon?: IconName; onPick(name: string): void }) {
    return (
        <div class="node-picker">
            <SearchList autofocus texts={names} label={t("node")} field={t("search_nodes")}>
                {(name) => (
                    <button type="button" class="list-choice" tabIndex={-1} onClick={() => onPick(name)}>
                        {icon && <Icon name={icon} />}<span class="name"><CutName name={name} differsAt={nameDifferences.value.get(name)} /></span>
                    </button>
                )}
            </SearchList>
        </div>
    );
}
