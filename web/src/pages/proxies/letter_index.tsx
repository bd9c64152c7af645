// The first letters of the groups, beside the list. Keyboard users have the list's own keys.
import { useEffect, useRef } from "preact/hooks";
import { settings } from "../../settings.ts";
import { rows } from "./rows.ts";

const characters = new Intl.Segmenter();
const fewestLetters = 4;

export function LetterIndex({ onJump }: { onJump(rowIndex: number): void }) {
    const { enable_hover_jump_navigator, hover_jump_navigator_delay } = settings.value;
    const hover = useRef<ReturnType<typeof setTimeout> | undefined>(undefined);
    const leave = () => clearTimeout(hover.current);
    const enter = (index: number) => void (enable_hover_jump_navigator && (hover.current = setTimeout(() => onJump(index), hover_jump_navigator_delay)));
    useEffect(() => leave, []);

    const first = new Map<string, { name: string; index: number }>(); // by letter
    rows.value.forEach(({ members, group: { name } }, index) => {
        const letter = members ? undefined : characters.segment(name).containing(0)?.segment;
        if (letter && !first.has(letter)) first.set(letter, { name, index });
    });
    if (first.size < fewestLetters) return null;
    return (
        <div class="letters">
            {[...first].map(([letter, { name, index }]) => (
                <button key={letter} tabIndex={-1} title={name} onClick={() => onJump(index)} onMouseEnter={() => enter(index)} onMouseLeave={leave}>{letter}</button>
            ))}
        </div>
    );
}
