// A tap on a list that glides after a flick stops it. WebKit would let it glide on, and click the row that is there just then.

export function stopGlidesByTaps() {
    let scrolls: Event[] = [];
    let touched: { time: number; list: Element } | undefined; // while it was gliding
    const recent = (now: number) => scrolls.filter(({ timeStamp }) => now - timeStamp < 150);
    addEventListener("scroll", (event) => void (scrolls = [...recent(event.timeStamp), event]), true);
    addEventListener("touchstart", ({ target, timeStamp }) => {
        const around = recent(timeStamp).map((event) => event.target as Element).filter((list) => list.contains(target as Element));
        // A list that grows at its end scrolls too, but not as often.
        touched = around.length >= 3 ? { time: timeStamp, list: around[0]! } : undefined;
    }, { capture: true, passive: true });
    for (const type of ["mousedown", "click"]) {
        addEventListener(type, (event) => {
            if (!touched || event.timeStamp - touched.time >= 500) return;
            touched.list.scrollTop += 0; // only now, since another flick makes it glide faster
            event.preventDefault();
            event.stopImmediatePropagation();
        }, true);
    }
}
