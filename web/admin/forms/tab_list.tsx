interface TabListProps {
    titles: string[];
    current: string;
    /** The ID of the element that shows the current one. */
    panel: string;
    isFaulty: (title: string) => boolean;
    onChange: (title: string) => void;
}

export function TabList({ titles, current, panel, isFaulty, onChange }: TabListProps) {
    function step(event: KeyboardEvent) {
        const at = titles.indexOf(current);
        const next = { ArrowRight: (at + 1) % titles.length, ArrowLeft: at - 1, Home: 0, End: -1 }[event.key];
        if (next === undefined) return;
        event.preventDefault();
        onChange(titles.at(next)!);
        [...(event.currentTarget as Element).querySelectorAll("button")].at(next)!.focus();
    }
    return (
        <div class="tab-list" role="tablist" aria-label="Parts of this form" onKeyDown={step}>
            {titles.map((title) => (
                <button
                    type="button"
                    role="tab"
                    class={isFaulty(title) ? "faulty" : undefined}
                    aria-selected={title === current}
                    aria-controls={panel}
                    tabIndex={title === current ? 0 : -1}
                    onClick={() => onChange(title)}
                >
                    {title}
                </button>
            ))}
        </div>
    );
}
