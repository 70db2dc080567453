import type { IconName } from "../../common/icons";
import { type Choices, choice } from "../../common/kinds";
import { Store } from "../../common/store";
import { api } from "../api";
import { pathOf, sameName, titleOf } from "./folder_names";

export interface Folder {
    /** With those above it, and dots between. */
    name: string;
    displayName: string;
    tabCount: number;
    hasChildren: boolean;
    /** False for one that is only there because a folder lies below it. */
    real: boolean;
    canDelete: boolean;
    unreadMailCount: number;
    isSpecial: boolean;
    isInbox: boolean;
    isDrafts: boolean;
    isSent: boolean;
    isDeleted: boolean;
    isArchive: boolean;
    isJunk: boolean;
}

/** In the order of the tree. */
export const folders = new Store<Folder[]>([]);
/** Counts the times that mail may have changed. */
export const mailChanges = new Store(0);

export async function refreshFolders() {
    const reply = await api.get<{ folders: Folder[] | null }>("folders", {}, { quiet: true });
    folders.value = inOrder(reply.folders ?? []).map((folder) => ({ ...folder, displayName: titleOf(folder.name) }));
}

/** The special folders stay first. All others, and what is inside each, stand as the alphabet has them. */
function inOrder(all: Folder[]): Folder[] {
    const { compare } = new Intl.Collator();
    const special = all.filter(({ isSpecial }) => isSpecial);
    const places = all.map((folder) => {
        const levels = folder.name.split(".");
        const place = special.findIndex(({ name }) => sameName(name, levels[0]!));
        return { folder, levels, place: place < 0 ? special.length : place };
    });
    /** Where the two part. To the alphabet alone "Öl" comes before what is inside "Ol". */
    const compareLevels = (a: string[], b: string[]) => {
        const at = a.findIndex((name, level) => !sameName(name, b[level] ?? ""));
        return at < 0 ? -1 : compare(titleOf(a[at]!), titleOf(b[at] ?? ""));
    };
    return places.sort((a, b) => a.place - b.place || compareLevels(a.levels, b.levels)).map(({ folder }) => folder);
}

/** A failure shows in the message list, which asks at the same time. */
export async function refreshMail() {
    mailChanges.value += 1;
    await refreshFolders().catch(() => {});
}

export const findFolder = (name: string) => folders.value.find((folder) => sameName(folder.name, name));

const roleIcons = {
    isInbox: "inbox",
    isDrafts: "fileText",
    isSent: "send",
    isDeleted: "trash",
    isArchive: "archive",
    isJunk: "junk",
} as const;

export function iconOf(folder?: Folder): IconName {
    return Object.entries(roleIcons).find(([role]) => folder?.[role as keyof Folder])?.[1] ?? "folder";
}

export const folderChoices = (wanted = (folder: Folder) => folder.real): Choices<string> =>
    folders.value.filter(wanted).map(({ name }) => [name, pathOf(name)]);

export const folderKind = choice(folderChoices);
