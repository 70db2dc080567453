import assert from "node:assert/strict";
import type { Page } from "playwright-core";
import { button, checkAccessibility, chooseFromMenu, dialog, field, journey, link, pickFile, told } from "../browser";
import { type Setup, waitUntil } from "../server";
import {
    answer,
    arrived,
    downloaded,
    dropFile,
    editor,
    expectFilledIn,
    fillIn,
    holds,
    logIn,
    logOut,
    mail,
    usual,
    visit,
} from "./webmail";

const withGroup = (rights: object): Setup => ({
    ...usual,
    files: { "accounts/groups.ini": { "-": [{ group: "<Default>", ...rights }] } },
});
const cell = (page: Page, name: string) => page.getByRole("cell", { name, exact: true });

async function open(page: Page, name: string) {
    await link(page, name).click();
    await page.getByRole("heading", { name, level: 1 }).waitFor();
    await page.locator(".page-body :is(.form, .list)").waitFor();
}

async function logInAgain(page: Page, password = "secret") {
    await logOut(page);
    await logIn(page, "ann", password);
}

async function deleteRow(page: Page, name: string) {
    await field(page, `Select ${name}`).check();
    await button(page, "Delete").click();
    await answer(page, "Delete");
    await told(page, "deleted.");
    assert.equal(await field(page, `Select ${name}`).count(), 0);
}

const forms: Record<string, Record<string, string | boolean>> = {
    "Personal information": {
        "First name": "Ånn",
        Surname: "Archer",
        "Display name": "Ann A.",
        Company: "A & B",
        Department: "Plans",
        Telephone: "+47 1",
        Street: "Quay 1",
        "Postal code": "5003",
        City: "Bergen",
        "State or county": "Vestland",
        Country: "Norway",
        Note: "None",
    },
    Options: {
        "Write formatted text": false,
        "Send from another of my addresses": true,
        "Sender address": "ann@example.org",
        "Have replies go to another address": true,
        "Reply address": "desk@example.org",
        "Ask for a receipt with every message": true,
        "When others ask for one": "Never send it",
        "Folder for sent messages": "Archive",
        "Allow saving drafts": false,
        "Folder for deleted messages": "Junk E-mail",
        "Clear old messages out of that folder": true,
        "When they are older than": "400",
        "Forward incoming mail": true,
        "Forward to": "a@example.org\nb@example.org",
        "Keep a copy in this mailbox": true,
        "Take turns": true,
        "Let me reset it with a security question": true,
        "Security question": "Pet?",
        Answer: "Rex",
    },
    Language: { Language: "German" },
    Signatures: {
        "Sign new messages": true,
        "Signature for new messages": "Yours, Ann",
        "Sign replies and forwards": true,
        "Signature for replies and forwards": "A.",
    },
    "Auto response": {
        "Answer incoming mail automatically": true,
        Subject: "Away",
        Text: "Back on\nMonday",
        "Have replies go to another address": true,
        "Reply address": "bob@example.org",
    },
    "Junk mail": {
        "Keep mail that the server takes for spam out of the inbox": true,
        "Let only mail from my contacts into the inbox": true,
    },
};

journey(
    "every form is saved, and shown again after a new login",
    withGroup({ allowredirectionwebmailedit: true, allowfromaddresswebmailedit: true }),
    async (page) => {
        await visit(page, "/settings/password");
        for (const [name, values] of Object.entries(forms)) {
            await open(page, name);
            await fillIn(page, values);
            await checkAccessibility(page);
            await button(page, "Save").click();
            await told(page, "Saved.");
        }
        await open(page, "Password");
        await fillIn(page, { "Current password": "wrong", "New password": "fresh", "New password again": "fresh" });
        await button(page, "Change password").click();
        await page.locator("[name=oldPassword][aria-invalid=true]").waitFor();
        await checkAccessibility(page);
        await fillIn(page, { "Current password": "secret" });
        await button(page, "Change password").click();
        await told(page, "Your password is changed.");

        await logInAgain(page, "fresh");
        await link(page, "New message").click();
        assert.match(await editor(page).inputValue(), /Yours, Ann/);
        assert.equal(await button(page, "Save draft").count(), 0);
        await link(page, "Settings").click();
        for (const [name, values] of Object.entries(forms)) {
            await open(page, name);
            await expectFilledIn(page, "Answer" in values ? { ...values, Answer: "**********" } : values);
            assert.equal(await button(page, "Undo changes").count(), 0);
        }
    },
);

