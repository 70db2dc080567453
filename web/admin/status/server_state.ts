import { Store } from "../../common/store";
import type { Records } from "../../records";
import { api, keptStore, store } from "../api";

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

/** The addresses on which the saved settings let Remote Admin listen; none stands for all. */
export async function savedBinding(): Promise<string[]> {
    const own = await api.get<Records["remoteadmin"]>("remoteadmin");
    const bound: { bindIPs: string; useBindIPs?: boolean } =
        own.bindMethod === "server" ? await api.get<Records["general"]>("general") : own;
    return own.bindMethod === "ips" || bound.useBindIPs ? bound.bindIPs.split("\n") : [];
}

/** What those were before this tab first saved settings that have a say in them. */
export const formerBinding = keptStore<string[] | null>("formerBinding", null);

/** Answers the server's warnings in words. */
export async function storeSettings(name: string, values: object): Promise<string[]> {
    if (name === "general" || name === "remoteadmin") formerBinding.value ??= await savedBinding();
    const { reinitRequired, warnings } = await store(name, values);
    if (reinitRequired) settingsWait.value = true;
    refreshStatusSoon();
    return (warnings ?? []).map((key) => api.problemOf(key).message);
}
