import { Button, type ButtonProps } from "./controls";
import { Modal, openDialog } from "./dialog";
import { classes } from "./format";
import { Icon, type IconName } from "./icons";
import { attempt } from "./messages";

export interface MenuItem {
    label: string;
    icon?: IconName;
    /** Makes it one of several choices. */
    checked?: boolean;
    danger?: boolean;
    disabled?: boolean;
    depth?: number;
    run: () => unknown;
}

/** "-" is a line between groups; what is false is left out. */
export type MenuItems = (MenuItem | "-" | false | undefined)[];

function place(menu: HTMLElement, anchor: DOMRect) {
    const gap = 6;
    const { offsetWidth: width, offsetHeight: height } = menu;
    const left = anchor.left + width + gap > innerWidth ? anchor.right - width : anchor.left;
    const top = anchor.bottom + height + 2 * gap > innerHeight ? anchor.top - height - gap : anchor.bottom + gap;
    menu.style.left = `${Math.max(gap, left)}px`;
    menu.style.top = `${Math.max(gap, top)}px`;
}

function moveFocus(event: KeyboardEvent) {
    const items = [...(event.currentTarget as Element).querySelectorAll<HTMLElement>("button:enabled")];
    const at = items.indexOf(document.activeElement as HTMLElement);
    const next = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: -1 }[event.key];
    if (next === undefined) return;
    event.preventDefault();
    items.at(next % items.length)?.focus();
}

/** Opens a menu at an element and runs the item that is chosen. */
export async function openMenu(anchor: Element, label: string, all: MenuItems) {
    const items = all
        .filter((item) => !!item)
        .filter((item, at, list) => item !== "-" || (at > 0 && (list[at + 1] ?? "-") !== "-"));
    const area = anchor.getBoundingClientRect();
    const chosen = await openDialog<MenuItem>((close) => (
        <Modal label={label} class="menu" light onCancel={close} onOpen={(menu) => place(menu, area)}>
            <div role="menu" aria-label={label} onKeyDown={moveFocus}>
                {items.map((item) =>
                    item === "-" ? (
                        <hr />
                    ) : (
                        <button
                            type="button"
                            role={item.checked === undefined ? "menuitem" : "menuitemradio"}
                            aria-checked={item.checked}
                            class={classes(item.danger && "danger")}
                            style={{ "--depth": item.depth }}
                            disabled={item.disabled}
                            onClick={() => close(item)}
                        >
                            {item.icon && <Icon name={item.icon} />}
                            <span>{item.label}</span>
                            {item.checked && <Icon name="check" />}
                        </button>
                    ),
                )}
            </div>
        </Modal>
    ));
    if (chosen) await attempt(chosen.run);
}

export function MenuButton({ items, ...button }: Omit<ButtonProps, "onClick"> & { items: () => MenuItems }) {
    return (
        <Button {...button} opensMenu onClick={(event) => void openMenu(event.currentTarget, button.label, items())} />
    );
}
