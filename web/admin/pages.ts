import type { ComponentType } from "preact";
import type { IconName } from "../common/icons";
import { AddressBook, AddressBooks } from "./accounts/address_books";
import { Domain, Domains } from "./accounts/domains";
import { Group, Groups } from "./accounts/groups";
import { MailingList, MailingLists } from "./accounts/mailing_lists";
import { User } from "./accounts/user";
import { Users } from "./accounts/users";
import { Antivirus } from "./filtering/antivirus";
import { ContentRules } from "./filtering/content_rules";
import { AntiSpam } from "./filtering/spam";
import { FirstSteps } from "./first_steps";
import { Certificates } from "./server/certificates";
import { General } from "./server/general";
import { Logging } from "./server/logging";
import { MessageTexts } from "./server/message_texts";
import { Ldap } from "./services/ldap";
import { Imap4, Pop3, RemoteAdmin } from "./services/listening";
import { OutgoingMail } from "./services/outgoing";
import { Retrievals } from "./services/retrievals";
import { Smtp } from "./services/smtp";
import { WebMail } from "./services/web_mail";
import { BlockedAddresses, LoggedInUsers } from "./status/clients";
import { Overview } from "./status/overview";
import { Backup, Restore } from "./tools/backup";
import { Diagnostics, LookUps } from "./tools/checks";
import { AccountLogs, ServerLogs } from "./tools/logs";
import { Cleanup, Transfers } from "./tools/maintenance";

export type PageComponent = ComponentType<{ query: URLSearchParams }>;

interface Entry {
    path: string;
    label: string;
    Page: PageComponent;
    /** The form of one record of the list, at the path with "/edit". */
    Editor?: PageComponent;
    /** Its key in the server's status. */
    state?: string;
}

// prettier-ignore
export const subjects: { label: string; icon: IconName; pages: Entry[] }[] = [
    { label: "Status", icon: "pulse", pages: [
        { path: "/",                label: "Overview",             Page: Overview },
        { path: "/sessions",        label: "Logged-in users",      Page: LoggedInUsers },
        { path: "/blocked",         label: "Blocked addresses",    Page: BlockedAddresses },
    ] },
    { label: "Accounts", icon: "users", pages: [
        { path: "/domains",         label: "Domains",              Page: Domains,      Editor: Domain,      state: "domains" },
        { path: "/users",           label: "Users",                Page: Users,        Editor: User,        state: "users" },
        { path: "/groups",          label: "Groups",               Page: Groups,       Editor: Group,       state: "groups" },
        { path: "/lists",           label: "Mailing lists",        Page: MailingLists, Editor: MailingList, state: "mailingLists" },
        { path: "/books",           label: "Address books",        Page: AddressBooks, Editor: AddressBook, state: "sharedAddressBooks" },
    ] },
    { label: "Services", icon: "mail", pages: [
        { path: "/smtp",            label: "SMTP",                 Page: Smtp,         state: "smtp" },
        { path: "/pop3",            label: "POP3",                 Page: Pop3,         state: "pop3" },
        { path: "/imap4",           label: "IMAP4",                Page: Imap4,        state: "imap4" },
        { path: "/webmail",         label: "WebMail",              Page: WebMail,      state: "webmail" },
        { path: "/ldap",            label: "LDAP",                 Page: Ldap,         state: "ldap" },
        { path: "/remote-admin",    label: "Remote Admin",         Page: RemoteAdmin,  state: "remoteAdmin" },
        { path: "/outgoing",        label: "Outgoing email",       Page: OutgoingMail, state: "outMail" },
        { path: "/retrievals",      label: "POP3 retrievals",      Page: Retrievals,   state: "pop3Retr" },
    ] },
    { label: "Filtering", icon: "shield", pages: [
        { path: "/spam",            label: "Anti-spam",            Page: AntiSpam,     state: "spam" },
        { path: "/rules",           label: "Content rules",        Page: ContentRules, state: "content" },
        { path: "/antivirus",       label: "Virus scanners",       Page: Antivirus,    state: "antivirus" },
    ] },
    { label: "Server", icon: "server", pages: [
        { path: "/general",         label: "General",              Page: General },
        { path: "/logging",         label: "Logging",              Page: Logging },
        { path: "/messages",        label: "Message texts",        Page: MessageTexts },
        { path: "/certificates",    label: "Certificates",         Page: Certificates },
    ] },
    { label: "Logs", icon: "fileText", pages: [
        { path: "/logs",            label: "Server logs",          Page: ServerLogs },
        { path: "/account-logs",    label: "Account logs",         Page: AccountLogs },
    ] },
    { label: "Tools", icon: "tool", pages: [
        { path: "/diagnostics",     label: "Diagnostics",          Page: Diagnostics },
        { path: "/look-ups",        label: "Look-ups",             Page: LookUps },
        { path: "/backup",          label: "Backup",               Page: Backup },
        { path: "/restore",         label: "Restore",              Page: Restore },
        { path: "/cleanup",         label: "Cleanup",              Page: Cleanup },
        { path: "/transfers",       label: "Transfers",            Page: Transfers },
    ] },
];

const entries = () => subjects.flatMap(({ pages }) => pages);

export function pageAt(path: string): PageComponent | undefined {
    if (path === "/first-steps") return FirstSteps;
    return (
        entries().find((entry) => entry.path === path)?.Page ??
        entries().find((entry) => `${entry.path}/edit` === path)?.Editor
    );
}
