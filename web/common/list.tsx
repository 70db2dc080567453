import type { ComponentChildren } from "preact";
import { useLayoutEffect, useMemo, useRef, useState } from "preact/hooks";
import { Empty, SearchBox } from "./controls";
import { bareOf, classes, formatNumber } from "./format";
import { attempt } from "./messages";
import { noteInAddress } from "./router";

/**
 * Which of many rows of one height are in sight in the element that gets `scroller`, with some to spare.
 * `before` and `after` are the heights that stand for the others.
 */
export function useVisibleRows<E extends HTMLElement = HTMLDivElement>(count: number, rowHeight: number) {
    const spare = 12;
    const scroller = useRef<E>(null);
    const [top, setTop] = useState(0);
    useLayoutEffect(() => {
        const element = scroller.current;
        const follow = () => setTop(Math.floor(element!.scrollTop / rowHeight));
        element?.addEventListener("scroll", follow, { passive: true });
        return () => element?.removeEventListener("scroll", follow);
    }, [rowHeight]);
    const inSight = Math.ceil(Math.max(screen.height, innerHeight) / rowHeight);
    const first = Math.max(0, Math.min(top, count - inSight) - spare);
    const end = Math.min(count, first + inSight + 2 * spare);
    return { scroller, first, end, before: first * rowHeight, after: (count - end) * rowHeight };
}

export interface Column<R> {
    title: string;
    cell: (row: R) => ComponentChildren;
    /** As in CSS; columns without one share the rest. */
    width?: string;
    right?: boolean;
    /** Left out on a phone. */
    minor?: boolean;
    /** The title is for screen readers alone. */
    untitled?: boolean;
}

export interface ListProps<R> {
    /** What it lists, in the plural: "Contacts". */
    label: string;
    rows: R[];
    columns: Column<R>[];
    /** Tells a row from all others. It names the row's check box, unless `nameOf` does. */
    keyOf: (row: R) => string;
    nameOf?: (row: R) => string;
    /** Makes the first cell a button. */
    onOpen?: (row: R) => unknown;
    /** The text in which the filter field looks. Without it there is no such field. */
    textOf?: (row: R) => string;
    /** Buttons for the selected rows that the filter shows. Without it rows cannot be selected. */
    actions?: (selected: R[]) => ComponentChildren;
    /** For a list whose selection is a value of its owner. */
    selection?: [keys: ReadonlySet<string>, change: (keys: ReadonlySet<string>) => void];
    /** The filter stands in the address, so that Back finds the list as it was left. */
    keepsFilter?: boolean;
    /** Beside the filter field. */
    tools?: ComponentChildren;
    empty: ComponentChildren;
}

const rowHeight = 44; // as in list.css

/** A table of any length: only the rows in sight are in the page. It scrolls in the room that it is given. */
export function List<R>(props: ListProps<R>) {
    const { label, rows, textOf, keyOf, actions, tools } = props;
    const [filter, setFilter] = useState(
        (props.keepsFilter && new URLSearchParams(location.search).get("filter")) || "",
    );
    const ownSelection = useState<ReadonlySet<string>>(new Set());
    const selection = props.selection ?? ownSelection;
    const texts = useMemo(() => textOf && rows.map((row) => bareOf(textOf(row))), [rows]);
    const shown = useMemo(() => {
        const wanted = bareOf(filter.trim());
        return texts && wanted ? rows.filter((_, at) => texts[at]!.includes(wanted)) : rows;
    }, [rows, filter]);
    const selected = useMemo(
        () => (selection[0].size ? shown.filter((row) => selection[0].has(keyOf(row))) : []),
        [shown, selection[0]],
    );
    // A row that is gone must not come back selected.
    useLayoutEffect(() => {
        const [keys, change] = ownSelection;
        if (keys.size > 0) change(new Set(rows.map(keyOf).filter((key) => keys.has(key))));
    }, [rows]);

    function changeFilter(filter: string) {
        setFilter(filter);
        if (props.keepsFilter) noteInAddress({ filter });
    }
    const count =
        selected.length > 0
            ? `${formatNumber(selected.length)} selected`
            : shown === rows
              ? `${formatNumber(rows.length)} in all`
              : `${formatNumber(shown.length)} of ${formatNumber(rows.length)}`;
    const filled = rows.length > 0;
    // The tools keep their place, and so the focus, when they bring up other rows or none.
    return (
        <div class="list">
            {(filled || tools) && (
                <div class={classes("list-tools", actions && selected.length > 0 && "acting")}>
                    {filled && textOf && (
                        <SearchBox label={`Filter ${label.toLowerCase()}`} value={filter} onInput={changeFilter} />
                    )}
                    {tools}
                    {filled && (
                        <span class="list-count" role="status">
                            {count}
                        </span>
                    )}
                    {selected.length > 0 && actions?.(selected)}
                </div>
            )}
            {!filled ? (
                props.empty
            ) : shown.length === 0 ? (
                <Empty icon="search" title="Nothing matches" text="Try fewer or other letters." />
            ) : (
                <Rows
                    {...props}
                    key={filter}
                    rows={shown}
                    selection={actions || props.selection ? selection : undefined}
                    selectedCount={selected.length}
                />
            )}
        </div>
    );
}

