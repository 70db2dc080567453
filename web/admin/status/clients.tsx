import { Button, Empty } from "../../common/controls";
import { counted } from "../../common/format";
import { List } from "../../common/list";
import { Loaded, useLoad, usePoll } from "../../common/load";
import { tell } from "../../common/messages";
import { Page } from "../../common/shell";
import { api, download } from "../api";

function useCurrent<T>(name: string) {
    const load = useLoad(() => api.get<T>(name, {}, { quiet: true }));
    usePoll(() => document.hidden || load.reload(), 5000);
    return load;
}

export function LoggedInUsers() {
    const load = useCurrent<{ users: { user: string; domain: string; logins: number }[] }>("loggedinusers");
    const addressOf = ({ user, domain }: { user: string; domain: string }) => `${user}@${domain}`;
    return (
        <Page
            title="Logged-in users"
            intro="A changed password ends all logins. In WebMail they are shown a while longer."
        >
            <Loaded load={load}>
                {({ users }) => (
                    <List
                        label="Users"
                        rows={users}
                        keyOf={addressOf}
                        textOf={addressOf}
                        columns={[
                            { title: "User", cell: addressOf },
                            { title: "Logins", cell: (row) => row.logins, width: "100px", right: true },
                        ]}
                        empty={
                            <Empty
                                icon="user"
                                title="Nobody is logged in"
                                text="Users appear here while a mail program or WebMail has their mailbox open."
                            />
                        }
                    />
                )}
            </Loaded>
        </Page>
    );
}

export function BlockedAddresses() {
    const load = useCurrent<{ ips: { ip: string; blockedTimeMins: number }[] }>("blockedips");
    async function release(ips: string[]) {
        const { releasedCount } = await api.post<{ releasedCount: number }>("blockedipsdelete", { ips: ips.join() });
        await load.reload();
        tell(`${counted(releasedCount, "address", "addresses")} released.`);
    }
    return (
        <Page
            title="Blocked addresses"
            actions={
                <Button
                    label="Download"
                    icon="download"
                    disabled={!load.data?.ips.length}
                    onClick={() => download("blockedipsdownload", "blocked-addresses.txt")}
                />
            }
        >
            <Loaded load={load}>
                {({ ips }) => (
                    <List
                        label="Addresses"
                        rows={ips}
                        keyOf={(row) => row.ip}
                        textOf={(row) => row.ip}
                        columns={[
                            { title: "IP address", cell: (row) => row.ip },
                            {
                                title: "Still blocked for",
                                cell: (row) => counted(row.blockedTimeMins, "minute"),
                                width: "150px",
                                right: true,
                            },
                        ]}
                        actions={(rows) => (
                            <Button label="Release" onClick={() => release(rows.map((row) => row.ip))} />
                        )}
                        empty={
                            <Empty
                                icon="shield"
                                title="No address is blocked"
                                text="Anti-hammering blocks an address for a while after too many failed logins."
                            >
                                <a class="button" href="/general?tab=anti-hammering">
                                    Anti-hammering settings
                                </a>
                            </Empty>
                        }
                    />
                )}
            </Loaded>
        </Page>
    );
}
