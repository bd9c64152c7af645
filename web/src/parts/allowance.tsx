// How much of a subscription is used up, and when it ends.
import { dateOf, size } from "../format.ts";
import type { PrfExtra } from "../program.ts";
import { t } from "../texts.ts";
import { now } from "../visibility.ts";
import { Progress } from "./layout.tsx";

export function Allowance({ of }: { of: PrfExtra | null | undefined }) {
    if (!of || (of.total <= 0 && of.expire <= 0)) return null;
    const used = of.upload + of.download;
    const expired = of.expire * 1000 < now.value;
    return (
        <div class="allowance">
            {of.total > 0 && <Progress label={t("allowance")} fraction={used / of.total} warning={used > 0.9 * of.total} />}
            <p class="hint">
                {of.total > 0 && <span>{t("used_of", { used: size(used), total: size(of.total) })}</span>}
                {of.expire > 0 && <span class={expired ? "error" : undefined}>{t(expired ? "expired" : "expires", { date: dateOf(of.expire * 1000) })}</span>}
            </p>
        </div>
    );
}
