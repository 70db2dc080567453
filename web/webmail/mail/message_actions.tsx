import type { Fields } from "../../common/api";
import { Button } from "../../common/controls";
import { confirm } from "../../common/dialog";
import { counted } from "../../common/format";
import { MenuButton } from "../../common/menu";
import { tell } from "../../common/messages";
import { api } from "../api";
import { ownNameOf, parentOf, sameName, titleOf } from "./folder_names";
import { findFolder, folders, iconOf, refreshMail } from "./folders";
import type { Listing } from "./view";

/** What can be done with messages of a listed folder. */
export class MessageActions {
    readonly folder: string;

    /** `onDone` learns which messages have left the folder or were marked. */
    constructor(
        readonly listing: Listing,
        private readonly onDone: (uids: number[], change: "deleted" | "moved" | "read" | "unread") => void,
    ) {
        this.folder = listing.params.folder;
    }

    async mark(uids: number[], as: "read" | "unread") {
        await this.post(`folder${as}`, uids);
        this.onDone(uids, as);
        refreshMail();
    }

    async move(uids: number[], target: string) {
        const missing = !findFolder(target)?.real; // as the archive is, until it is first used
        if (missing)
            await api
                .post("foldersnew", { parentFolder: parentOf(target), newFolder: ownNameOf(target) })
                .catch(() => {});
        await this.post("foldermove", uids, { folder: target });
        this.gone(uids, "moved", ` to “${titleOf(target)}”`);
    }

    async delete(uids: number[]) {
        if (this.listing.isDeletedFolder || !this.listing.useDeletedFolder) {
            const title = `Delete ${uids.length === 1 ? "this message" : counted(uids.length, "message")} for good?`;
            if (!(await confirm({ title, text: "This cannot be undone.", action: "Delete", danger: true }))) return;
        }
        await this.post("folderdelete", uids);
        this.gone(uids, "deleted");
    }

    /** Other tabs look at other folders in the same session, so the address says where these messages lie. */
    private post(name: string, uids: number[], fields: Fields = {}) {
        return api.post(name, { ...fields, uids: uids.join() }, { folder: this.folder });
    }

    private gone(uids: number[], how: "deleted" | "moved", where = "") {
        this.onDone(uids, how);
        tell(`${uids.length === 1 ? "Message" : counted(uids.length, "message")} ${how}${where}.`);
        refreshMail();
    }
}

export function ActionButtons({ actions, uids, read }: { actions: MessageActions; uids: number[]; read: boolean }) {
    const { archiveFolder, junkFolder } = actions.listing;
    const elsewhere = (name: string) => !!name && !sameName(name, actions.folder);
    const targets = () =>
        folders.value.map((folder) => ({
            label: folder.displayName,
            icon: iconOf(folder),
            depth: folder.tabCount,
            disabled: !folder.real || !elsewhere(folder.name),
            run: () => actions.move(uids, folder.name),
        }));
    return (
        <>
            {elsewhere(archiveFolder) && (
                <Button label="Archive" icon="archive" iconOnly onClick={() => actions.move(uids, archiveFolder)} />
            )}
            {elsewhere(junkFolder) && (
                <Button label="Junk" icon="junk" iconOnly onClick={() => actions.move(uids, junkFolder)} />
            )}
            <Button label="Delete" icon="trash" iconOnly onClick={() => actions.delete(uids)} />
            <MenuButton label="Move to" icon="folderMove" iconOnly items={targets} />
            <Button
                label={read ? "Mark as unread" : "Mark as read"}
                icon={read ? "mail" : "mailOpen"}
                iconOnly
                onClick={() => actions.mark(uids, read ? "unread" : "read")}
            />
        </>
    );
}
