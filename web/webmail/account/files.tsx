import { Button, DropZone, Empty } from "../../common/controls";
import { DeleteButton } from "../../common/delete_button";
import { pickFiles, saveFile } from "../../common/files";
import { formatDate, formatSize } from "../../common/format";
import { Icon } from "../../common/icons";
import { List } from "../../common/list";
import { Loaded, useLoad } from "../../common/load";
import { attempt } from "../../common/messages";
import { useLeaveGuard } from "../../common/router";
import { Page } from "../../common/shell";
import { type StoredFile, api, fetchStoredFiles, namesField } from "../api";
import { iconOfFile } from "../attachment_chip";
import { useUploads } from "../uploads";

const download = async ({ name }: StoredFile) =>
    saveFile(await (await api.inTurn((calls) => calls.download("filestorefile", { name }))).content, name);

export function Files() {
    const load = useLoad(fetchStoredFiles);
    const uploads = useUploads();
    useLeaveGuard(uploads.running);
    function upload(files: File[]) {
        for (const file of files) {
            attempt(() =>
                uploads.start(file, (options) => api.upload("filestoreupload", { file }, options)).then(load.reload),
            );
        }
    }
    return (
        <DropZone text="Drop files to store them" onFiles={upload}>
            <Page
                title="Files"
                actions={
                    <Button
                        label="Upload"
                        icon="upload"
                        look="primary"
                        onClick={() => void pickFiles({ multiple: true }).then(upload)}
                    />
                }
            >
                {uploads.running && (
                    <ul class="attachments" aria-label="Uploads">
                        {uploads.chips}
                    </ul>
                )}
                <Loaded load={load}>
                    {(files) => (
                        <List
                            label="Files"
                            rows={files}
                            keyOf={(file) => file.name}
                            textOf={(file) => file.name}
                            onOpen={download}
                            columns={[
                                {
                                    title: "Name",
                                    cell: ({ name }) => (
                                        <span class="person-cell">
                                            <Icon name={iconOfFile(name)} />
                                            <span class="cut">{name}</span>
                                        </span>
                                    ),
                                },
                                {
                                    title: "Stored",
                                    minor: true,
                                    width: "220px",
                                    cell: (file) => formatDate(file.unixTime),
                                },
                                {
                                    title: "Size",
                                    width: "96px",
                                    right: true,
                                    cell: (file) => formatSize(file.sizeKb * 1024),
                                },
                            ]}
                            actions={(selected) => {
                                const names = selected.map((file) => file.name);
                                return (
                                    <DeleteButton
                                        noun="file"
                                        names={names}
                                        remove={() => api.post("filestoredelete", { names: namesField(names) })}
                                        reload={load.reload}
                                    />
                                );
                            }}
                            empty={
                                <Empty
                                    icon="file"
                                    title="No files"
                                    text="Upload files or drop them here, and attach them later from any device."
                                />
                            }
                        />
                    )}
                </Loaded>
            </Page>
        </DropZone>
    );
}
