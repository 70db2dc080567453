import { useLayoutEffect } from "preact/hooks";
import { Loaded, lazy, useLoad, usePoll } from "../common/load";
import { usePlace } from "../common/router";
import { Shell, tabTitle } from "../common/shell";
import { useStore } from "../common/store";
import { accountPageAt } from "./account/pages";
import { api } from "./api";
import { folders, refreshFolders, refreshMail } from "./mail/folders";
import { Mailbox } from "./mail/mailbox";
import { fetchListing } from "./mail/view";
import { MailNavigation, SettingsNavigation } from "./navigation";
import { navbar, refreshNavbar } from "./user";

const Compose = lazy(async () => (await import("./compose/compose")).Compose);
const AccountPage = lazy(async () => (await import("./account/account_page")).AccountPage);

/** The server tells nothing by itself, so it is asked this often for new mail. */
const pollMilliseconds = 10_000;

export function App() {
    const start = useLoad(() => Promise.all([refreshNavbar(), refreshFolders()]));
    return (
        <div class="shell">
            <Loaded load={start}>{() => <Pages />}</Loaded>
        </div>
    );
}

function Pages() {
    const place = usePlace();
    const accountPage = accountPageAt(place.path, useStore(navbar));
    const unread = useStore(folders).find((folder) => folder.isInbox)?.unreadMailCount;
    useLayoutEffect(
        () => void (tabTitle.value = { ...tabTitle.value, prefix: unread ? `(${unread}) ` : "" }),
        [unread],
    );
    usePoll(refreshMail, pollMilliseconds);
    const inMail = !accountPage && place.path !== "/compose";
    // The fill state comes only with a folder's list.
    useLayoutEffect(() => void (inMail || api.inTurn((calls) => fetchListing(calls, {})).catch(() => {})), []);
    return (
        <Shell
            navigation={
                accountPage?.startsWith("/settings/") ? <SettingsNavigation /> : <MailNavigation inMail={inMail} />
            }
        >
            {accountPage ? (
                <AccountPage key={accountPage} path={accountPage} />
            ) : place.path === "/compose" ? (
                <Compose key={place} query={place.query} />
            ) : (
                <Mailbox query={place.query} />
            )}
        </Shell>
    );
}
