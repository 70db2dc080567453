import { useState } from "preact/hooks";
import { Button } from "../../common/controls";
import { classes, formatNumber } from "../../common/format";
import { Icon } from "../../common/icons";
import { MenuButton } from "../../common/menu";
import { attempt } from "../../common/messages";
import { NavLink } from "../../common/shell";
import { Store, useStore } from "../../common/store";
import { folderMenu, makeFolder } from "./folder_actions";
import { isBelow, sameName } from "./folder_names";
import { type Folder, findFolder, folders, iconOf } from "./folders";
import { lastView, mailAddress } from "./view";

/** While messages are dragged: what moves them to a folder. */
export const dragged = new Store<((folder: string) => Promise<unknown>) | undefined>(undefined);

const folded = new Store<string[]>([]);

export function FolderTree({ inMail }: { inMail: boolean }) {
    const closed = useStore(folded);
    const viewed = useStore(lastView).folder;
    const shown = useStore(folders).filter(({ name }) => !closed.some((parent) => isBelow(name, parent)));
    const isOwn = ({ name }: Folder) => !findFolder(name.split(".")[0]!)?.isSpecial;
    const draw = (folder: Folder) => (
        <Branch
            key={folder.name}
            folder={folder}
            current={inMail && sameName(folder.name, viewed)}
            open={!closed.includes(folder.name)}
        />
    );
    return (
        <div class="folder-tree">
            <ul>{shown.filter((folder) => !isOwn(folder)).map(draw)}</ul>
            <div class="nav-heading">
                Folders
                <Button label="New folder" icon="add" iconOnly onClick={() => void makeFolder()} />
            </div>
            <ul>{shown.filter(isOwn).map(draw)}</ul>
        </div>
    );
}

function Branch({ folder, current, open }: { folder: Folder; current: boolean; open: boolean }) {
    const { name, displayName, unreadMailCount: unread } = folder;
    const [target, setTarget] = useState(false);
    function drag(event: DragEvent) {
        const move = dragged.value;
        if (!move || current || !folder.real) return;
        event.preventDefault();
        setTarget(event.type === "dragover" || event.type === "dragenter");
        if (event.type === "drop") attempt(() => move(name));
    }
    const fold = () => (folded.value = open ? [...folded.value, name] : folded.value.filter((other) => other !== name));
    return (
        <li
            class={classes("branch", target && "target")}
            style={{ "--depth": folder.tabCount }}
            onDragEnter={drag}
            onDragOver={drag}
            onDragLeave={drag}
            onDrop={drag}
        >
            {folder.hasChildren && (
                <button
                    type="button"
                    class="fold"
                    aria-label={`Folders inside ${displayName}`}
                    aria-expanded={open}
                    onClick={fold}
                >
                    <Icon name={open ? "chevronDown" : "chevronRight"} />
                </button>
            )}
            {folder.real ? (
                <NavLink
                    href={mailAddress({ folder: name })}
                    icon={iconOf(folder)}
                    label={displayName}
                    current={current}
                >
                    {unread > 0 && (
                        <span class="unread-count">
                            {formatNumber(unread)}
                            <span class="unseen"> unread</span>
                        </span>
                    )}
                </NavLink>
            ) : (
                <span class="nav-link">
                    <Icon name="folder" />
                    <span class="nav-label">{displayName}</span>
                </span>
            )}
            <MenuButton label={`Options of ${displayName}`} icon="more" iconOnly items={() => folderMenu(folder)} />
        </li>
    );
}
