// Line drawings on a grid of 24; they take the colour of the text around them.
const drawings = {
    overview: "M4 13a8 8 0 1 1 16 0M12 13l4-4M5 18h14",
    proxies: "M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18ZM3 12h18M12 3c5 5 5 13 0 18M12 3c-5 5-5 13 0 18",
    profiles: "M6 3h8l4 4v14H6ZM14 3v4h4M9 12h6M9 16h6",
    connections: "M4 8h14M14 4l4 4-4 4M20 16H6M10 12l-4 4 4 4",
    rules: "M4 6h4l8 12h4M16 6h4M4 18h4l2-3M17 15l3 3-3 3M17 3l3 3-3 3",
    logs: "M4 6h16M4 10h10M4 14h16M4 18h7",
    checks: "M12 3l8 3v6c0 5-4 8-8 9-4-1-8-4-8-9V6ZM8.5 12l2.5 2.5L15.5 10",
    settings: "M4 7h9M17 7h3M4 17h3M11 17h9M15 5a2 2 0 1 0 0 4 2 2 0 0 0 0-4ZM9 15a2 2 0 1 0 0 4 2 2 0 0 0 0-4Z",

    add: "M12 5v14M5 12h14",
    close: "M6 6l12 12M18 6L6 18",
    kept: "M7 11V8a5 5 0 0 1 10 0v3M5 11h14v9H5Z",
    open: "M9 6l6 6-6 6",
    remove: "M5 7h14M10 7V4h4v3M7 7l1 13h8l1-13M10.5 11v5M13.5 11v5",
    search: "M10.5 4a6.5 6.5 0 1 0 0 13 6.5 6.5 0 0 0 0-13ZM15.5 15.5 20 20",
    sort: "M4 7h9M4 12h7M4 17h5M17 5v14M14 16l3 3 3-3",
    test: "M13 3 5 14h6l-1 7 9-11h-7Z",
    cards: "M4 4h7v7H4ZM13 4h7v7h-7ZM4 13h7v7H4ZM13 13h7v7h-7Z",
    chain: "M10 14a4 4 0 0 0 5.7 0l3-3a4 4 0 0 0-5.7-5.7l-1 1M14 10a4 4 0 0 0-5.7 0l-3 3a4 4 0 0 0 5.7 5.7l1-1",
    check: "M5 12.5l4.5 4.5L19 7.5",
    copy: "M9 9h11v11H9ZM15 9V4H4v11h5",
    down: "M12 5v14M7 14l5 5 5-5",
    up: "M12 19V5M7 10l5-5 5 5",
    edit: "M4 20l1-4L16 5l3 3L8 19ZM14 7l3 3",
    grip: "M9 6v.1M15 6v.1M9 12v.1M15 12v.1M9 18v.1M15 18v.1",
    more: "M12 5.5v.1M12 12v.1M12 18.5v.1",
    hide: "M3 12c4-8 14-8 18 0-4 8-14 8-18 0ZM5 4l14 16",
    show: "M3 12c4-8 14-8 18 0-4 8-14 8-18 0ZM12 9.5a2.5 2.5 0 1 0 0 5 2.5 2.5 0 0 0 0-5Z",
    outside: "M14 4h6v6M20 4l-9 9M18 14v6H4V6h6",
    pause: "M9 5v14M15 5v14",
    play: "M7 5l12 7-12 7Z",
    providers: "M4 5h16v6H4ZM4 13h16v6H4ZM8 8h.1M8 16h.1",
    update: "M19.5 9A8 8 0 0 0 5 8M4.5 15A8 8 0 0 0 19 16M20 4v5h-5M4 20v-5h5",
    warning: "M12 4l9 16H3ZM12 10v4M12 17v.1",
};
export type IconName = keyof typeof drawings;

export function Icon({ name }: { name: IconName }) {
    return (
        <svg class="icon" data-icon={name} viewBox="0 0 24 24" aria-hidden="true">
            <path d={drawings[name]} />
        </svg>
    );
}
