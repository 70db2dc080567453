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
    folders.value = (reply.folders ?? []).map((folder) => ({ ...folder, displayName: titleOf(folder.name) }));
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
