import { useState } from "preact/hooks";
import { Button, Empty } from "../../common/controls";
import { Dialog, openDialog } from "../../common/dialog";
import { formatSize } from "../../common/format";
import { List } from "../../common/list";
import { Loaded, useLoad } from "../../common/load";
import { fetchStoredFiles } from "../api";

/** Answers the names of the chosen files. */
export async function pickStoredFiles(): Promise<string[]> {
    return (await openDialog<string[]>((close) => <Picker close={close} />)) ?? [];
}

function Picker({ close }: { close: (names?: string[]) => void }) {
    const load = useLoad(fetchStoredFiles);
    const selection = useState<ReadonlySet<string>>(new Set());
    return (
        <Dialog
            title="Attach from your files"
            onCancel={close}
            onSubmit={() => close([...selection[0]])}
            buttons={
                <>
                    <Button label="Cancel" onClick={() => close()} />
                    <Button label="Attach" look="primary" submit disabled={selection[0].size === 0} />
                </>
            }
        >
            <Loaded load={load}>
                {(files) => (
                    <List
                        label="Files"
                        rows={files}
                        keyOf={(file) => file.name}
                        textOf={(file) => file.name}
                        selection={selection}
                        columns={[
                            { title: "Name", cell: (file) => file.name },
                            {
                                title: "Size",
                                cell: (file) => formatSize(file.sizeKb * 1024),
                                width: "90px",
                                right: true,
                            },
                        ]}
                        empty={
                            <Empty
                                icon="file"
                                title="No files"
                                text="What you upload under Files can be attached from here."
                            />
                        }
                    />
                )}
            </Loaded>
        </Dialog>
    );
}
