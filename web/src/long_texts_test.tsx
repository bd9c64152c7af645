import assert from "node:assert/strict";
import { test } from "node:test";
import { cutLongTexts } from "./long_texts.ts";

test("an element shows no more of a text than can be drawn, and no half letters", () => {
    cutLongTexts();
    const name = (letter: string) => letter.repeat(20_000);
    const shown = (children: unknown) => (<bdi>{children as string}</bdi>).props.children;
    assert.equal(shown("HK 01"), "HK 01");
    assert.equal(shown(name("x")), `${"x".repeat(300)}…`);
    assert.deepEqual(shown([name("x"), 7, null]), [`${"x".repeat(300)}…`, 7, null]);
    for (const letter of ["é", "👨‍👩‍👧", "🇸🇬"]) assert.match(shown(name(letter)) as string, new RegExp(`^(${letter})+…$`));
    assert.equal(shown(`a${name("\u0301")}`), "…");

    const { title, children } = (<button title={name("x")} value={name("x")}>{name("x")}</button>).props;
    assert.deepEqual([title.length, children.length], [1001, 301]);
    assert.equal((<p>{"x".repeat(10_000)}</p>).props.children.length, 10_000);
    assert.equal((<option value={name("x")} />).props.value.length, 20_000);
});