/** The arrow keys go up and down in a column. */
function stepThroughRows(event: KeyboardEvent) {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const cell = (event.target as Element).closest("td, th") as HTMLTableCellElement;
    const rows = [...(event.currentTarget as HTMLTableElement).rows].filter((row) => !row.ariaHidden);
    const next = step && rows[rows.indexOf(cell.closest("tr")!) + step]?.cells[cell.cellIndex];
    const control = next && next.querySelector<HTMLElement>("input, button, a");
    if (!control) return;
    event.preventDefault();
    control.focus();
}

function Rows<R>({
    label,
    rows,
    columns,
    keyOf,
    nameOf = keyOf,
    onOpen,
    selection,
    selectedCount,
}: ListProps<R> & { selectedCount: number }) {
    const { scroller, first, end, before, after } = useVisibleRows(rows.length, rowHeight);
    const lastClicked = useRef(0);
    function select(from: number, to: number, on: boolean) {
        const keys = new Set(selection![0]);
        for (const row of rows.slice(Math.min(from, to), Math.max(from, to) + 1))
            keys[on ? "add" : "delete"](keyOf(row));
        selection![1](keys);
    }
    const classOf = (column: Column<R>) => classes(column.right && "right", column.minor && "minor");

    function drawRow(row: R, at: number) {
        const checked = selection?.[0].has(keyOf(row)) ?? false;
        function toggle(event: MouseEvent) {
            select(event.shiftKey ? lastClicked.current : at, at, !checked);
            lastClicked.current = at;
        }
        function click(event: MouseEvent) {
            if ((event.target as Element).closest("a, input, button:not(.list-open)")) return;
            if (onOpen && !(event.target as Element).closest(".list-check")) attempt(() => onOpen(row));
            else if (selection) toggle(event);
        }
        return (
            <tr
                key={keyOf(row)}
                aria-rowindex={at + 2}
                class={classes(checked && "selected", onOpen && "opens")}
                onClick={click}
            >
                {selection && (
                    <td class="list-check">
                        <input
                            type="checkbox"
                            aria-label={`Select ${nameOf(row)}`}
                            checked={checked}
                            onClick={toggle}
                        />
                    </td>
                )}
                {columns.map((column, place) => (
                    <td class={classOf(column)}>
                        {place === 0 && onOpen ? (
                            <button type="button" class="list-open">
                                {column.cell(row)}
                            </button>
                        ) : (
                            column.cell(row)
                        )}
                    </td>
                ))}
            </tr>
        );
    }

    const all = selectedCount === rows.length;
    return (
        <div class="list-rows" ref={scroller} tabIndex={selection || onOpen ? undefined : 0}>
            <table aria-label={label} aria-rowcount={rows.length + 1} onKeyDown={stepThroughRows}>
                <thead>
                    <tr aria-rowindex={1}>
                        {selection && (
                            <th class="list-check">
                                <input
                                    type="checkbox"
                                    aria-label="Select all"
                                    checked={all}
                                    indeterminate={selectedCount > 0 && !all}
                                    onClick={() => select(0, rows.length, !all)}
                                />
                            </th>
                        )}
                        {columns.map((column) => (
                            <th class={classOf(column)} style={{ width: column.width }}>
                                <span class={classes(column.untitled && "unseen")}>{column.title}</span>
                            </th>
                        ))}
                    </tr>
                </thead>
                <tbody>
                    {before > 0 && <tr key="before" aria-hidden="true" style={{ height: before }} />}
                    {rows.slice(first, end).map((row, at) => drawRow(row, first + at))}
                    {after > 0 && <tr key="after" aria-hidden="true" style={{ height: after }} />}
                </tbody>
            </table>
        </div>
    );
}
