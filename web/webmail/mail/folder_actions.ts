import { confirm } from "../../common/dialog";
import { type Table, formDialog } from "../../common/form";
import { choice, text } from "../../common/kinds";
import type { MenuItems } from "../../common/menu";
import { tell } from "../../common/messages";
import { navigate } from "../../common/router";
import { api } from "../api";
import { isBelow, nameFor, ownNameOf, parentOf, sameName, titleOf } from "./folder_names";
import { type Folder, folderChoices, folders, refreshMail } from "./folders";
import { lastView, mailAddress } from "./view";

const isWithin = (name: string, folder: string) => sameName(name, folder) || isBelow(name, folder);

function placeTable(moved?: string): Table<{ name: string; parent: string }> {
    const parents = folderChoices(({ name }) => !moved || !isWithin(name, moved));
    return [
        { key: "name", label: "Name", kind: text, required: true },
        { key: "parent", label: "Inside", kind: choice([["", "No other folder"], ...parents]) },
    ];
}

export async function makeFolder(parent = "") {
    await formDialog({
        title: "New folder",
        action: "Create",
        table: placeTable(),
        values: { name: "", parent },
        async save({ name, parent }) {
            await api.post("foldersnew", { newFolder: nameFor(name), parentFolder: parent });
            await refreshMail();
        },
    });
}

/** Keeps the mail page, or the way back to it, off a folder that has gone. */
function follow(gone: string, successor: (viewed: string) => string) {
    if (!isWithin(lastView.value.folder, gone)) return;
    lastView.value = { ...lastView.value, folder: successor(lastView.value.folder), page: 1, search: "", uid: 0 };
    if (location.pathname === "/mail") navigate(mailAddress(lastView.value), { replace: true, force: true });
}

async function renameFolder(old: string) {
    await formDialog({
        title: "Rename or move the folder",
        table: placeTable(old),
        values: { name: titleOf(old), parent: parentOf(old) },
        async save({ name, parent }) {
            if (name.trim() === titleOf(old) && parent === parentOf(old)) return;
            const { newFolder } = await api.post<{ newFolder: string }>("foldersrename", {
                originalFolder: ownNameOf(old),
                originalParentFolder: parentOf(old),
                newFolder: nameFor(name),
                parentFolder: parent,
            });
            follow(old, (viewed) => newFolder + viewed.slice(old.length));
            await refreshMail();
        },
    });
}

function fateOfMessages(folder: Folder): string {
    const bin = folders.value.find(({ isDeleted }) => isDeleted);
    return bin && bin.name !== folder.name ? `are moved to “${bin.displayName}”` : "are deleted for good";
}

async function deleteFolder(folder: Folder) {
    const text = `${folder.hasChildren ? "The folders inside it go with it. Their" : "Its"} messages ${fateOfMessages(folder)}.`;
    if (!(await confirm({ title: `Delete the folder “${folder.displayName}”?`, text, action: "Delete", danger: true })))
        return;
    await api.post("foldersdelete", { folder: folder.name });
    follow(folder.name, () => "Inbox");
    await refreshMail();
    tell("The folder is deleted.");
}

async function afterEmptying(folder: string, sentence: string) {
    if (sameName(lastView.value.folder, folder)) follow(folder, (viewed) => viewed);
    await refreshMail();
    tell(sentence);
}

async function emptyFolder(folder: Folder) {
    const text = `All its messages ${fateOfMessages(folder)}.`;
    if (!(await confirm({ title: `Empty “${folder.displayName}”?`, text, action: "Empty", danger: true }))) return;
    await api.post("foldersempty", { folder: folder.name });
    await afterEmptying(folder.name, "The folder is empty.");
}

async function moveAll({ name: folder, displayName }: Folder) {
    const others = folderChoices(({ name, real }) => real && name !== folder);
    const moved = await formDialog({
        title: `Move all messages of “${displayName}”`,
        action: "Move",
        table: [{ key: "destination", label: "To", kind: choice(others), required: true }],
        values: { destination: others[0]?.[0] ?? "" },
        save: (values) => api.post("foldermoveemails", { folder, ...values }),
    });
    if (moved) await afterEmptying(folder, `Moved to “${titleOf(moved.destination)}”.`);
}

export function folderMenu(folder: Folder): MenuItems {
    const markAllRead = () => api.post("foldersread", { folder: folder.name }).then(refreshMail);
    return [
        folder.real && { label: "Mark all as read", icon: "mailOpen", run: markAllRead },
        folder.real && { label: "Move all messages…", icon: "folderMove", run: () => moveAll(folder) },
        "-",
        { label: "New folder inside…", icon: "folderAdd", run: () => makeFolder(folder.name) },
        folder.canDelete &&
            folder.real && { label: "Rename or move…", icon: "edit", run: () => renameFolder(folder.name) },
        "-",
        folder.real && { label: "Empty folder…", icon: "trash", danger: true, run: () => emptyFolder(folder) },
        folder.canDelete && { label: "Delete folder…", icon: "close", danger: true, run: () => deleteFolder(folder) },
    ];
}
