// A chain of the core's own nodes, each dialled through the one before it.
import { call } from "../../bridge.ts";
import { accept } from "../../failure.ts";
import { live } from "../../live.ts";
import { Button } from "../../parts/button.tsx";
import { CutName } from "../../parts/cut_name.tsx";
import { Dialog, openDialog, useCloseDialog } from "../../parts/dialog.tsx";
import { FormRow, Select, useDraft } from "../../parts/form.tsx";
import { Empty } from "../../parts/layout.tsx";
import { moved, Reorder } from "../../parts/reorder.tsx";
import { t } from "../../texts.ts";
import { NodePicker } from "./node_picker.tsx";
import { canChoose, groups, nameDifferences, proxyView } from "./state.ts";

const builtIn = ["Direct", "Reject", "RejectDrop", "Compatible", "Pass", "PassRule", "Dns"];

function ownNodes(): string[] {
    const { standalone = [], records = {} } = proxyView.value.answer ?? {};
    return standalone.map((id) => records[id]!).filter(({ type }) => !builtIn.includes(type)).map(({ name }) => name);
}

const chainInUse = live(() => call("get_proxy_chain"), "tolmo://refresh-brask-config");

const setChain = async (chain: string[] | null) =>
    accept(await call("update_proxy_chain_config_in_runtime", { proxyChainConfig: chain }).finally(chainInUse.refresh));

export const endChain = () => setChain(null);
export const openChainDialog = async () => openDialog(<ChainDialog inUse={await call("get_proxy_chain")} />);

// Marked while there is a chain, since the groups show only its last node.
export function ChainButton() {
    const isUsed = Boolean(chainInUse.value.answer?.length);
    return <Button icon="chain" kind={isUsed ? "primary" : undefined} pressed={isUsed || undefined} failure={t("load_failed")} onClick={openChainDialog}>{t("chain")}</Button>;
}

function ChainDialog({ inUse }: { inUse: string[] }) {
    const close = useCloseDialog();
    const draft = useDraft({ chain: inUse, group: "" });
    const { chain } = draft.value;
    const exit = chain.at(-1);
    const possible = groups.value.filter((group) => canChoose(group) && group.members.some(({ name }) => name === exit)).map(({ name }) => name);
    const group = possible.find((name) => name === draft.value.group) ?? possible[0];

    async function connect() {
        if (chain.length < 2) throw new Error(t("chain_too_short"));
        if (!group) throw new Error(t("chain_without_group"));
        await setChain(chain);
        await call("switch_proxy_node", { groupName: group, proxyName: exit!, unfix: false });
    }
    const end = inUse.length > 0 && <Button failure={t("chain_failed")} onClick={() => endChain().then(close)}>{t("end_chain")}</Button>;
    return (
        <Dialog size="large" title={t("chain")} edited={draft.edited} submit={t("use_chain")} failure={t("chain_failed")} onSubmit={connect} buttons={end}>
            <p class="hint">{t("chain_hint")}</p>
            <div class="chain-sides">
                <NodePicker names={ownNodes().filter((name) => !chain.includes(name))} icon="add"
                    onPick={(name) => draft.set({ chain: [...chain, name] })} />
                <div class="panel hops">
                    {chain.length === 0 ? <Empty text={t("chain_too_short")} /> : (
                        <Reorder items={chain} keyOf={(name) => name} nameOf={(name) => name} onMove={(from, to) => draft.set({ chain: moved(chain, from, to) })}>
                            {(name, handle, index) => (
                                <>
                                    {handle}<span class="badge">{index + 1}</span><span class="name"><CutName name={name} differsAt={nameDifferences.value.get(name)} /></span>
                                    <Button icon="close" title={t("remove")} onClick={() => draft.set({ chain: chain.filter((other) => other !== name) })} />
                                </>
                            )}
                        </Reorder>
                    )}
                </div>
            </div>
            {group && (
                <FormRow label={t("chain_group")}>
                    <Select {...draft.bind("group")} value={group} options={possible.map((name) => [name, name])} />
                </FormRow>
            )}
        </Dialog>
    );
}
