import { Button, Empty } from "../../common/controls";
import { confirm } from "../../common/dialog";
import { counted } from "../../common/format";
import { Icon } from "../../common/icons";
import { choice } from "../../common/kinds";
import { List } from "../../common/list";
import { Loaded, useLoad } from "../../common/load";
import { Page } from "../../common/shell";
import { useStore } from "../../common/store";
import { api } from "../api";
import { folderPath } from "../forms/kinds";
import { field, flag, needed, rows, when } from "../forms/rows";
import { JobView } from "./job_view";
import { tools } from "./jobs";
import { ToolForm } from "./tool_form";

const isFolder = (path: string) => path.endsWith("\\");

async function deleteUnused(paths: string[]) {
    const title = `Delete ${counted(paths.length, "item")}?`;
    const text = "Folders go with all the email in them. This cannot be undone.";
    if (!(await confirm({ title, text, action: "Delete", danger: true }))) return;
    await tools.start("cleanup/delete", {
        dirs: paths.filter(isFolder).join("\n"),
        files: paths.filter((path) => !isFolder(path)).join("\n"),
    });
}

export function Cleanup() {
    const job = useStore(tools);
    return (
        <Page title="Cleanup">
            <div class="tool">
                <section class="card">
                    <h2>Unused directories and files</h2>
                    <p class="hint">
                        Finds directories and files in the accounts directory that belong to no account, such as the
                        email of a deleted user. You choose what goes.
                    </p>
                    <div class="row">
                        <Button
                            label="Search for unused files"
                            icon="search"
                            look="primary"
                            onClick={() => tools.start("cleanup/scan")}
                        />
                    </div>
                </section>
                <JobView slot={tools} kinds={["cleanup-scan", "cleanup-delete"]} />
                {job.kind === "cleanup-scan" && job.done && (
                    <List
                        label="Paths"
                        rows={job.lines ?? []}
                        keyOf={String}
                        textOf={String}
                        columns={[
                            {
                                title: "Unused",
                                cell: (path) => (
                                    <span class="named" title={path}>
                                        <Icon name={isFolder(path) ? "folder" : "file"} />
                                        {path.replaceAll("\\", "/")}
                                    </span>
                                ),
                            },
                        ]}
                        actions={(paths) => <Button label="Delete" icon="trash" onClick={() => deleteUnused(paths)} />}
                        empty={
                            <Empty
                                icon="success"
                                title="All tidy"
                                text="Every directory and file belongs to an account."
                            />
                        }
                    />
                )}
            </div>
        </Page>
    );
}

interface Installation {
    path: string;
    useOlderLogin: boolean;
}

const installationTable = rows<Installation>(
    needed(
        field("path", "Folder of the previous installation", folderPath, "Its program folder, in which “config” lies."),
    ),
    flag("useOlderLogin", "Take over its administrator’s name and password", "Otherwise yours stay as they are."),
);

async function transferInstallation(values: Installation) {
    const text = `The settings within ${values.path} take the place of this server’s own, unless an earlier transfer has brought them. Accounts, their addresses and email that are here stay, and the others are added; but what an earlier transfer brought and was deleted here since stays deleted. This cannot be undone.`;
    if (await confirm({ title: "Transfer this installation?", text, action: "Transfer", danger: true }))
        await tools.start("ovxtransfer/start", values);
}

const odbcTransfer = { direction: "to-odbc", merge: true };

const odbcTable = (usesDatabase: boolean) =>
    rows<typeof odbcTransfer>(
        field(
            "direction",
            "Direction",
            choice([
                ["to-odbc", "File system to ODBC"],
                ["to-file", "ODBC to file system"],
            ]),
        ),
        when(
            ({ direction }) => usesDatabase && direction === "to-file",
            flag(
                "merge",
                "Merge with the users of the file system",
                "Otherwise those are overwritten, and some could be lost.",
            ),
        ),
    );

const sideOf = (isDatabase: boolean) => (isDatabase ? "ODBC database" : "file system");

async function transferUsers(values: typeof odbcTransfer, usesDatabase: boolean) {
    const toDatabase = values.direction === "to-odbc";
    const [from, to] = [sideOf(!toDatabase), sideOf(toDatabase)];
    const replaces = toDatabase !== usesDatabase && (toDatabase || !values.merge);
    const text =
        toDatabase === usesDatabase
            ? `The ${to}, where people log in, gets the users whom only the ${from} has. It loses nobody, and no password changes.`
            : replaces
              ? `The ${to} gets all users of the ${from}, and others that it has are removed. The ${from} remains unchanged.`
              : `The users of the ${from} are added to those of the ${to}, which loses those who were deleted here. The ${from} remains unchanged.`;
    if (await confirm({ title: "Convert the users?", text, action: "Convert", danger: replaces }))
        await tools.start("odbctransfer/start", values);
}

function Conversion() {
    const load = useLoad(() => api.get<{ useODBC: boolean }>("general"));
    return (
        <Loaded load={load}>
            {({ useODBC }) => (
                <>
                    <p class="hint">
                        Convert user information, with the database that is saved under{" "}
                        <a href="/general?tab=odbc">General</a>. The <strong>{sideOf(useODBC)}</strong> is in use:
                        people log in with the users that it has.
                    </p>
                    <ToolForm
                        table={odbcTable(useODBC)}
                        initial={{ ...odbcTransfer, direction: useODBC ? "to-file" : "to-odbc" }}
                        action="Convert"
                        run={(values) => transferUsers(values, useODBC)}
                    />
                </>
            )}
        </Loaded>
    );
}

export function Transfers() {
    return (
        <Page title="Transfers">
            <div class="tool">
                <section class="card">
                    <h2>From a previous installation</h2>
                    <p class="hint">Transfer settings and accounts from a previous installation on this machine.</p>
                    <ToolForm
                        table={installationTable}
                        initial={{ path: "", useOlderLogin: false }}
                        action="Transfer"
                        run={transferInstallation}
                    />
                </section>
                <JobView slot={tools} kinds={["ovx-transfer"]} />
                <section class="card">
                    <h2>Between files and ODBC</h2>
                    <Conversion />
                </section>
                <JobView slot={tools} kinds={["odbc-transfer"]} />
            </div>
        </Page>
    );
}
