import { useState } from "preact/hooks";
import { Button, Empty } from "../../common/controls";
import { Dialog, openDialog } from "../../common/dialog";
import { List } from "../../common/list";
import { Loaded, useLoad } from "../../common/load";
import { api, keptStore } from "../api";
import { known, learn } from "./known";

/** The domain whose accounts were last looked at. */
export const lastDomain = keptStore("domain", "");

const findDomain = (name?: string | null) =>
    known.domains.find((domain) => domain.toLowerCase() === name?.toLowerCase());
/** The one of a server with this name, which may be that of its host. */
export const domainOfServer = (name: string) => findDomain(name) ?? findDomain(name.slice(name.indexOf(".") + 1));

/** The wished domain if there is one of that name, else the last, the server's own or the first. Empty when there is none. */
export async function settleDomain(wished?: string | null): Promise<string> {
    await learn("domains");
    const found =
        findDomain(wished) ??
        findDomain(lastDomain.value) ??
        domainOfServer((await api.get<{ primaryDomain: string }>("general")).primaryDomain);
    return (lastDomain.value = found ?? known.domains[0] ?? "");
}

export function DomainSelect({ value, onChange }: { value: string; onChange: (domain: string) => void }) {
    return (
        <select
            class="domain-select"
            aria-label="Domain"
            value={value}
            onChange={(event) => onChange(event.currentTarget.value)}
        >
            {known.domains.map((domain) => (
                <option>{domain}</option>
            ))}
        </select>
    );
}

interface Wish {
    one?: boolean;
    /** Only of this domain; the answer then has their bare names. */
    domain?: string;
}

/** Answers the addresses of the users that the person picks. */
export const pickUsers = (wish: Wish = {}) => openDialog<string[]>((close) => <UserPicker {...wish} close={close} />);

function UserPicker({ one, domain: fixed, close }: Wish & { close: (users?: string[]) => void }) {
    const [wished, setWished] = useState<string>();
    const [selected, setSelected] = useState<ReadonlySet<string>>(new Set());
    const load = useLoad(async () => {
        const domain = fixed ?? (await settleDomain(wished));
        const { users } = await api.get<{ users: string[] }>("accounts/users", { domain });
        return { domain, users: fixed === undefined ? users.map((user) => `${user}@${domain}`) : users };
    }, [wished]);
    return (
        <Dialog
            title={one ? "Choose a user" : "Add existing users"}
            wide
            onCancel={close}
            buttons={
                <>
                    <Button label="Cancel" onClick={() => close()} />
                    {!one && (
                        <Button
                            label="Add"
                            look="primary"
                            disabled={selected.size === 0}
                            onClick={() => close([...selected])}
                        />
                    )}
                </>
            }
        >
            <Loaded load={load}>
                {({ domain, users }) => (
                    <List
                        label="Users"
                        rows={users}
                        keyOf={String}
                        textOf={String}
                        columns={[{ title: "User", cell: String }]}
                        tools={fixed === undefined && domain && <DomainSelect value={domain} onChange={setWished} />}
                        onOpen={one ? (user) => close([user]) : undefined}
                        selection={one ? undefined : [selected, setSelected]}
                        empty={
                            <Empty icon="user" title="No users" text="There are no existing users to choose from." />
                        }
                    />
                )}
            </Loaded>
        </Dialog>
    );
}
