import assert from "node:assert/strict";
import type { Page } from "playwright-core";
import { Script, logIn as administrate, enterLogin, setup } from "./admin/admin";
import { button, dialog, field, journey, told } from "./browser";
import { answer, expectFilledIn, fillIn, visit } from "./webmail/webmail";

// Pages stay open while others work on the same. Both changes stay, and where both changed the same, the last save wins.

async function save(page: Page, values: Record<string, string | boolean>) {
    await fillIn(page, values);
    await button(page, "Save").click();
    await told(page, "Saved.");
}

async function deleteRow(page: Page, name: string) {
    await field(page, `Select ${name}`).check();
    await button(page, "Delete").click();
    await answer(page, "Delete");
    await told(page, "deleted.");
}

/** Another tab of the same login, where the same page is open. */
async function duplicate(page: Page): Promise<Page> {
    const [tab] = await Promise.all([page.context().waitForEvent("page"), page.evaluate("void open(location.href)")]);
    await tab.locator(".page-body :is(.form, .list)").waitFor();
    return tab;
}

async function expectRows(page: Page, names: string[]) {
    await page.reload();
    await page.locator(".list").waitFor();
    assert.deepEqual(await page.locator(".list-open").allTextContents(), names);
}

const domain = { enabled: true, domain: "example.org", mode: 0, dir: "config\\accounts\\example.org\\" };

journey(
    "two windows leave each other's work alone",
    setup({
        services: ["webmail", "remoteadmin"],
        mailboxes: { ann: "secret", bob: "hidden" },
        files: { "accounts/domains.ini": { "-": [{ ...domain, usedomainadmins: true, domainadmins: "ann" }] } },
    }),
    async (page, server) => {
        // A record.
        await visit(page, "/settings/personal");
        const tab = await duplicate(page);
        await save(page, { City: "Oslo", Surname: "Archer" });
        await save(tab, { Telephone: "+47 1", Surname: "Baker" });
        await page.reload();
        await field(page, "City").waitFor();
        await expectFilledIn(page, { City: "Oslo", Telephone: "+47 1", Surname: "Baker" });

        // Lists.
        for (const [address, add, name, title, more] of [
            [
                "/settings/filters",
                "New filter",
                "Contains",
                (text: string) => `Subject contains “${text}”`,
                { Folder: "Archive" },
            ],
            [
                "/settings/retrievals",
                "Add",
                "User name",
                (text: string) => `${text}@pop.example`,
                { "POP3 server": "pop.example", Password: "secret" },
            ],
        ] as const) {
            await page.goto(address);
            for (const text of ["one", "two", "three"]) {
                await button(page, add).click();
                await answer(page, "Save", { ...more, [name]: text });
            }
            await tab.goto(address);
            await button(tab, title("two")).click();
            await field(dialog(tab), name).waitFor();
            await deleteRow(page, title("one"));
            await answer(tab, "Save", { [name]: "second" });
            await deleteRow(page, title("three"));
            await expectRows(page, [title("second")]);
        }
        await page.goto("/settings/junk");
        await field(page, "Keep mail from blocked senders out of the inbox").waitFor();
        await tab.goto("/settings/blocked");
        await button(tab, "Add").click();
        await answer(tab, "Block", { Address: "*@example.com" });
        await save(page, { "Keep mail that the server takes for spam out of the inbox": true });
        await expectFilledIn(page, { "Keep mail from blocked senders out of the inbox": true });

        // Another editor.
        await page.goto("/settings/users");
        await button(page, "bob@example.org").click();
        await field(dialog(page), "City").waitFor();
        const script = await Script.logIn(server);
        const named = { originalUser: "bob", originalDomain: "example.org" };
        const bob = await script.get("user?user=bob&domain=example.org");
        await script.post("user", { ...bob, ...named, telephoneNumber: "2", aliasAddresses: ["sales@example.org"] });
        await answer(page, "Save", { City: "Bergen" });
        const { townCity, telephoneNumber, aliasAddresses } = await script.get("user?user=bob&domain=example.org");
        assert.deepEqual([townCity, telephoneNumber, aliasAddresses], ["Bergen", "2", '["sales@example.org"]']);

        // Remote Admin.
        const admin = await page.context().newPage();
        await administrate(admin, `${server.url("remoteadmin")}/general`);
        const other = await duplicate(admin);
        await save(admin, { "Maximum email size": "5000", "Start delay": "7" });
        await script.post("general", { maxAccountSizeKB: 70000 });
        await save(other, { "Hide on load": true, "Start delay": "8" });
        const all = { "Maximum email size": "5000", "Maximum account size": "70000", "Hide on load": true };
        await expectFilledIn(other, { ...all, "Start delay": "8" });

        // After a new login the server knows no page any more, which then says what was changed on it.
        await fillIn(admin, { "Maximum email size": "6000" });
        await server.restart();
        await button(admin, "Save").dispatchEvent("click"); // the page may have noticed, and covers it
        await enterLogin(admin);
        await told(admin, "Saved.");
        await expectFilledIn(admin, { ...all, "Maximum email size": "6000", "Start delay": "8" });
    },
);
