// The first letter of every group, beside the list. Keyboard users have the list's own keys.
import { useEffect, useRef } from "preact/hooks";
import { settings } from "../../settings.ts";
import { rows } from "./rows.ts";

const characters = new Intl.Segmenter();
const fewestGroups = 4;

export function LetterIndex({ onJump }: { onJump(rowIndex: number): void }) {
    const { enable_hover_jump_navigator, hover_jump_navigator_delay } = settings.value;
    const hover = useRef<ReturnType<typeof setTimeout> | undefined>(undefined);
    const leave = () => clearTimeout(hover.current);
    const enter = (index: number) => void (enable_hover_jump_navigator && (hover.current = setTimeout(() => onJump(index), hover_jump_navigator_delay)));
    useEffect(() => leave, []);

    const headings: [name: string, index: number][] = [];
    rows.value.forEach((row, index) => row.members || headings.push([row.group.name, index]));
    if (headings.length < fewestGroups) return null;
    return (
        <div class="letters">
            {headings.map(([name, index]) => (
                <button key={name} tabIndex={-1} title={name} onClick={() => onJump(index)} onMouseEnter={() => enter(index)} onMouseLeave={leave}>
                    {characters.segment(name).containing(0)?.segment}
                </button>
            ))}
        </div>
    );
}
