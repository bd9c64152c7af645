// What the scripts printed when the configuration was last built.
import { Dialog } from "../../parts/dialog.tsx";
import { Empty, Loaded } from "../../parts/layout.tsx";
import { type Profile, titleOf } from "../../profile_list.ts";
import { t } from "../../texts.ts";
import { scriptOutput } from "./state.ts";

export function ScriptOutputDialog() {
    return (
        <Dialog title={t("script_output")}>
            <Loaded from={scriptOutput.value}>
                {(scripts) => scripts.length === 0 ? <Empty text={t("no_script_output")} /> : scripts.map(([uid, lines]) => (
                    <section key={uid} class="script-output">
                        <h3><bdi>{titleOf({ uid } as Profile)}</bdi></h3>
                        {/* Each line is a text of its own: a whole configuration would be cut. */}
                        {lines.map(([level, text]) => (
                            <p dir="ltr"><span class="badge" data-color={/error|exception/.test(level) ? "bad" : undefined}>{level}</span> <code>{text.split(/^/m)}</code></p>
                        ))}
                    </section>
                ))}
            </Loaded>
        </Dialog>
    );
}
