// A long list of texts, with a field above it that searches them:
//
//     <SearchList texts={names} label={t("node")}>{(name) => <button class="list-choice" …>{name}</button>}</SearchList>
import { useSignal } from "@preact/signals";
import type { ComponentChildren } from "preact";
import { useMemo } from "preact/hooks";
import { matcher } from "../matcher.ts";
import { t } from "../texts.ts";
import { bind, SearchField } from "./form.tsx";
import { Empty } from "./layout.tsx";
import { VirtualList } from "./virtual_list.tsx";

export function SearchList({ texts, label, field = t("filter"), autofocus, children }: {
    texts: readonly string[];
    label: string;
    field?: string; // the field's own label
    autofocus?: boolean;
    children(text: string): ComponentChildren;
}) {
    const search = useSignal("");
    const found = useMemo(() => texts.filter(matcher(search.value)), [texts, search.value]);
    return (
        <>
            <div class="tools"><SearchField label={field} autofocus={autofocus} {...bind(search)} /></div>
            <div class="panel fill">
                {found.length === 0 ? <Empty text={t("no_match")} /> : (
                    <VirtualList items={found} rowHeight={34} keyOf={(text) => text} label={label} resetOn={search.value}>{children}</VirtualList>
                )}
            </div>
        </>
    );
}
