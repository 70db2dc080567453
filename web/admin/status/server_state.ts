import { Problem } from "../../common/api";
import { confirm } from "../../common/dialog";
import { tell } from "../../common/messages";
import { Store } from "../../common/store";
import { type Values, api, keptStore, store } from "../api";

export interface Status {
    server: string;
    services: { key: string; label: string; running: boolean; detail: string }[];
    filters: { key: string; label: string; enabled: boolean }[];
    accounts: { key: string; label: string; count: number }[];
    logs: { enabled: boolean; cacheSizeKB: number; fileSizeKB: number };
}

/** Filled before any page is drawn. */
export const status = new Store({} as Status);
/** Whether the last question for the status was answered. */
export const answers = new Store(true);
/** Settings were saved that are not in force yet. The server does not tell, so the tab remembers. */
export const settingsWait = keptStore("settingsWait", false);

export const isOnline = ({ server }: Status) => !server.startsWith("Offline");
export const countOf = ({ accounts }: Status, name: string) => accounts.find(({ key }) => key === name)?.count;

export async function refreshStatus() {
    try {
        status.value = await api.get<Status>("status", {}, { quiet: true });
        answers.value = true;
    } catch (error) {
        answers.value = false;
        throw error;
    }
}

/** For after a change, whose success does not depend on it. */
export const refreshStatusSoon = () => void refreshStatus().catch(() => {});

/** Answers the server's warnings in words. */
export async function storeSettings(name: string, values: Values): Promise<string[]> {
    const { reinitRequired, warnings } = await store(name, values);
    if (reinitRequired) settingsWait.value = true;
    refreshStatusSoon();
    return (warnings ?? []).map((key) => api.problemOf(key).message);
}

/** What the stored settings do to the address of this page; nothing when it stays. */
function describeLoss(own: Values, general: Values): string | undefined {
    if (!own.isEnabled) return "Remote Admin is switched off in the saved settings, so these pages will be gone.";
    const secure = location.protocol === "https:";
    const ports: string[] = (secure && own.useSSLImplicit ? own.sslPorts : own.ports).split("\n");
    const scheme = secure && own.useSSLImplicit ? "https:" : "http:";
    if (scheme !== location.protocol || !ports.includes(location.port || (secure ? "443" : "80")))
        return `The saved settings move Remote Admin to ${scheme}//${location.hostname}:${ports[0]}.`;
    const bound = own.bindMethod === "ips" ? own : own.bindMethod === "server" && general.useBindIPs && general;
    const addresses: string[] = bound ? bound.bindIPs.split("\n") : [];
    const isNumeric = /^[\d.]+$|^\[/.test(location.hostname);
    if (bound && isNumeric && !addresses.includes(location.hostname.replace(/[[\]]/g, "")))
        return `With the saved settings Remote Admin listens only on ${addresses.join(", ")}.`;
    return undefined;
}

/** Puts the saved settings in force. Answers whether it did. */
export async function reinitialise(): Promise<boolean> {
    const loss = describeLoss(await api.get("remoteadmin"), await api.get("general"));
    const title = "This page will lose its connection";
    if (loss && !(await confirm({ title, text: loss, action: "Re-initialise", danger: true }))) return false;
    try {
        await api.post("reinitialise");
    } catch (error) {
        // The port may close before the reply is out.
        if (!loss || !(error instanceof Problem) || error.key) throw error;
    } finally {
        refreshStatusSoon();
    }
    settingsWait.value = false;
    tell(loss ?? "The server is re-initialised.");
    return true;
}
