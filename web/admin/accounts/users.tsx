import { useMemo } from "preact/hooks";
import { Problem } from "../../common/api";
import { Button } from "../../common/controls";
import { formDialog } from "../../common/form";
import { choice, named, word } from "../../common/kinds";
import { MenuButton } from "../../common/menu";
import { tell } from "../../common/messages";
import { type People, usePeople } from "../../common/people";
import { navigate } from "../../common/router";
import { api } from "../api";
import { domainChoice, firstDomain, groupChoice, known, learn } from "../forms/known";
import { field, needed, rows } from "../forms/rows";
import {
    AccountList,
    AccountsButton,
    askAboutFiles,
    stateColumn,
    useChoiceInAddress,
    useDomainListing,
} from "./account_list";
import { type Account, type Sort, editorOf, namesOf, storeAccounts } from "./accounts";
import { exportUsers, importUsers } from "./users_csv";

export const userSort: Sort = {
    path: "/users",
    title: "Users",
    noun: "user",
    icon: "user",
    purpose: "A user is a mailbox with a password. Add one, or import many from a CSV file.",
};

interface Target {
    targetDomain: string;
    targetGroup: string;
}

const moveTable = rows<Target>(
    field("targetDomain", "To the domain", domainChoice),
    field(
        "targetGroup",
        "To the group",
        choice(() => [["", "Keep their groups"], ...named(known.groups)]),
    ),
);

/** The server moves into one group at a time, so users who keep theirs go group by group. */
async function move(selected: Account[], domain: string, { targetDomain, targetGroup }: Target) {
    const groups = [...new Set(selected.map((user) => user.group))].filter(
        (group) => targetDomain !== domain || (targetGroup && targetGroup !== group),
    );
    if (groups.length === 0) throw new Problem("Choose another domain or another group.", ["targetDomain"]);
    for (const group of groups) {
        const names = namesOf(selected.filter((user) => user.group === group)).join();
        await storeAccounts("users/move", { names, domain, group, targetDomain, targetGroup: targetGroup || group });
    }
}

const cloneTable = rows<{ user: string; domain: string; group: string }>(
    needed(field("user", "Name of the new user", word)),
    field("domain", "Domain", domainChoice),
    field("group", "Group", groupChoice),
);

async function clone({ name, group = "" }: Account, domain: string) {
    const made = await formDialog({
        title: `Clone ${name}@${domain}`,
        text: "The new user gets the same password, settings and email, but no aliases.",
        action: "Clone",
        table: cloneTable,
        values: { user: "", domain: firstDomain(domain), group },
        save: (values) => storeAccounts("user/clone", { ...values, sourceUser: name, sourceDomain: domain }),
    });
    if (!made) return;
    tell("The user is cloned.");
    navigate(editorOf(userSort, { name: made.user, domain: made.domain }), { force: true });
}

export function Users({ query }: { query: URLSearchParams }) {
    const [group, setGroup] = useChoiceInAddress(query, "group");
    async function list(domain: string) {
        await learn("groups", "domainsForAccounts");
        const reply = await api.get<{ users: Account[]; canAddUser: boolean }>("users", {
            domain,
            group: group || undefined,
        });
        return { rows: reply.users, canAdd: reply.canAddUser };
    }
    const { load, domain, select } = useDomainListing(query, list, [group]);
    const people = usePeople(load.data, domain ? [domain] : [], (domain, after) =>
        api.get<People>("users/people", { domain, after }, { quiet: true }),
    );
    const data = useMemo(() => {
        const personOf = ({ name }: Account) => people.get(`${name}@${domain}`);
        return load.data && { ...load.data, rows: load.data.rows.map((row) => ({ ...row, person: personOf(row) })) };
    }, [load.data, people]);
    return (
        <AccountList
            sort={userSort}
            load={{ ...load, data }}
            columns={[
                { title: "Name", cell: (user) => user.person, minor: true },
                { title: "Group", cell: (user) => user.group, width: "20%", minor: true },
                stateColumn,
            ]}
            pageActions={
                <MenuButton
                    label="Import / export"

                    disabled={!domain}
                    items={() => [
                        { label: "Import users…", icon: "upload", run: () => importUsers(domain, load.reload) },
                        { label: "Export all users…", icon: "download", run: exportUsers },
                    ]}
                />
            }
            tools={
                <>
                    {select}
                    {known.groups.length > 1 && (
                        <select
                            class="domain-select"
                            aria-label="Group"
                            value={group}
                            onChange={(event) => setGroup(event.currentTarget.value)}
                        >
                            <option value="">All groups</option>
                            {known.groups.map((name) => (
                                <option>{name}</option>
                            ))}
                        </select>
                    )}
                </>
            }
            actions={(selected) => (
                <>
                    {selected.length === 1 && (
                        <Button label="Clone" icon="copy" onClick={() => void clone(selected[0]!, domain)} />
                    )}
                    <AccountsButton
                        action="Move"
                        sort={userSort}
                        selected={selected}
                        text="In another domain a user has another address, and keeps all email."
                        table={moveTable}
                        values={{ targetDomain: firstDomain(domain), targetGroup: "" }}
                        run={(answers) => move(selected, domain, answers)}
                        reload={load.reload}
                    />
                    <AccountsButton
                        action="Delete"
                        sort={userSort}
                        selected={selected}
                        text="Email for a deleted user is refused, also at the aliases. This cannot be undone."
                        {...askAboutFiles}
                        run={(answers) =>
                            storeAccounts("users/delete", { ...answers, domain, names: namesOf(selected).join() })
                        }
                        reload={load.reload}
                    />
                </>
            )}
        />
    );
}
