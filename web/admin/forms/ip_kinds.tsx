import type { Kind } from "../../common/form";
import { word } from "../../common/kinds";
import type { Records } from "../../records";
import { lines } from "./kinds";
import { type Converted, asLines } from "./transport";

// The kinds of fields for IP addresses and lists of them.

function isIp(text: string): boolean {
    if (!text.includes(":")) return /^\d+(\.\d+){3}$/.test(text) && text.split(".").every((part) => Number(part) < 256);
    try {
        return !!new URL(`http://[${text}]`);
    } catch {
        return false;
    }
}

export const ipAddress: Kind<string> = {
    ...word,
    check: (text) => (!text || isIp(text) ? undefined : "This is no IP address."),
};

export const ipLines = asLines(lines({ placeholder: "One IP address to a line", each: ["IP address", isIp] }));

const ipLetters: Record<string, string> = { ipOfHost: "h", reverse: "r", sender: "s", recipient: "d", host: "n" };

type IpEntry = Records["smtp"]["blockedIPs"][number];

function ipLine({ type, ip, ipUpper, host }: IpEntry): string {
    if (type === "localIP") return "localip";
    return type in ipLetters ? `${ipLetters[type]}=${host}` : ipUpper ? `${ip}-${ipUpper}` : ip;
}

/** Comes as objects and is posted as lines. `letters` begin the entries that name something. */
function ipListWith(letters: string, forms: [example: string, meaning: string][]): Converted<string[], IpEntry[]> {
    const isEntry = (line: string) =>
        new RegExp(`^(localip|[${letters}]=[^;]+)$`, "i").test(line) ||
        (line.split("-").length <= 2 && line.split("-").every(isIp));
    const tools = () => (
        <details class="forms-help">
            <summary>What a line can be</summary>
            <dl>
                {forms.map(([example, meaning]) => (
                    <>
                        <dt class="code">{example}</dt>
                        <dd>{meaning}</dd>
                    </>
                ))}
            </dl>
        </details>
    );
    const kind = lines({
        placeholder: "One address, range or host to a line",
        each: ["entry that this list takes", isEntry],
        tools,
    });
    return { ...asLines(kind), read: (entries) => (entries ?? []).map(ipLine) };
}

const ipForms: [string, string][] = [
    ["192.0.2.7", "Single IP address"],
    ["192.0.2.1-192.0.2.99", "IP address range"],
    ["h=mail.example.net", "IP address of host / domain"],
    ["r=*.example.net", "Reverse IP address lookup matches"],
    ["localip", "Any locally assigned IP address"],
];
export const ipList = ipListWith("hr", ipForms);
export const spamList = ipListWith("hrsdn", [
    ...ipForms,
    ["s=*@example.net", "Sender’s address, as the log of SMTP names it"],
    ["d=sales@*", "Recipient’s address"],
    ["n=*.example.net", "Name that the client greets with"],
]);
