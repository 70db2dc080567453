import { Store } from "../../common/store";
import { api, keptStore, pick, store } from "../api";

export interface Status {
    server: string;
    services: { key: string; label: string; running: boolean; detail: string }[];
    filters: {
        key: string;
        label: string;
        enabled: boolean;
        /** Of the virus scanners alone. */
        failures?: { scanner: string; cause: string }[];
        waitingMails?: number;
    }[];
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

/** What the general settings, and Remote Admin's own, say of the addresses on which that listens. */
export interface Binding {
    bindIPs: string;
    bindMethod?: string;
    useBindIPs?: boolean;
}

/** None stands for all. */
export function addressesOf({ general, remoteadmin }: Record<"general" | "remoteadmin", Binding>): string[] {
    const binding = remoteadmin.bindMethod === "server" ? general : remoteadmin;
    return remoteadmin.bindMethod === "ips" || binding.useBindIPs ? binding.bindIPs.split("\n") : [];
}

/** What those were shown as before this tab first saved them: the server may listen there still. */
export const formerBinding = keptStore<{ general?: Binding; remoteadmin?: Binding }>("formerBinding", {});

/** Answers the server's warnings in words. `shown` is what the form of the record was filled with. */
export async function storeSettings(name: string, values: object, shown?: object): Promise<string[]> {
    if (shown && (name === "general" || name === "remoteadmin")) {
        const binding = pick(shown as Binding, ["bindIPs", "bindMethod", "useBindIPs"]);
        formerBinding.value = { [name]: binding, ...formerBinding.value };
    }
    const { reinitRequired, warnings } = await store(name, values);
    if (reinitRequired) settingsWait.value = true;
    refreshStatusSoon();
    return (warnings ?? []).map((key) => api.problemOf(key).message);
}
