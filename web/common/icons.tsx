const circle = (x: number, y: number, r: number) =>
    `M${x - r} ${y}a${r} ${r} 0 1 0 ${2 * r} 0a${r} ${r} 0 1 0 ${-2 * r} 0`;
const box = (x: number, y: number, width: number, height: number) =>
    `M${x + 2} ${y}h${width - 4}a2 2 0 0 1 2 2v${height - 4}a2 2 0 0 1-2 2h${4 - width}a2 2 0 0 1-2-2v${4 - height}a2 2 0 0 1 2-2z`;
const ring = circle(12, 12, 8.5);
const sheet = "M13.5 3.5h-6a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2h9a2 2 0 0 0 2-2v-10zM13.5 3.5v5h5";
const folder = "M3.5 7a2 2 0 0 1 2-2h3.7l2.3 2.5h7a2 2 0 0 1 2 2V17a2 2 0 0 1-2 2h-13a2 2 0 0 1-2-2z";
const tray = "M4.5 15v2.5a2 2 0 0 0 2 2h11a2 2 0 0 0 2-2V15";

/** Strokes on a grid of 24. */
const drawings = {
    add: "M12 5v14M5 12h14",
    archive: "M3.5 5h17v4h-17zM5 9v8.5a2 2 0 0 0 2 2h10a2 2 0 0 0 2-2V9M10 13h4",
    arrowDown: "M12 5v14M6 13l6 6 6-6",
    arrowLeft: "M19 12H5M11 6l-6 6 6 6",
    arrowUp: "M12 19V5M6 11l6-6 6 6",
    attachment:
        "M19 11.5l-7 7a4.6 4.6 0 0 1-6.5-6.5l7.3-7.3a3.1 3.1 0 0 1 4.4 4.4l-7.2 7.2a1.55 1.55 0 0 1-2.2-2.2L14.5 7.4",
    block: ring + "M6 6l12 12",
    bold: "M7 5h5.5a3.4 3.4 0 0 1 0 6.8H7zM7 11.8h6.5a3.6 3.6 0 0 1 0 7.2H7z",
    book: box(5, 3.5, 15, 17) + circle(12.5, 10, 2.2) + "M9 16.5c.6-3 6.4-3 7 0M3 8h2M3 12h2M3 16h2",
    bullets: "M9.5 7H20M9.5 12H20M9.5 17H20" + circle(5, 7, 0.5) + circle(5, 12, 0.5) + circle(5, 17, 0.5),
    check: "M5 12.5l4.5 4.5L19 7.5",
    chevronDown: "M6.5 9.5l5.5 5.5 5.5-5.5",
    chevronLeft: "M14.5 6.5L9 12l5.5 5.5",
    chevronRight: "M9.5 6.5L15 12l-5.5 5.5",
    chevronUp: "M6.5 14.5L12 9l5.5 5.5",
    clearFormat: "M7 5h12M13 5l-3 14M15 15l5 5M20 15l-5 5",
    clock: ring + "M12 7.5V12l3 2",
    close: "M6.5 6.5l11 11M17.5 6.5l-11 11",
    code: "M8.5 7.5L4 12l4.5 4.5M15.5 7.5L20 12l-4.5 4.5",
    copy: box(8.5, 8.5, 12, 12) + "M15.5 5.5a2 2 0 0 0-2-2h-8a2 2 0 0 0-2 2v8a2 2 0 0 0 2 2",
    download: tray + "M12 4.5V15M7.5 10.5L12 15l4.5-4.5",
    edit: "M4.5 19.5l1-4.5L16 4.5a2.47 2.47 0 0 1 3.5 3.5L9 18.5zM14 6.5l3.5 3.5",
    eye: "M2.5 12c4.3-8.3 14.7-8.3 19 0-4.3 8.3-14.7 8.3-19 0z" + circle(12, 12, 2.8),
    file: sheet,
    fileText: sheet + "M9 13h6M9 16.5h4",
    filter: "M4 5.5h16l-6 7.5v5l-4 2v-7z",
    folder,
    folderAdd: folder + "M12 10.7v5M9.5 13.2h5",
    folderMove: folder + "M8.5 13.2h7M13 10.7l2.5 2.5-2.5 2.5",
    forward: "M14.5 6L20 11l-5.5 5M20 11h-9a7 7 0 0 0-7 7",
    globe: ring + "M3.5 12h17M12 3.5c-4.8 4.5-4.8 12.5 0 17 4.8-4.5 4.8-12.5 0-17",
    image: box(3.5, 4.5, 17, 15) + circle(9, 9.7, 1.3) + "M5 19l9.5-7.5 6 5",
    important: "M12 5v9" + circle(12, 18.5, 0.5),
    inbox: "M3.5 13l2.6-6.7A2 2 0 0 1 8 5h8a2 2 0 0 1 1.9 1.3l2.6 6.7v4a2 2 0 0 1-2 2h-13a2 2 0 0 1-2-2zM3.5 13h5l1.3 2.3h4.4l1.3-2.3h5",
    info: ring + "M12 11.3v5M12 7.9v.1",
    italic: "M10 5h8M6 19h8M14 5l-4 14",
    junk: "M8.5 3.5h7l5 5v7l-5 5h-7l-5-5v-7zM12 7.8v5M12 16.1v.1",
    key: circle(8, 15.5, 4) + "M11 12.5l8.5-8.5M16.5 7l3 3",
    link: "M10 14a3.7 3.7 0 0 0 5.3 0l3.4-3.4a3.75 3.75 0 0 0-5.3-5.3l-1 1M14 10a3.7 3.7 0 0 0-5.3 0l-3.4 3.4a3.75 3.75 0 0 0 5.3 5.3l1-1",
    lock: box(5, 10.5, 14, 10) + "M8 10.5V8a4 4 0 0 1 8 0v2.5",
    logOut: "M10 4.5H6.5a2 2 0 0 0-2 2v11a2 2 0 0 0 2 2H10M10 12h10M16 8l4 4-4 4",
    mail: box(3.5, 5.5, 17, 13) + "M4 7.5l8 5.5 8-5.5",
    mailOpen: "M3.5 10L12 4l8.5 6v7.5a2 2 0 0 1-2 2h-13a2 2 0 0 1-2-2zM3.5 10l8.5 5.5 8.5-5.5",
    menu: "M4 7h16M4 12h16M4 17h16",
    more: circle(5.5, 12, 0.7) + circle(12, 12, 0.7) + circle(18.5, 12, 0.7),
    numbers: "M10.5 7H20M10.5 12H20M10.5 17H20M4.5 6L6 5v5M4.3 14.8c.7-1.5 3.5-.8 2.5.9L4.3 19h3",
    play: "M7.5 5v14l11-7z",
    pulse: "M3 12h4l2.5-6.5 5 13L17 12h4",
    quote: "M5 5.5v13M10 7.5h10M10 12h10M10 16.5h6",
    refresh: "M19.5 13a7.6 7.6 0 1 1-1.7-5.9L19.5 9M19.5 4.5V9H15",
    reply: "M9.5 6L4 11l5.5 5M4 11h9a7 7 0 0 1 7 7",
    replyAll: "M8 6l-5.5 5L8 16M13 6l-5.5 5 5.5 5M7.5 11h7a7 7 0 0 1 7 7",
    search: circle(10.8, 10.8, 6.3) + "M15.5 15.5L20 20",
    send: "M20.5 3.5l-6 17-4-7-7-4zM10.5 13.5l10-10",
    server: box(3.5, 4.5, 17, 6.5) + box(3.5, 13, 17, 6.5) + "M7.5 7.75h.1M7.5 16.25h.1",
    settings: "M4 7.5h9M18 7.5h2M4 16.5h2M11 16.5h9" + circle(15.5, 7.5, 2.5) + circle(8.5, 16.5, 2.5),
    shield: "M12 3.5l7 2.7v5.5c0 4.3-2.9 7.3-7 8.8-4.1-1.5-7-4.5-7-8.8V6.2zM9 12l2.2 2.2 3.8-4",
    signature:
        "M3.5 15.5c4-1.5 7.5-10 4.8-10.5S6 16 9.5 15.5c2-.3 2.5-4 3.7-3.7s.3 3.5 2 3.5c1.5 0 2.5-1.5 5.3-1.5M3.5 19.5h17",
    sort: "M7.5 5v14M4 15.5L7.5 19l3.5-3.5M16.5 19V5M13 8.5L16.5 5 20 8.5",
    stop: box(6, 6, 12, 12),
    success: ring + "M8.3 12.3l2.6 2.6 4.8-5.3",
    tool: "M14.5 4a5 5 0 0 0-4.6 6.8L4.3 16.4a2.3 2.3 0 0 0 3.3 3.3l5.6-5.6A5 5 0 0 0 19.8 8l-3.1 3-2.9-.8-.8-2.9 3-3.1z",
    trash: "M4.5 7h15M9.5 7V4.5h5V7M6.3 7l.8 11.2a2 2 0 0 0 2 1.8h5.8a2 2 0 0 0 2-1.8L17.7 7M10.2 11v5M13.8 11v5",
    underline: "M7 4.5V11a5 5 0 0 0 10 0V4.5M5.5 20h13",
    upload: tray + "M12 15V4.5M7.5 9L12 4.5 16.5 9",
    user: circle(12, 8.3, 3.8) + "M4.8 20c.8-6.7 13.6-6.7 14.4 0",
    users:
        circle(9.3, 8.7, 3.3) + "M3 19.3c.7-5.9 11.9-5.9 12.6 0M15.5 5.5a3.3 3.3 0 0 1 0 6.4M18 15c1.7.7 2.8 2.2 3 4.3",
    warning: "M10.3 5.2a2 2 0 0 1 3.4 0l6.8 11.5a2 2 0 0 1-1.7 3H5.2a2 2 0 0 1-1.7-3zM12 9.5v4M12 16.4v.1",
};

export type IconName = keyof typeof drawings;

/** Decoration, unless it has a label. */
export function Icon({ name, label }: { name: IconName; label?: string }) {
    return (
        <svg class="icon" viewBox="0 0 24 24" role={label ? "img" : undefined} aria-label={label} aria-hidden={!label}>
            {label && <title>{label}</title>}
            <path d={drawings[name]} />
        </svg>
    );
}

/** The product's mark with a name beside it. */
export function Brand({ name }: { name: string }) {
    return (
        <div class="brand">
            <svg viewBox="0 0 32 32" aria-hidden="true">
                <rect width="32" height="32" rx="9" />
                <path d={circle(16, 16, 8.5) + "M8.7 12l7.3 5.7 7.3-5.7"} />
            </svg>
            {name}
        </div>
    );
}
