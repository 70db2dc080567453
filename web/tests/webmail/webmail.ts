import assert from "node:assert/strict";
import fs from "node:fs";
import type { Locator, Page } from "playwright-core";
import { button, dialog, field, link, pickFile, told } from "../browser";
import { type Server, type Setup, waitUntil } from "../server";

// What the journeys through WebMail share.

export const usual: Setup = { services: ["webmail"], mailboxes: { ann: "secret", bob: "hidden" } };

export async function logIn(page: Page, user = "ann", password = "secret") {
    await field(page, "Email address").fill(`${user}@example.org`);
    await field(page, "Password").fill(password);
    await button(page, "Log in").click();
    await page.locator(".sheet").waitFor();
}

export async function visit(page: Page, address = "/") {
    await page.goto(address);
    await logIn(page);
}

export async function logOut(page: Page) {
    await page.locator(".user-button").click();
    await page.getByRole("menuitem", { name: "Log out" }).click();
    await button(page, "Log in").waitFor();
}

export const row = (page: Page, subject: string) => page.getByRole("option").filter({ hasText: subject });
export const body = (page: Page) => page.frameLocator(".body-frame").locator("body");
export const editor = (page: Page) => page.getByRole("textbox", { name: "Message text" });

export async function attach(page: Page, name: string, content: string) {
    await pickFile(page, button(page, "Attach files"), name, content);
    await button(page, `Remove ${name}`).waitFor();
}

export async function send(page: Page) {
    await button(page, "Send").click();
    await told(page, "The message is sent.");
}

export async function openFolder(page: Page, name: string) {
    await link(page, new RegExp(`^${name}( \\d+ unread)?$`)).click();
    await page.getByRole("heading", { name, exact: true }).waitFor();
    await page.locator(".list-room[aria-busy=false]").waitFor();
}

export async function expectSubjects(page: Page, subjects: string[]) {
    const shown = async () => (await page.locator("[aria-busy=false] .row-subject").allTextContents()).join();
    await waitUntil(`the list ${subjects}`, async () => (await shown()) === subjects.join());
}

export async function expectPictures(scope: Locator, count: number) {
    const loaded = () =>
        scope
            .locator("img:not([src^='blob:'])") // those are on their way
            .evaluateAll((all: HTMLImageElement[]) => all.filter((one) => one.naturalWidth > 0).length);
    await waitUntil(`${count} pictures`, async () => (await loaded()) === count);
}

/** Fills fields by their labels: a text, a switch, or the label of a choice. */
export async function fillIn(scope: Page | Locator, values: Record<string, string | boolean>) {
    for (const [label, value] of Object.entries(values)) {
        const control = field(scope, label);
        if (typeof value === "boolean") await control.setChecked(value);
        else if (await control.evaluate((element) => element.matches("select")))
            await control.selectOption({ label: value });
        else await control.fill(value);
    }
}

export async function expectFilledIn(scope: Page | Locator, values: Record<string, string | boolean>) {
    for (const [label, value] of Object.entries(values)) {
        const shown = await field(scope, label).evaluate((element: HTMLInputElement) => {
            if (element instanceof HTMLSelectElement) return element.selectedOptions[0]?.label;
            return element.type === "checkbox" ? element.checked : (element.value ?? element.textContent);
        });
        assert.equal(shown, value, label);
    }
}

/** Fills the dialog that is open, submits it and waits until it has gone. */
export async function answer(page: Page, action: string, values: Record<string, string | boolean> = {}) {
    const open = await dialog(page).elementHandle();
    await fillIn(dialog(page), values);
    await button(dialog(page), action).click();
    await open!.waitForElementState("hidden");
}

export async function dropFile(target: Locator, name: string, content: string) {
    const dataTransfer = await target.page().evaluateHandle(
        ({ name, content }) => {
            const transfer = new DataTransfer();
            transfer.items.add(new File([content], name));
            return transfer;
        },
        { name, content },
    );
    await target.dispatchEvent("drop", { dataTransfer });
}

/** As a person does it: of a folder a browser gives a page no more than its name. */
export async function dropFromDesktop(target: Locator, file: string) {
    const { x, y } = (await target.boundingBox())!;
    const data = { items: [], files: [file], dragOperationsMask: 1 };
    const browser = await target.page().context().newCDPSession(target.page());
    for (const type of ["dragEnter", "dragOver", "drop"] as const)
        await browser.send("Input.dispatchDragEvent", { type, x, y, data });
}

/** The name and content of what a click downloads. */
export async function downloaded(page: Page, opener: Locator): Promise<[string, string]> {
    const [download] = await Promise.all([page.waitForEvent("download"), opener.click()]);
    return [download.suggestedFilename(), fs.readFileSync(await download.path(), "utf8")];
}

export const picture = Buffer.from(
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==",
    "base64",
);

const base64 = (content: string | Buffer) => Buffer.from(content).toString("base64");

let boundaries = 0;

export function multipart(type: string, ...parts: string[]): string {
    const boundary = `boundary-${++boundaries}-`;
    return `Content-Type: multipart/${type}; boundary="${boundary}"\n\n${parts.map((part) => `--${boundary}\n${part}\n`).join("")}--${boundary}--\n`;
}

export const textPart = (text: string, type = "plain") => `Content-Type: text/${type}; charset=utf-8\n\n${text}`;
export const picturePart = (id: string) =>
    `Content-Type: image/png\nContent-ID: <${id}>\nContent-Transfer-Encoding: base64\n\n${base64(picture)}`;
export const filePart = (name: string, content: string) =>
    `Content-Type: application/octet-stream\nContent-Disposition: attachment; filename="${name}"\nContent-Transfer-Encoding: base64\n\n${base64(content)}`;

export function mail(
    subject: string,
    content = textPart("Hello"),
    headers = "From: Bob Baker <bob@example.org>",
): string {
    return `${headers}\nTo: ann@example.org\nSubject: ${subject}\nMIME-Version: 1.0\n${content}\n`;
}

/** Hands mail for Ann to SMTP, one after the other, and waits until it is in her inbox. */
export async function receive(server: Server, ...messages: string[]) {
    for (const message of messages) {
        const before = await server.count("ann");
        await server.deliver("ann@example.org", message);
        await waitUntil("the delivery", async () => (await server.count("ann")) > before);
    }
}

/** Whether a message that `arrived` has an attachment of this content. */
export const holds = (message: string, content: string) => message.includes(base64(content).replaceAll("=", ""));

/** The latest message of a user's inbox, once there are so many, with soft line breaks taken out. */
export async function arrived(server: Server, user: string, count = 1): Promise<string> {
    await waitUntil(`mail for ${user}`, async () => (await server.count(user)) >= count);
    return (await server.messages(user)).at(-1)!.replaceAll("=\r\n", "").replaceAll("=3D", "=");
}
