import assert from "node:assert/strict";
import type { Page } from "playwright-core";
import { button, chooseFromMenu, dialog, field, hosts, journey, pickFile, told } from "../browser";
import { type Server, waitUntil } from "../server";
import { answer, arrived, attach, editor, fillIn, holds, send, usual, visit } from "./webmail";

// All tabs of a browser share a session, and people write and read in several.

const setup = { ...usual, mailboxes: { ...usual.mailboxes, cy: "private" } };

/** Another tab of the same login. */
async function openTab(page: Page, address: string): Promise<Page> {
    const [tab] = await Promise.all([
        page.context().waitForEvent("page"),
        page.evaluate((address) => void open(address), address),
    ]);
    await tab.locator(".sheet").waitFor();
    return tab;
}

async function expectFiles(server: Server, user: string, count: number, its: string, others: string) {
    const message = await arrived(server, user, count);
    assert.ok(holds(message, its) && !holds(message, others), message);
}

for (const host of hosts) {
    journey(
        `each letter goes with its own files, at ${host}`,
        setup,
        async (page, server) => {
            await visit(page, "/compose?mailto=bob@example.org&subject=Salaries");
            let tab = page;
            await page.route(
                "**/api/composeattachmentupload*",
                async (route) => {
                    tab = await openTab(page, "/compose?mailto=cy@example.org&subject=Lunch");
                    await editor(tab).waitFor();
                    await route.continue();
                },
                { times: 1 },
            );
            await attach(page, "salaries.csv", "9000");
            await attach(tab, "menu.txt", "soup");
            await send(tab);
            await expectFiles(server, "cy", 1, "soup", "9000");

            // A draft replaces none but its own.
            await fillIn(page, { Subject: "First draft" });
            await button(page, "Save draft").click();
            await told(page, "The draft is saved.");
            await tab.goto("/compose?mailto=cy@example.org&subject=Second draft");
            await attach(tab, "menu.txt", "fish");
            await button(tab, "Save draft").click();
            await told(tab, "The draft is saved.");
            await button(page, "Save draft").click();
            await told(page, "The draft is saved.");
            assert.equal(await server.count("ann", "Drafts"), 2);

            // After a new login both put their letters together again.
            await server.restart();
            await button(page, "Send").dispatchEvent("click");
            await field(dialog(page), "Password").fill("secret");
            await button(dialog(page), "Log in").click();
            await told(page, "The message is sent.");
            await tab.locator("dialog").waitFor({ state: "detached" });
            await send(tab);
            await expectFiles(server, "bob", 1, "9000", "fish");
            await expectFiles(server, "cy", 2, "fish", "9000");
            await waitUntil("the drafts to go", async () => (await server.count("ann", "Drafts")) === 0);
        },
        { host },
    );
}

journey("a draft that is open in several tabs is sent once", setup, async (page, server) => {
    await visit(page, "/compose?mailto=bob@example.org&subject=Offer");
    await attach(page, "prices.txt", "100");
    await button(page, "Save draft").click();
    await told(page, "The draft is saved.");
    const [same, other] = [await openTab(page, page.url()), await openTab(page, page.url())];
    for (const tab of [same, other]) await button(tab, "Remove prices.txt").waitFor();
    await button(page, "Save draft").click();
    await told(page, "The draft is saved.");
    for (const tab of [page, same]) await send(tab);

    await fillIn(other, { Subject: "Better offer" });
    await button(other, "Send").click();
    await other.getByText("An earlier version of this message has already been sent").waitFor();
    await send(other);
    const sent = await arrived(server, "bob", 2);
    assert.ok(/^Subject: Better offer/m.test(sent) && holds(sent, "100"), sent);
    assert.equal(await server.count("bob"), 2);
});

journey("each tab imports its own contacts", setup, async (page) => {
    await visit(page, "/contacts");
    const tab = await openTab(page, "/contacts");
    const fileOf = (name: string) => `Display Name;Email Address\n${name};${name}@example.com\n`;
    const importInto = async (into: Page, name: string) => {
        await chooseFromMenu(into, "Import and export", "Import from a file…");
        await pickFile(into, field(dialog(into), "CSV file"), "contacts.csv", fileOf(name), "text/csv");
        await answer(into, "Import");
        await button(dialog(into), "Import").click();
        await told(into, "1 contact imported.");
    };
    await page.route(
        "**/api/addressbookimportoverwrite",
        async (route) => {
            await importInto(tab, "Bert");
            await route.continue();
        },
        { times: 1 },
    );
    await importInto(page, "Anna");
    await button(page, "Anna").waitFor();
    await button(page, "Bert").waitFor();
});
