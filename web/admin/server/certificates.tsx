import { Problem } from "../../common/api";
import { Badge, Button, Empty } from "../../common/controls";
import { DeleteButton } from "../../common/delete_button";
import { confirm } from "../../common/dialog";
import { saveFile } from "../../common/files";
import { type Kind, formDialog } from "../../common/form";
import { counted } from "../../common/format";
import { address, choice, file, number, text, word } from "../../common/kinds";
import { List } from "../../common/list";
import { Loaded, useLoad } from "../../common/load";
import { attempt, tell } from "../../common/messages";
import { personFields } from "../../common/person_fields";
import { Page } from "../../common/shell";
import type { Records } from "../../records";
import { api } from "../api";
import { known, learn } from "../forms/known";
import { field, half, needed, rows } from "../forms/rows";

interface Certificate {
    name: string;
    issuedBy: string;
    expires: string;
}

const refusing = (signs: RegExp): Kind<string> => ({
    ...text,
    check: (value) => value.match(signs)?.map((sign) => `A certificate cannot have “${sign}” here.`)[0],
});
const [hostName, subjectText] = [refusing(/[<>~!@#$%^*\\/?,]/), refusing(/[<>~!@#$%^*\\/?,.]/)];

const request = {
    name: "",
    commonName: "",
    organisation: "",
    department: "Mail",
    city: "",
    state: "",
    country: "",
    email: "",
    days: 365,
    bits: 2048,
};

const createTable = rows<typeof request>(
    needed(half("name", "Certificate name", subjectText, "Services choose it by this name.")),
    needed(half("commonName", "Common name", hostName, "The host name that clients connect to.")),
    needed(half("organisation", "Company", subjectText)),
    needed(half("department", "Department", subjectText)),
    needed(half("city", "City", subjectText)),
    needed(half("state", "State or county", subjectText)),
    needed(half("country", "Country", personFields.find(({ key }) => key === "country")!.kind)),
    half("email", "Email address", address),
    half("days", "Valid for", number({ unit: "days", min: 1, max: 36500 })),
    half(
        "bits",
        "Private key length",
        choice([
            [2048, "2048 bits"],
            [4096, "4096 bits"],
        ]),
    ),
);

async function checkOverwriting(name: string) {
    await learn("certificates");
    if (!known.certificates.some((other) => other.toLowerCase() === name.toLowerCase())) return;
    const text = "A certificate with this name already exists. It is lost with its key.";
    if (!(await confirm({ title: `Overwrite “${name}”?`, text, action: "Overwrite", danger: true })))
        throw new Problem("Choose another name.", ["name"]);
}

async function create() {
    await learn("countries");
    const { primaryDomain, adminEmail } = await api.get<Records["general"]>("general");
    return formDialog({
        title: "Create self-signed certificate",
        text: "It encrypts as well as any other, but mail programs ask before they trust it.",
        action: "Create",
        wide: true,
        table: createTable,
        values: { ...request, commonName: primaryDomain, email: adminEmail },
        save: (values) => checkOverwriting(values.name).then(() => api.post("certificatescreate", values)),
    });
}

interface CertificateFiles {
    cert?: File;
    key?: File;
    name: string;
}

const importTable = rows<CertificateFiles>(
    needed(field("cert", "Certificate", file(".crt,.pem,.cer"), "Base64 X509, with its chain behind it.")),
    needed(field("key", "Private key", file(".key,.pem"), "It must not be encrypted.")),
    field("name", "Certificate name (optional)", word, "Otherwise that of its file."),
);

function importFiles() {
    return formDialog({
        title: "Import certificate",
        action: "Import",
        table: importTable,
        values: { cert: undefined, key: undefined, name: "" },
        async save({ cert, key, name }) {
            await checkOverwriting(name || cert!.name.split(".")[0]!);
            await api.upload("certificatesimport", { cert: cert!, key: key! }, { query: { name } });
        },
    });
}

function Expiry({ date }: { date: string }) {
    if (!date) return <Badge tone="danger">Unreadable</Badge>;
    const days = Math.floor((Date.parse(date) - Date.now()) / 86_400_000) + 1;
    if (days < 0) return <Badge tone="danger">Expired {date}</Badge>;
    return days > 30 ? <>{date}</> : <Badge tone="warning">{days ? `In ${counted(days, "day")}` : "Today"}</Badge>;
}

const download = async (name: string) =>
    saveFile(await api.inTurn((calls) => calls.file("certificates", { name })), `${name}.crt`);

async function remove(names: string[]) {
    const { deletedCount } = await api.post<{ deletedCount: number }>("certificatesdelete", {
        certificates: names.join(),
    });
    if (deletedCount < names.length)
        throw new Problem(`${counted(names.length - deletedCount, "certificate")} could not be deleted.`);
}

export function Certificates() {
    const load = useLoad(() => api.get<{ details: Certificate[] }>("certificates"));
    const adding = (add: () => Promise<unknown>) => () =>
        void attempt(async () => {
            if (!(await add())) return;
            const before = known.certificates.length;
            await Promise.all([learn("certificates"), load.reload()]);
            tell(
                known.certificates.length > before
                    ? "The certificate is stored. Choose it in the SSL / TLS settings of a service."
                    : "The certificate is replaced. Services that use it have the new one from the next connection.",
            );
        });
    return (
        <Page
            title="Certificates"
            actions={
                <>
                    <Button label="Import" icon="upload" onClick={adding(importFiles)} />
                    <Button label="Create certificate" icon="add" look="primary" onClick={adding(create)} />
                </>
            }
        >
            <Loaded load={load}>
                {({ details }) => (
                    <List
                        label="Certificates"
                        rows={details}
                        keyOf={(row) => row.name}
                        textOf={(row) => `${row.name} ${row.issuedBy}`}
                        columns={[
                            { title: "Name", cell: (row) => <strong>{row.name}</strong> },
                            { title: "Issued by", cell: (row) => row.issuedBy, minor: true },
                            {
                                title: "Expires",
                                cell: (row) => <Expiry date={row.expires} />,
                                width: "min(170px, 36vw)",
                            },
                            {
                                title: "Download",
                                untitled: true,
                                width: "66px",
                                cell: ({ name }) => (
                                    <Button
                                        label={`Download ${name}`}
                                        icon="download"
                                        iconOnly
                                        onClick={() => download(name)}
                                    />
                                ),
                            },
                        ]}
                        actions={(selected) => {
                            const names = selected.map((row) => row.name);
                            return (
                                <DeleteButton
                                    noun="certificate"
                                    names={names}
                                    warning="Its private key goes too."
                                    remove={() => remove(names)}
                                    reload={load.reload}
                                />
                            );
                        }}
                        empty={
                            <Empty
                                icon="lock"
                                title="No certificates"
                                text="A service needs one to offer TLS. Create one, or import one from a certificate authority."
                            />
                        }
                    />
                )}
            </Loaded>
        </Page>
    );
}
