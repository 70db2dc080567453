import { Problem } from "../../common/api";
import { confirm } from "../../common/dialog";
import { tell } from "../../common/messages";
import { showRemarks } from "../../common/remarks";
import type { Records } from "../../records";
import { api } from "../api";
import { addressesOf, formerBinding, refreshStatus, refreshStatusSoon, settingsWait, status } from "./server_state";

/** What the saved settings do to the way by which this page reaches the server. */
interface Loss {
    text: string;
    newAddress?: string;
}

async function findLoss(): Promise<Loss | undefined> {
    const own = await api.get<Records["remoteadmin"]>("remoteadmin");
    if (!own.isEnabled) return { text: "The saved settings switch Remote Admin off: these pages are gone with it." };

    await refreshStatus();
    const { detail } = status.value.services.find(({ key }) => key === "remoteAdmin")!;
    const open = detail.split(" ")[0]!.split("/");
    const plain = own.ports.split("\n");
    const secure = own.useSSLImplicit ? own.sslPorts.split("\n") : [];
    const isSecure = location.protocol === "https:";
    const port = location.port || (isSecure ? "443" : "80");
    // Behind a tunnel or a proxy the page's port is none of the server's, and any of those may be the one in use.
    const isDirect = open.includes(port);
    if (isDirect && !(isSecure ? secure : plain).includes(port)) {
        const [scheme, ports] = isSecure && secure.length > 0 ? ["https", secure] : ["http", plain];
        const newAddress = `${scheme}://${location.hostname}:${ports[0]}`;
        return { text: `The saved settings move Remote Admin to ${newAddress}.`, newAddress };
    }
    const ports = [...plain, ...secure];
    const closing = open.filter((port) => !ports.includes(port));
    if (!isDirect && closing.length > 0)
        return {
            text: `The saved settings close port ${closing.join(", ")}. A tunnel or proxy must then lead to ${ports.join(" or ")}.`,
        };

    const saved = { general: await api.get<Records["general"]>("general"), remoteadmin: own };
    const [before, after] = [addressesOf({ ...saved, ...formerBinding.value }), addressesOf(saved)];
    const narrows = after.length > 0 && (before.length === 0 || before.some((ip) => !after.includes(ip)));
    if (narrows && !(isDirect && after.includes(location.hostname.replace(/[[\]]/g, ""))))
        return { text: `With the saved settings Remote Admin listens only on ${after.join(", ")}.` };
    return undefined;
}

/** Puts the saved settings in force. Answers whether it did. */
export async function reinitialise(): Promise<boolean> {
    const loss = await findLoss();
    const title = "This page may lose its connection";
    if (loss && !(await confirm({ title, text: loss.text, action: "Re-initialise", danger: true }))) return false;
    try {
        await api.post("reinitialise");
    } catch (error) {
        // The port may close before the reply is out.
        if (!loss || !(error instanceof Problem) || error.key) throw error;
    } finally {
        refreshStatusSoon();
    }
    settingsWait.value = false;
    formerBinding.value = {};
    const link = loss?.newAddress && <a href={loss.newAddress + location.pathname}>Go on at {loss.newAddress}</a>;
    if (loss) showRemarks([link || loss.text], link ? "Remote Admin has moved" : "The server is re-initialised");
    else tell("The server is re-initialised.");
    return true;
}
