import { Api, patience } from "../common/api";
import { errors } from "./errors";

/** They go through every message of a folder. */
const longWork = ["foldersempty", "foldersdelete", "foldermoveemails"];
export const api = new Api("webmail.session", errors, (name, isPost, { searchText }) =>
    isPost ? longWork.includes(name) : !!searchText,
);

// What several pages get from the server. It sends null for every empty list.

export interface Address {
    name: string;
    address: string;
}

export interface Attachment {
    name: string;
    index: number;
    sizeBytes: number;
    isAttachedMail: boolean;
    /** Shows it as a picture in the text that is being written. */
    link?: string;
}

/** Who is logged in, and which account pages are theirs. */
export interface Navbar {
    displayName: string;
    firstName: string;
    surname: string;
    canEditAddressBook: boolean;
    canEditFileStore: boolean;
    canEditAutoResponse: boolean;
    canEditFilters: boolean;
    canEditPop3Retrievals: boolean;
    canEditPassword: boolean;
    canEditUsers: boolean;
}

export interface Contact {
    displayName: string;
    fullName: string;
    emailAddress: string;
}

export interface Group {
    displayName: string;
    description: string;
    contacts: string[] | null;
}

export interface AddressBook {
    canAddContact: boolean;
    canAddGroup: boolean;
    contacts: Contact[] | null;
    groups: Group[] | null;
}

export interface StoredFile {
    name: string;
    unixTime: number;
    sizeKb: number;
}

/** Contacts or files by their names, which may hold commas: each on a line of its own. */
export const namesField = (names: string[]) => names.map((name) => `${name}\n`).join("");

export const fetchStoredFiles = async () => (await api.get<{ files: StoredFile[] | null }>("filestore")).files ?? [];

/** The folder that the pages lie in may be published by another web server, and then names the API's host. */
export async function findApi() {
    const config = await fetch("/assets/config.json", { cache: "no-cache", signal: AbortSignal.timeout(patience) })
        .then((reply) => reply.json())
        .catch(() => ({}));
    if (!config.apiHost) return;
    api.origin = `${location.protocol}//${config.apiHost}:${location.protocol === "https:" ? config.apiPortSSL : config.apiPort}`;
}