journey("contacts and groups are kept, imported, exported and written to", usual, async (page, server) => {
    await visit(page, "/contacts");
    await page.getByText("No contacts").waitFor();
    await checkAccessibility(page);
    for (const [first, address] of [
        ["Bob", "bob@example.org"],
        ["Cleo", "cleo@team.example.net"],
    ] as const) {
        await button(page, "New contact").click();
        await answer(page, "Save", { "First name": first, Surname: "Baker", "Email address": address });
    }
    await button(page, "Cleo Baker").click();
    await answer(page, "Save", { City: "Oslo" });

    await chooseFromMenu(page, "Import and export", "Import from a file…");
    await pickFile(
        page,
        field(dialog(page), "CSV file"),
        "people.csv",
        "Who;Where\r\nDent, Arthur;arthur@example.net\r\nİpek;ann@example.org\r\nFay;nowhere\r\n",
    );
    await checkAccessibility(page);
    await answer(page, "Import");
    await field(page, "Display name").selectOption({ index: 1 });
    await field(page, "Email address").selectOption({ index: 2 });
    await answer(page, "Import");
    await page.getByRole("heading", { name: "2 contacts imported." }).waitFor();
    await page.getByText(/^Row 4 \(Fay\): /).waitFor();
    await answer(page, "OK");
    await checkAccessibility(page);
    await deleteRow(page, "Dent, Arthur");

    await link(page, "Groups").click();
    await button(page, "New group").click();
    await fillIn(dialog(page), { Name: "Team", "Select Bob Baker": true, "Select İpek": true });
    await checkAccessibility(page);
    await answer(page, "Save");

    await logInAgain(page);
    await open(page, "Contacts");
    await button(page, "Import and export").click();
    const [name, table] = await downloaded(page, page.getByRole("menuitem", { name: "Export" }));
    assert.equal(name, "contacts.csv");
    assert.match(table, /bob@example.org[^]*cleo@team.example.net.*Oslo[^]*İpek/);

    await link(page, "New message").click();
    await field(page, "To").pressSequentially("ip");
    await page.getByRole("option", { name: /İpek/ }).waitFor();
    // That of a Japanese keyboard on a Mac, which says only that the word is written.
    await field(page, "To").dispatchEvent("keydown", { key: "Enter", keyCode: 229 });
    assert.equal(await page.locator(".chip").count(), 0);
    await field(page, "To").fill("");
    await field(page, "To").pressSequentially("team");
    await page.getByRole("option", { name: /Team/ }).waitFor();
    await checkAccessibility(page);
    await page.keyboard.press("Enter");
    await button(page, "Send").click();
    await answer(page, "Send");
    assert.match(await arrived(server, "bob"), /To:.*bob@example.org[^]*ann@example.org/);
    await told(page, "The message is sent.");
    await page.goto("/contacts/groups");
    await deleteRow(page, "Team");
});

journey("filters and blocked senders sort incoming mail", usual, async (page, server) => {
    await visit(page, "/settings/filters");
    for (const rule of [
        { Contains: "news", Folder: "Archive" },
        { When: "The sender’s address", Contains: "@example.com", Then: "Delete it" },
        { Contains: "old", Folder: "Inbox" },
    ] as Record<string, string>[]) {
        await button(page, "New filter").click();
        await answer(page, "Save", rule);
    }
    await button(page, "Subject contains “old”").click();
    await checkAccessibility(page);
    await answer(page, "Save", { Contains: "urgent", Folder: "Sent" });
    await button(page, "Move up").last().click();
    await page.locator("tr:last-child", { hasText: "Sender contains" }).waitFor();
    await checkAccessibility(page);
    await deleteRow(page, "Sender contains “@example.com”");
    await open(page, "Blocked senders");
    for (const Address of ["*@example.com", "friend@example.net"]) {
        await button(page, "Add").click();
        await answer(page, "Block", { Address });
    }
    await field(page, "Select friend@example.net").check();
    await checkAccessibility(page);
    await button(page, "Unblock").click();
    await cell(page, "friend@example.net").waitFor({ state: "detached" });

    await logInAgain(page);
    await link(page, "Settings").click();
    await open(page, "Filters");
    assert.deepEqual(await page.locator(".list-open").allTextContents(), [
        "Subject contains “news”",
        "Subject contains “urgent”",
    ]);
    await server.deliver("ann@example.org", mail("The news"));
    await server.deliver("ann@example.org", mail("Buy", undefined, "From: pest@example.com"), "pest@example.com");
    for (const folder of ["Archive", "Junk E-mail"])
        await waitUntil(`mail in ${folder}`, () => server.count("ann", folder));
});

