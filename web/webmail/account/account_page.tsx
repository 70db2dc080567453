import type { ComponentType } from "preact";
import { Contacts, Groups } from "./address_book";
import { Files } from "./files";
import { BlockedSenders, Filters, JunkMail } from "./filters";
import { Options } from "./options";
import type { AccountPath } from "./pages";
import { Language, Password, PersonalInformation } from "./personal";
import { Retrievals } from "./retrievals";
import { AutoResponse, Signatures } from "./texts";
import { Users } from "./users";

const pages: Record<AccountPath, ComponentType> = {
    "/contacts": Contacts,
    "/contacts/groups": Groups,
    "/files": Files,
    "/settings/personal": PersonalInformation,
    "/settings/options": Options,
    "/settings/password": Password,
    "/settings/language": Language,
    "/settings/signatures": Signatures,
    "/settings/autoresponse": AutoResponse,
    "/settings/filters": Filters,
    "/settings/junk": JunkMail,
    "/settings/blocked": BlockedSenders,
    "/settings/retrievals": Retrievals,
    "/settings/users": Users,
};

export function AccountPage({ path }: { path: AccountPath }) {
    const Page = pages[path];
    return <Page />;
}
