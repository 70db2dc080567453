import { type ComponentChildren, render } from "preact";
import { useEffect, useLayoutEffect, useRef, useState } from "preact/hooks";
import type { Api, Session } from "./api";
import { Button } from "./controls";
import { Modal, rescueFocus } from "./dialog";
import { classes } from "./format";
import { Brand, Icon, type IconName } from "./icons";
import { Messages } from "./messages";
import { startRouter, usePlace } from "./router";
import { Store, useStore } from "./store";

/** The tab's title is made of these: "(3) Inbox · Orvex Mail". */
export const tabTitle = new Store({ prefix: "", page: "", product: document.title });

export function useTitle(page: string) {
    useLayoutEffect(() => void (tabTitle.value = { ...tabTitle.value, page }), [page]);
}

export function startApp(api: Api, app: ComponentChildren) {
    const WaitBar = () => <div class={classes("wait-bar", useStore(api.waits) > 0 && "on")} />;
    tabTitle.listen(() => {
        const { prefix, page, product } = tabTitle.value;
        document.title = prefix + (page ? `${page} · ${product}` : product);
    });
    startRouter();
    render(
        <>
            {app}
            <WaitBar />
            <Messages />
        </>,
        document.getElementById("app")!,
    );
}

interface GateProps {
    api: Api;
    /** Draws the login. After `ended` it is for that session's user alone, whose work waits behind it. */
    login: (ended?: Session) => ComponentChildren;
    children: ComponentChildren;
}

/** The login until there is a session, then the content. When the session ends, the login covers the content. */
export function SessionGate({ api, login, children }: GateProps) {
    const session = useStore(api.session);
    const last = useRef(session);
    last.current = session ?? last.current;
    if (!last.current) return <>{login()}</>;
    return (
        <>
            {children}
            {!session && (
                <Modal label="Log in again" class="cover">
                    {login(last.current)}
                </Modal>
            )}
        </>
    );
}

/** A card in the middle of an empty page, for visitors. */
export function Entrance({
    title,
    intro,
    wide,
    children,
    footer,
}: {
    title: string;
    intro?: string;
    wide?: boolean;
    children: ComponentChildren;
    footer?: ComponentChildren;
}) {
    return (
        <main class={classes("entrance", wide && "wide")}>
            <Brand name={tabTitle.value.product} />
            <div class="entrance-card">
                <div>
                    <h1>{title}</h1>
                    {intro && <p class="hint">{intro}</p>}
                </div>
                {children}
            </div>
            {footer && <p class="hint">{footer}</p>}
        </main>
    );
}

/** Whether a media query holds. */
export function useMedia(query: string): boolean {
    const [media] = useState(() => matchMedia(query));
    const [matches, setMatches] = useState(media.matches);
    useLayoutEffect(() => {
        media.onchange = () => setMatches(media.matches);
        return () => void (media.onchange = null);
    }, []);
    return matches;
}

const drawerOpen = new Store(false);

/** The navigation beside the page. On a narrow screen it is a drawer, which a `DrawerButton` opens. */
export function Shell({ navigation, children }: { navigation: ComponentChildren; children: ComponentChildren }) {
    const narrow = useMedia("(max-width: 1099px)"); // as in shell.css
    const open = useStore(drawerOpen);
    const main = useRef<HTMLElement>(null);
    const close = () => void (drawerOpen.value = false);
    const place = usePlace();
    useLayoutEffect(close, [place, narrow]);
    // Where the link that led here has gone with its page, the keyboard and a screen reader go on at the new one.
    const first = useRef(place);
    useEffect(() => {
        if (place !== first.current) rescueFocus();
    }, [place]);
    const sidebar = (
        <nav class="sidebar" aria-label="Main">
            <Brand name={tabTitle.value.product} />
            {navigation}
        </nav>
    );
    return (
        <div class="shell">
            {!narrow && <Button label="Skip to the page" class="skip" onClick={() => main.current?.focus()} />}
            {narrow
                ? open && (
                      <Modal label="Navigation" class="drawer" light onCancel={close}>
                          {sidebar}
                      </Modal>
                  )
                : sidebar}
            <main class="sheet" ref={main} tabIndex={-1} key="main">
                {children}
            </main>
        </div>
    );
}

export function DrawerButton() {
    return (
        <Button
            label="Navigation"
            icon="menu"
            iconOnly
            class="drawer-button"
            onClick={() => (drawerOpen.value = true)}
        />
    );
}

/** It is the current one on its own path and those below it, unless `current` says otherwise. */
export function NavLink({
    href,
    icon,
    label,
    current,
    children,
}: {
    href: string;
    icon?: IconName;
    label: string;
    current?: boolean;
    children?: ComponentChildren;
}) {
    const { path } = usePlace();
    return (
        <a
            class="nav-link"
            href={href}
            aria-current={(current ?? `${path}/`.startsWith(`${href}/`)) ? "page" : undefined}
        >
            {icon && <Icon name={icon} />}
            <span class="nav-label">{label}</span>
            {children}
        </a>
    );
}

/** A title with its buttons, and content that scrolls below it. */
export function Page({
    title,
    intro,
    above,
    actions,
    children,
}: {
    title: string;
    intro?: string;
    /** The page that this one was opened from. */
    above?: [href: string, title: string];
    actions?: ComponentChildren;
    children: ComponentChildren;
}) {
    useTitle(title);
    return (
        <div class="page">
            <header class="page-head">
                <DrawerButton />
                {above && (
                    <a class="page-above" href={above[0]}>
                        {above[1]}
                        <Icon name="chevronRight" />
                    </a>
                )}
                <h1>{title}</h1>
                {actions && <div class="row">{actions}</div>}
            </header>
            <div class="page-body">
                {intro && <p class="page-intro">{intro}</p>}
                {children}
            </div>
        </div>
    );
}