journey(
    "another mailbox is added and fetched from",
    { ...usual, settings: { pop3retr: { enabled: true } } },
    async (page, server) => {
        await server.deliver("bob@example.org", mail("For Bob"));
        await waitUntil("the delivery", () => server.count("bob"));
        await visit(page, "/settings/retrievals");
        const mailbox = {
            "POP3 server": "127.0.0.1",
            Port: String(server.ports.pop3),
            "User name": "bob@example.org",
            "Put it into": "Archive",
        };
        await button(page, "Add").click();
        await answer(page, "Save", { ...mailbox, Password: "wrong", "Fetch from this mailbox": false });

        await logInAgain(page);
        await page.goto("/settings/retrievals");
        await button(page, "bob@example.org@127.0.0.1").click();
        await expectFilledIn(dialog(page), mailbox);
        await checkAccessibility(page);
        await answer(page, "Save", { "Fetch from this mailbox": true });
        await button(page, "Fetch now").click();
        await page.getByText("Login details rejected with: -ERR").waitFor();
        await checkAccessibility(page);
        await button(page, "bob@example.org@127.0.0.1").click();
        await answer(page, "Save", { Password: "hidden" });
        await button(page, "Fetch now").click();
        await waitUntil("the fetched mail", () => server.count("ann", "Archive"));
        await deleteRow(page, "bob@example.org@127.0.0.1");
    },
);

journey(
    "files are stored, downloaded and attached",
    withGroup({ allowfilestorewebmailedit: true }),
    async (page, server) => {
        await visit(page, "/files");
        await pickFile(page, button(page, "Upload"), "Plan, final.txt", "the plan");
        await button(page, "Plan, final.txt").waitFor();
        await dropFile(page.locator(".page-body"), "dropped.txt", "old");
        await deleteRow(page, "dropped.txt");

        await logInAgain(page);
        await open(page, "Files");
        await checkAccessibility(page);
        assert.deepEqual(await downloaded(page, button(page, "Plan, final.txt")), ["Plan, final.txt", "the plan"]);
        await link(page, "New message").click();
        await fillIn(page, { To: "bob@example.org", Subject: "Stored" });
        await chooseFromMenu(page, "More", "Attach from your files…");
        await answer(page, "Attach", { "Select Plan, final.txt": true });
        await button(page, "Send").click();
        assert.ok(holds(await arrived(server, "bob"), "the plan"));
    },
);

const domain = {
    enabled: true,
    domain: "example.org",
    mode: 0,
    dir: "config\\accounts\\example.org\\",
    usedomainadmins: true,
    domainadmins: "ann",
};

journey(
    "a domain's administrator adds, changes and deletes users",
    { ...usual, files: { "accounts/domains.ini": { "-": [domain] } } },
    async (page, server) => {
        await visit(page, "/settings/users");
        await button(page, "bob@example.org").click();
        await answer(page, "Save", { Surname: "Baker" });
        await field(page, "Filter users").fill("baker");
        await page.getByText("1 of 2").waitFor();
        await field(page, "Filter users").fill("");
        await button(page, "New user").click();
        await fillIn(dialog(page), {
            "User name": "bob",
            Password: "third",
            "Password again": "third",
            Aliases: "sales\nhelp@example.org",
        });
        await button(dialog(page), "Save").click();
        await page.locator("[name=username][aria-invalid=true]").waitFor();
        await checkAccessibility(page);
        await answer(page, "Save", { "User name": "cleo" });

        await logInAgain(page);
        await page.goto("/settings/users");
        await button(page, "cleo@example.org").click();
        await expectFilledIn(dialog(page), {
            Aliases: "help@example.org\nsales@example.org",
            "May log in and receive mail": true,
        });
        await answer(page, "Save", { City: "Oslo" });
        await server.deliver("sales@example.org", mail("Order"));
        await waitUntil("mail for the alias", () => server.count("cleo", "INBOX", "third"));
        await checkAccessibility(page);
        await deleteRow(page, "bob@example.org");
    },
);

journey(
    "pages without their right are not offered",
    withGroup({
        allowaddressbookwebmailedit: false,
        allowfilestorewebmailedit: false,
        allowfilterswebmailedit: false,
        allowautoresponsewebmailedit: false,
        allowpasswordwebmailedit: false,
        allowpop3retrwebmailedit: false,
    }),
    async (page) => {
        await visit(page, "/contacts");
        await page.getByRole("heading", { name: "Inbox" }).waitFor();
        assert.equal(await link(page, /Contacts|Files/).count(), 0);
        await link(page, "Settings").click();
        await link(page, "Back to mail").waitFor();
        assert.deepEqual(await page.getByRole("link").allTextContents(), [
            "Back to mail",
            "Personal information",
            "Options",
            "Language",
            "Signatures",
        ]);
    },
);
