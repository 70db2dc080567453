import { Button } from "../../common/controls";
import { address, choice, toggle, word } from "../../common/kinds";
import { useLoad } from "../../common/load";
import type { Records } from "../../records";
import { api } from "../api";
import { domainName, either, filePath, lines, ownDomain, pickable, ticks } from "../forms/kinds";
import { groupChoice, known } from "../forms/known";
import { depending } from "../forms/record_context";
import type { Tabs } from "../forms/record_page";
import { field, flag, is, needed, optional, rows, section, switched, when } from "../forms/rows";
import { asJsonText } from "../forms/transport";
import { pickUsers } from "../forms/user_picker";
import { accountEditor } from "./account_form";
import { AccountList, AccountsButton, askAboutFiles } from "./account_list";
import { type Account, type Sort, namesOf, storeAccounts } from "./accounts";

const sort: Sort = {
    path: "/domains",
    title: "Domains",
    noun: "domain",
    icon: "globe",
    purpose: "Add the domain for which this server takes email: what stands after the “@”.",
};

export function Domains() {
    const load = useLoad(async () => ({ rows: (await api.get<{ domains: Account[] }>("domains")).domains }));
    return (
        <AccountList
            sort={sort}
            load={load}
            actions={(selected) => (
                <AccountsButton
                    action="Delete"
                    sort={sort}
                    selected={selected}
                    text="All users and mailing lists in it are deleted too. This cannot be undone."
                    {...askAboutFiles}
                    run={(answers) => storeAccounts("domains/delete", { ...answers, names: namesOf(selected) })}
                    reload={load.reload}
                />
            )}
        />
    );
}

type DomainRecord = Records["domain"];

const ownUser = depending(({ originalDomain: domain }: DomainRecord) =>
    pickable("Choose…", async () => (await pickUsers({ one: true, domain }))?.[0]),
);
const ownUsers = depending(({ originalDomain: domain }: DomainRecord) =>
    asJsonText(
        lines({
            placeholder: "One user of this domain to a line",
            tools: (add) => (
                <Button
                    label="Add existing…"
                    icon="user"
                    look="quiet"
                    onClick={() => void pickUsers({ domain }).then(add)}
                />
            ),
        }),
    ),
);
const otherDomains = depending(({ originalDomain }: DomainRecord) =>
    asJsonText(ticks(() => known.domains.filter((name) => name !== originalDomain), "There is no other domain.")),
);

const opposite = { ...toggle, read: (on: boolean) => !on, write: (on: boolean) => !on };

const standard = is<DomainRecord, "mode">("mode", "standard");

const tabs: Tabs<DomainRecord> = {
    Domain: rows(
        section("Domain", "Its MX record in DNS must name this server."),
        needed(field("domain", "Domain name", domainName)),
        flag("isEnabled", "Enable this domain"),
        field(
            "mode",
            "Kind",
            choice([
                ["standard", "Standard: it has users and mailing lists here"],
                ["alias", "Alias: its addresses are converted to others"],
                ["backup", "Backup: email is held for another server"],
            ]),
        ),
        when(
            standard,
            section("Unknown addresses", "Email for them is refused, unless one of these is on."),
            switched(
                flag("useCatchallUser", "Deliver it to a catch-all account"),
                field("catchallUser", "User or mailing list", ownUser, "Its name, without the domain."),
            ),
            field("doNotRelay", "Send it on to another server", opposite, "For a domain that has users elsewhere too."),
        ),
        when(
            is("mode", "alias"),
            section("Conversion"),
            field(
                "useConvertDomain",
                "Email goes to",
                either("The same name in another domain", "One address, whatever the name"),
            ),
            when("useConvertDomain", field("convertDomain", "That domain", ownDomain)),
            when(is("useConvertDomain", false), field("convertAddress", "That address", address)),
        ),
        when(
            is("mode", "backup"),
            section("Backup", "Email is sent on by the outgoing route, or a static one."),
            switched(
                flag("useBackupAllowUsers", "Accept email only for listed users"),
                field("backupAllowUsersFile", "File that lists them", filePath, "One name to a line."),
            ),
        ),
    ),
    Limits: when(
        standard,
        section("Limits"),
        optional("useMaxUsers", "maxUsers", "Maximum users", "users"),
        optional("useMaxMailingLists", "maxMailingLists", "Maximum mailing lists", "lists"),
        optional("useMaxAliasesPerUser", "maxAliasesPerUser", "Maximum aliases per user", "aliases"),
        section("Storage"),
        field(
            "domainDir",
            "Directories for new accounts",
            word,
            "With semicolons between them. Left empty for a new domain, the server chooses one.",
        ),
    ),
    Administrators: when(
        standard,
        section("Domain administrators", "They add, change and delete the domain’s users in WebMail."),
        flag("useDomainAdmins", "Enable domain administrators"),
        when(
            "useDomainAdmins",
            field("domainAdmins", "Administrators", ownUsers),
            optional(
                "useDomainAdminPutInGroup",
                "domainAdminPutInGroup",
                "Put their new users in a group",
                groupChoice,
            ),
            switched(
                flag("useMultiDomainAdmin", "They administer further domains"),
                field("multiDomainAdmin", "Further domains", otherDomains),
            ),
        ),
    ),
};

export const Domain = accountEditor({
    sort,
    record: ["domain", "domain", "domain", "originalDomain"],
    tabs,
    needs: ["domains", "groups"],
});
