import assert from "node:assert/strict";
import { once } from "node:events";
import fs from "node:fs";
import type net from "node:net";
import path from "node:path";
import type { Page } from "playwright-core";
import { button, dialog, field, link, told } from "../browser";
import type { Server, Setup } from "../server";

export type Values = Record<string, any>;

const login = { username: "admin", password: "s3cret" };

export function setup(more: Partial<Setup> = {}): Setup {
    return {
        services: ["remoteadmin"],
        mailboxes: { ann: "secret" },
        ...more,
        settings: { mailserver: { adminuser: login.username, adminpass: login.password }, ...more.settings },
    };
}

/** A server without a domain or a user. */
export const newServer = setup({ files: { "accounts/domains.ini": {}, "accounts/users.ini": {} } });

export async function enterLogin(page: Page) {
    await field(page, "Administrator").fill(login.username);
    await field(page, "Password").last().fill(login.password);
    await button(page, "Log in").click();
}

export async function logIn(page: Page, path = "/") {
    await page.goto(path);
    await enterLogin(page);
    await page.locator(".page").waitFor();
}

/** Goes there by the navigation. */
export async function open(page: Page, subject: string, name: string) {
    const navigation = page.getByRole("navigation");
    const head = button(navigation, subject);
    if ((await head.getAttribute("aria-expanded")) === "false") await head.click();
    await link(navigation, name).click();
    await page.getByRole("heading", { level: 1, name, exact: true }).waitFor();
}

export const tab = (page: Page, name: string) => page.getByRole("tab", { name, exact: true });

export async function eachTab(page: Page, visit: () => Promise<void>) {
    await page.locator(".page-body > :not(.waiting)").first().waitFor();
    const tabs = await page.getByRole("tab").all();
    if (tabs.length === 0) await visit();
    for (const tab of tabs) await tab.click().then(visit);
}

export async function fill(scope: Pick<Page, "getByLabel">, values: Record<string, string>) {
    for (const [label, value] of Object.entries(values)) await field(scope, label).fill(value);
}

/** Presses a button of the topmost dialog, and waits until that dialog has gone. */
export async function answer(page: Page, name: string) {
    await button(dialog(page), name).waitFor();
    const shown = (await dialog(page).elementHandle())!;
    await button(dialog(page), name).click();
    await shown.waitForElementState("hidden");
}

export async function save(page: Page) {
    await button(page, "Save").click();
    await told(page, "Saved.");
}

export async function reinitialise(page: Page) {
    await button(page, "Re-initialise now").click();
    await told(page, "The server is re-initialised.");
}

export async function downloaded(page: Page, start: () => Promise<unknown>): Promise<Buffer> {
    const [download] = await Promise.all([page.waitForEvent("download"), start()]);
    return fs.readFileSync(await download.path());
}

/** Lets a peer of the test's own listen, and answers its port. */
export async function listen(peer: net.Server): Promise<number> {
    await once(peer.listen(0, "127.0.0.1").unref(), "listening");
    return (peer.address() as net.AddressInfo).port;
}

export function filesBelow(folder: string): string[] {
    return fs.readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
        const full = path.join(folder, entry.name);
        return entry.isDirectory() ? filesBelow(full) : [full];
    });
}

/** A session beside the browser's, to prepare the server and to see what it has stored. */
export class Script {
    private id = "";

    private constructor(private readonly server: Server) {}

    static async logIn(server: Server): Promise<Script> {
        const script = new Script(server);
        script.id = (await script.post("login", login)).id;
        return script;
    }

    get(path: string) {
        return this.call(path, {});
    }

    post(path: string, values: Values = {}) {
        const fields = Object.entries(values).map(([key, value]) => [
            key,
            typeof value === "object" ? JSON.stringify(value) : String(value),
        ]);
        return this.call(path, { method: "POST", body: new URLSearchParams(fields) });
    }

    async addUser(user: string, domain: string, more: Values = {}) {
        await this.post("user", {
            ...(await this.get(`user?domain=${domain}`)),
            user,
            password: `${user}-secret`,
            ...more,
        });
    }

    private async call(path: string, request: RequestInit): Promise<Values> {
        const headers: Values = this.id ? { Authorization: this.id } : {};
        const reply = await (
            await fetch(`${this.server.url("remoteadmin")}/api/${path}`, { ...request, headers })
        ).json();
        assert.equal(reply.errors?.[0], undefined, `${path}: ${reply.errors}`);
        return reply.data;
    }
}
