import { useState } from "preact/hooks";
import { sentenceOf } from "../../common/api";
import { Button, Empty, Notice } from "../../common/controls";
import { Dialog, openDialog } from "../../common/dialog";
import { formatSize } from "../../common/format";
import { Icon } from "../../common/icons";
import { List } from "../../common/list";
import { Loaded, useLoad } from "../../common/load";
import { api } from "../api";

export interface PathWish {
    folder?: boolean;
    /** Only files whose names end in this. */
    ending?: string;
    /** The file is to be made: a folder is chosen, and this name stands in it. */
    newFile?: () => string;
}

interface Listing {
    path: string;
    parent: string;
    installDir: string;
    folders: string[];
    files: { name: string; size: number }[];
}

/** Lets the person walk through the server's folders, beginning near `start`. */
export function pickPath(wish: PathWish, start: string) {
    return openDialog<string>((close) => <PathPicker {...wish} start={start} close={close} />);
}

const within = (folder: string, name: string) => `${folder.replace(/\/$/, "")}/${name}`;

function PathPicker({
    folder,
    ending = "",
    newFile,
    start,
    close,
}: PathWish & { start: string; close: (path?: string) => void }) {
    const wantsFolder = folder || !!newFile;
    const list = (path: string) => api.get<Listing>("browse", { path, type: wantsFolder ? "folder" : "file" });
    const load = useLoad(() => list(folder ? start : start.replace(/[^\\/]*$/, "")).catch(() => list("")));
    const [typed, setTyped] = useState<string>();
    const [failure, setFailure] = useState("");
    async function go(path: string) {
        try {
            const listing = await list(path);
            load.change(() => listing);
            setTyped(undefined);
            setFailure("");
        } catch (error) {
            setFailure(sentenceOf(error));
        }
    }
    const here = load.data?.path ?? "";
    return (
        <Dialog
            title={wantsFolder ? "Choose a folder on the server" : "Choose a file on the server"}
            wide
            onCancel={close}
            onSubmit={() => go(typed ?? here)}
            buttons={
                <>
                    <Button label="Cancel" onClick={() => close()} />
                    {wantsFolder && (
                        <Button
                            label="Choose this folder"
                            look="primary"
                            disabled={!here}
                            onClick={() => close(within(here, newFile?.() ?? ""))}
                        />
                    )}
                </>
            }
        >
            <Loaded load={load}>
                {({ parent, installDir, folders, files }) => (
                    <div class="stack path-picker">
                        <div class="with-button">
                            <Button
                                label="Folder above"
                                icon="arrowUp"
                                iconOnly
                                disabled={!parent}
                                onClick={() => go(parent)}
                            />
                            <Button
                                label="The server’s own folder"
                                icon="server"
                                iconOnly
                                onClick={() => go(installDir)}
                            />
                            <input
                                type="text"
                                aria-label="Folder"
                                spellcheck={false}
                                value={typed ?? here}
                                onInput={(event) => setTyped(event.currentTarget.value)}
                            />
                        </div>
                        {failure && <Notice tone="danger">{failure}</Notice>}
                        <List<{ name: string; size?: number }>
                            key={here}
                            label="Names"
                            rows={[
                                ...folders.map((name) => ({ name })),
                                ...files.filter(({ name }) => name.toLowerCase().endsWith(ending)),
                            ]}
                            keyOf={(row) => row.name}
                            textOf={(row) => row.name}
                            onOpen={({ name, size }) => (size === undefined ? go : close)(within(here, name))}
                            columns={[
                                {
                                    title: "Name",
                                    cell: ({ name, size }) => (
                                        <span class="named">
                                            <Icon name={size === undefined ? "folder" : "file"} />
                                            <span class="cut">{name}</span>
                                        </span>
                                    ),
                                },
                                {
                                    title: "Size",
                                    cell: ({ size }) => size !== undefined && formatSize(size),
                                    width: "110px",
                                    right: true,
                                },
                            ]}
                            empty={
                                <Empty
                                    icon="folder"
                                    title={wantsFolder ? "No folders in here" : "Nothing to choose in here"}
                                />
                            }
                        />
                    </div>
                )}
            </Loaded>
        </Dialog>
    );
}
