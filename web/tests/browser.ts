import axe from "axe-core";
import assert from "node:assert/strict";
import fs from "node:fs";
import path from "node:path";
import { test } from "node:test";
import { type BrowserContextOptions, type Locator, type Page, chromium } from "playwright-core";
import { Server, type Setup, limit } from "./server";

function findChromium(): string {
    const found = (process.env.PATH ?? "")
        .split(path.delimiter)
        .map((folder) => path.join(folder, "chromium"))
        .find(fs.existsSync);
    return found ?? assert.fail("There is no chromium on the PATH.");
}

/**
 * Small offices open WebMail by the server's name and without TLS. There browsers keep some of what they can do from a
 * page, as locks between its tabs, so the journeys through WebMail lead there.
 */
const officeName = "mail.office.test";
const ownMachine = "127.0.0.1";
export const hosts = [officeName, ownMachine];

/** Runs `visit` with a new server and a new browser at its first service. An error in the console fails it. */
export async function withBrowser(
    setup: Setup,
    visit: (page: Page, server: Server) => Promise<void>,
    { host, ...options }: BrowserContextOptions & { host?: string } = {},
) {
    const server = await Server.start(setup);
    const service = setup.services[0]!;
    const name = host ?? (service === "webmail" ? officeName : ownMachine);
    try {
        const browser = await chromium.launch({
            executablePath: findChromium(),
            args: ["--no-proxy-server", `--host-resolver-rules=MAP ${officeName} ${ownMachine}`],
        });
        try {
            const context = await browser.newContext({
                baseURL: `http://${name}:${server.ports[service]}`,
                viewport: { width: 1360, height: 850 },
                reducedMotion: "reduce",
                ...options,
            });
            context.setDefaultTimeout(limit);
            const errors: string[] = [];
            // A request that meets a restart of the server is no fault of the page.
            context.on(
                "console",
                (line) =>
                    line.type() === "error" &&
                    !line.text().includes("net::ERR_CONNECTION_") &&
                    errors.push(line.text()),
            );
            context.on("weberror", (error) => errors.push(String(error.error().stack)));
            const page = await context.newPage();
            await visit(page, server).catch(async (error) => {
                console.error(
                    errors.join("\n"),
                    await page
                        .locator("body")
                        .ariaSnapshot({ timeout: 5000 })
                        .catch(() => ""),
                );
                throw error;
            });
            assert.deepEqual(errors, []);
        } finally {
            await browser.close();
        }
    } finally {
        await server.stop();
    }
}

/** A test that is one visit. The environment variable JOURNEY picks those whose name holds its text. */
export function journey(name: string, ...visit: Parameters<typeof withBrowser>) {
    test(name, { skip: !name.includes(process.env.JOURNEY ?? "") }, () => withBrowser(...visit));
}

/** Fails where axe finds something serious on the page as it stands, in light or in dark. */
export async function checkAccessibility(page: Page) {
    if (!(await page.evaluate("'axe' in window"))) await page.evaluate(axe.source);
    for (const colorScheme of ["dark", "light"] as const) {
        await page.emulateMedia({ colorScheme });
        // The frames hold strangers' mail, and run no script.
        const options: axe.RunOptions = {
            iframes: false,
            resultTypes: ["violations"],
            ...(colorScheme === "dark" && { runOnly: ["color-contrast"] }),
        };
        const { violations } = await page.evaluate<axe.AxeResults>(`axe.run(${JSON.stringify(options)})`);
        const findings = violations
            .filter(({ impact }) => impact === "serious" || impact === "critical")
            .flatMap(({ id, nodes }) => nodes.map((node) => `${id}: ${node.html} ${node.failureSummary}`));
        assert.deepEqual(findings, [], `${page.url()} in ${colorScheme}:\n${findings.join("\n")}`);
    }
}

export const button = (scope: Pick<Page, "getByRole">, name: string) =>
    scope.getByRole("button", { name, exact: true });
export const link = (scope: Pick<Page, "getByRole">, name: string | RegExp) =>
    scope.getByRole("link", { name, exact: true });
export const field = (scope: Pick<Page, "getByLabel">, label: string) => scope.getByLabel(label, { exact: true });
/** The topmost one. */
export const dialog = (page: Page) => page.getByRole("dialog").last();

export async function chooseFromMenu(page: Page, menu: string, item: string) {
    await button(page, menu).click();
    await page.getByRole("menu").getByText(item, { exact: true }).click();
}

/** Waits for a passing message and dismisses it, so that the next of the same text is a new one. */
export async function told(page: Page, text: string | RegExp) {
    const message = page.locator(".toast", { hasText: text });
    await message.waitFor();
    await message.evaluateAll((all) => all.forEach((one) => one.querySelector("button")?.click()));
    await message.waitFor({ state: "detached" });
}

export async function pickFile(
    page: Page,
    opener: Locator,
    name: string,
    content: string | Buffer,
    mimeType = "text/plain",
) {
    const [chooser] = await Promise.all([page.waitForEvent("filechooser"), opener.click()]);
    await chooser.setFiles({ name, mimeType, buffer: Buffer.from(content) });
}
