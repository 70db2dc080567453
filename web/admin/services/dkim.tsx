import { useRef, useState } from "preact/hooks";
import { sentenceOf } from "../../common/api";
import { Button, Notice, useUniqueId } from "../../common/controls";
import { confirm } from "../../common/dialog";
import { choice, named, word } from "../../common/kinds";
import { Loaded, useLoad } from "../../common/load";
import type { Records } from "../../records";
import { api } from "../api";
import { entries } from "../forms/entries";
import { checkDomain, ownDomain } from "../forms/kinds";
import { known } from "../forms/known";
import { depending } from "../forms/record_context";
import { field, flag, half, needed, rows, section } from "../forms/rows";
import { runInDialog } from "../tools/job_view";
import { tests } from "../tools/jobs";

function Copyable({ label, text, lines }: { label: string; text: string; lines: number }) {
    const id = useUniqueId();
    const area = useRef<HTMLTextAreaElement>(null);
    const [copied, setCopied] = useState("");
    function copy() {
        area.current!.select();
        // The newer way to the clipboard is closed to pages that came without TLS.
        if (document.execCommand("copy")) setCopied(text);
    }
    return (
        <div class="field">
            <label for={id}>{label}</label>
            <div class="with-button">
                <textarea id={id} ref={area} class="code copyable" rows={lines} readOnly value={text} />
                <Button
                    label={copied === text ? "Copied" : `Copy ${label}`}
                    icon={copied === text ? "check" : "copy"}
                    iconOnly
                    onClick={copy}
                />
            </div>
        </div>
    );
}

function DnsRecord({ domain, selector }: { domain: string; selector: string }) {
    const load = useLoad(
        (signal) =>
            api.inTurn((calls) => calls.post<{ publicKey: string }>("outmailgetdkimkey", { domain }), { signal }),
        [domain],
    );
    const [failure, setFailure] = useState("");
    async function generate() {
        const text =
            "This overwrites the existing key at once. Signatures fail until you have updated your DNS TXT record.";
        if (
            load.data?.publicKey &&
            !(await confirm({ title: "Generate a new DKIM key?", text, action: "Generate", danger: true }))
        )
            return;
        await api.post("outmailgeneratedkimkey", { domain }).then(
            () => setFailure(""),
            (error) => setFailure(sentenceOf(error)),
        );
        await load.reload();
    }
    return (
        <Loaded load={load}>
            {({ publicKey }) => (
                <div class="stack">
                    {failure && <Notice tone="danger">{failure}</Notice>}
                    {publicKey ? (
                        <>
                            <Copyable label="DNS TXT record name" text={`${selector}._domainkey.${domain}`} lines={1} />
                            <Copyable label="DNS TXT record value" text={`v=DKIM1; k=rsa; p=${publicKey}`} lines={7} />
                        </>
                    ) : (
                        <Notice tone="warning">This domain has no key yet, so nothing can be signed.</Notice>
                    )}
                    <div class="row">
                        <Button label="Generate DKIM key" icon="key" disabled={load.stale} onClick={generate} />
                        {publicKey && (
                            <Button
                                label="Test DNS TXT record"
                                onClick={() => runInDialog(tests, "outmailtestdkimtxt/start", { domain, selector })}
                            />
                        )}
                    </div>
                </div>
            )}
        </Loaded>
    );
}

type OutMail = Records["outmail"];

const dkimDomains = depending(({ dkims }: OutMail) =>
    entries<OutMail["dkims"][number]>({
        noun: "DKIM domain",
        unique: "domain",
        table: rows(
            flag("enabled", "Enable DKIM domain"),
            needed(half("domain", "Domain", ownDomain)),
            needed(half("selector", "Selector", word, "Any word. It names the key in DNS.")),
            {
                ...section("DKIM public key TXT record", "Publish this record in the domain’s DNS."),
                shown: ({ domain }) => !!domain && !checkDomain(domain),
            },
            { draw: ({ values }) => <DnsRecord domain={values.domain} selector={values.selector} /> },
        ),
        blank() {
            const domain = known.domains.find((name) => !dkims.some((entry) => entry.domain === name));
            return { enabled: true, domain: domain ?? "", selector: "mail", publicKey: "" };
        },
        title: (entry) => entry.domain,
        summary: ({ selector, domain }) => `${selector}._domainkey.${domain}`,
        isOff: (entry) => !entry.enabled,
        none: "Add a domain, generate its key and publish the record.",
    }),
);

const defaultDomain = depending(({ dkims }: OutMail) =>
    choice(() => [["", "None"], ...named(dkims.map(({ domain }) => domain))]),
);

export const dkimRows = rows<OutMail>(
    section("DKIM signing", "A signature lets other servers verify that email is really from your domain."),
    flag("useDKIM", "Enable DKIM signing"),
    field("dkims", "DKIM domains", dkimDomains),
    half("dkimDefaultDomain", "Default domain", defaultDomain, "Signs for domains without an entry."),
);
