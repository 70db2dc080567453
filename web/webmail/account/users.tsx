import { useMemo } from "preact/hooks";
import { Problem } from "../../common/api";
import { Badge, Button, Empty } from "../../common/controls";
import { DeleteButton } from "../../common/delete_button";
import { type Table, formDialog } from "../../common/form";
import { choice, named, newPassword, separated, toggle, word } from "../../common/kinds";
import { List } from "../../common/list";
import { Loaded, useLoad } from "../../common/load";
import {
    type Person,
    detailFields,
    displayNameField,
    loadCountries,
    nameFields,
    repeats,
} from "../../common/person_fields";
import { type People, usePeople } from "../../common/people";
import { Page } from "../../common/shell";
import { api } from "../api";
import { forwardingRows } from "./forwarding_fields";
import { PersonCell } from "./person_cell";

interface Entry {
    emailAddress: string;
    domain: string;
    enabled: boolean;
    isAdmin: boolean;
    isSelf: boolean;
}

type User = Person &
    Record<"username" | "domain" | "password" | "confirmPassword" | "aliasAddresses" | "redirectionAddresses", string> &
    Record<
        | "enabled"
        | "isAdmin"
        | "canEditUser"
        | "canAddUser"
        | "canEditRedirections"
        | "useRedirection"
        | "useStillDeliver"
        | "cycleAddresses",
        boolean
    >;

const notAdmin = (user: User) => !user.isAdmin;

// prettier-ignore
const tableFor = (domains: string[]): Table<User> => [
    { key: "username", label: "User name", kind: word, required: true, half: true, enabled: notAdmin },
    { key: "domain", label: "Domain", kind: choice(named(domains)), half: true, enabled: notAdmin },
    { key: "password", label: "Password", kind: newPassword, required: true, half: true },
    { key: "confirmPassword", label: "Password again", kind: newPassword, half: true, check: repeats("password", "confirmPassword") },
    ...nameFields,
    { key: "aliasAddresses", label: "Aliases", kind: separated(","), hint: "Further addresses that reach this user, one to a line." },
    { key: "enabled", label: "May log in and receive mail", kind: toggle, enabled: notAdmin },
    ...forwardingRows<User>("redirectionAddresses", ",", "cycleAddresses"),
    { heading: "Details" },
    displayNameField,
    ...detailFields,
];

async function openUser(address?: string) {
    const user = await api.get<User & { domains: string[] | null }>("user", { user: address });
    if (address ? user.canEditUser : user.canAddUser) return user;
    throw new Problem(address ? "This user is no longer there." : "Your domains have no room for another user.");
}

export function Users() {
    const load = useLoad(() => api.get<{ canAddUser: boolean; users: Entry[] | null }>("domainadmin"));
    const people = usePeople(load.data, [...new Set(load.data?.users?.map(({ domain }) => domain))], (domain, after) =>
        api.get<People>("domainadminpeople", { domain, after }, { quiet: true }),
    );
    const rows = useMemo(
        () => load.data?.users?.map((user) => ({ ...user, name: people.get(user.emailAddress) ?? "" })) ?? [],
        [load.data, people],
    );
    async function edit(address?: string) {
        await loadCountries(api);
        const { domains, ...values } = await openUser(address);
        const save = (user: User, changes: Partial<User>) =>
            api.post("user", address ? { ...changes } : user, { user: address }).then(load.reload);
        const reload = address ? () => openUser(address) : undefined;
        const table = tableFor(domains ?? []);
        formDialog({ title: address ?? "New user", wide: true, table, values, save, load: reload });
    }
    return (
        <Page
            title="Users"
            actions={
                <Button
                    label="New user"
                    icon="add"
                    look="primary"
                    disabled={!load.data?.canAddUser}
                    onClick={() => edit()}
                />
            }
        >
            <Loaded load={load}>
                {({ canAddUser }) => (
                    <>
                        {!canAddUser && <p class="hint">Your domains have no room for another user.</p>}
                        <List
                            label="Users"
                            rows={rows}
                            keyOf={(user) => user.emailAddress}
                            textOf={(user) => `${user.emailAddress} ${user.name}`}
                            onOpen={(user) => edit(user.emailAddress)}
                            columns={[
                                {
                                    title: "Address",
                                    cell: (user) => <PersonCell name="" address={user.emailAddress} />,
                                },
                                { title: "Name", minor: true, cell: (user) => user.name },
                                {
                                    title: "Role",
                                    minor: true,
                                    width: "220px",
                                    cell: (user) =>
                                        (user.isAdmin ? "Administrator" : "User") + (user.isSelf ? " (you)" : ""),
                                },
                                {
                                    title: "State",
                                    width: "90px",
                                    cell: (user) =>
                                        user.enabled ? <Badge tone="success">Active</Badge> : <Badge>Off</Badge>,
                                },
                            ]}
                            actions={(selected) => {
                                if (selected.some((user) => user.isAdmin))
                                    return <span class="hint">Administrators cannot be deleted.</span>;
                                const names = selected.map((user) => user.emailAddress);
                                return (
                                    <DeleteButton
                                        noun="user"
                                        names={names}
                                        warning="All their mail is deleted too. This cannot be undone."
                                        reload={load.reload}
                                        remove={() => api.post("domainadmindelete", { emailAddresses: names.join() })}
                                    />
                                );
                            }}
                            empty={<Empty icon="users" title="No users" text="Add the first one." />}
                        />
                    </>
                )}
            </Loaded>
        </Page>
    );
}
