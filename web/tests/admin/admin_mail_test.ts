import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";

import fs from "node:fs";
import net from "node:net";
import path from "node:path";
import readline from "node:readline";
import { button, checkAccessibility, chooseFromMenu, dialog, field, journey, link, pickFile, told } from "../browser";
import { type Server, curl, waitUntil } from "../server";
import {
    Script,
    answer,
    downloaded,
    fill,
    listen,
    logIn,
    newServer,
    open,
    reinitialise,
    save,
    setup,
    tab,
} from "./admin";

// What is set up in the pages has its effect on mail.

const withoutUsers = setup({ files: { "accounts/users.ini": {} } });

const mail = (subject: string, to = "ann@example.org") =>
    `From: ann@example.org\nTo: ${to}\nSubject: ${subject}\n\nHello.\n`;

async function subjects(server: Server, count: number, user: string, folder = "INBOX", password?: string) {
    await waitUntil(`mail for ${user}`, async () => (await server.count(user, folder, password)) >= count);
    return (await server.messages(user, folder, password)).map((text) => /^Subject: (.*?)\r$/m.exec(text)![1]).sort();
}

journey("the first user gets his email by the domain, not by the name of its host", withoutUsers, async (page) => {
    await logIn(page, "/first-steps");
    await fill(page, { "Primary domain": "mail.example.org" });
    for (const title of [/Who is/, /offer/]) {
        await page.getByRole("heading", { name: title }).waitFor();
        await page.locator("form .primary").click();
    }
    assert.equal(await field(page, "Domain name").inputValue(), "example.org");
});

journey("a new server gets a domain, a user with an alias and a mailing list", newServer, async (page, server) => {
    await logIn(page);
    await link(page, "Take the first steps").click();
    async function step(title: RegExp, values: Record<string, string> = {}) {
        await page.getByRole("heading", { name: title }).waitFor();
        await fill(page, values);
        await checkAccessibility(page);
        await page.locator("form .primary").click();
    }
    await step(/Who is/, { "Primary domain": "shop.example", "Admin email address": "eve@shop.example" });
    await step(/offer/);
    await step(/Which domain/);
    await step(/first mailbox/, { Name: "eve", Password: "apple", "First name": "Eve" });
    await page.getByRole("heading", { name: /leave/ }).waitFor();
    await button(page, "Back").click();
    await step(/first mailbox/);
    await field(page, "One domain’s email goes to a certain server").check();
    await step(/leave/, { "Recipient domain": "inside.example", "Its server": "192.0.2.1" });
    await step(/All is stored/);
    await told(page, "re-initialised");
    await link(page, "First steps").waitFor({ state: "detached" });
    const script = await Script.logIn(server);
    const { staticRoutes, queueLifeMins } = await script.get("outmail");
    assert.deepEqual([staticRoutes[0].route.relayHost, queueLifeMins], ["192.0.2.1", 5 * 24 * 60]);
    assert.equal((await script.get("general")).useMailLoopProtection, false);

    await open(page, "Accounts", "Domains");
    await button(page, "Add domain").click();
    await fill(page, { "Domain name": "club.example" });
    await save(page);
    await open(page, "Accounts", "Users");
    await field(page, "Domain").selectOption("club.example");
    await page.getByText("No users here").waitFor();
    await button(page, "Add user").click();
    await fill(page, { Name: "bob", Password: "pear", Aliases: "info@club.example" });
    await save(page);
    await button(page, "bob@club.example").waitFor();

    await open(page, "Accounts", "Mailing lists");
    await button(page, "Add mailing list").click();
    await fill(page, { Name: "team", "Trigger text": "", Addresses: "eve@shop.example" });
    await button(page, "Add existing…").click();
    await field(dialog(page), "Select bob@club.example").check();
    await answer(page, "Add");
    await save(page);

    for (const name of ["bob", "info", "team"]) await server.deliver(`${name}@club.example`, mail(name));
    assert.deepEqual(await subjects(server, 3, "bob@club.example", "INBOX", "pear"), ["bob", "info", "team"]);
    assert.deepEqual(await subjects(server, 1, "eve@shop.example", "INBOX", "apple"), ["team"]);
});

journey(
    "a rule from the editor and one from a preset fire",
    setup({ mailboxes: { ann: "secret", bob: "other" } }),
    async (page, server) => {
        await logIn(page, "/rules");
        await field(page, "Enable content filtering").check();
        await button(page, "Add rule").click();
        await fill(dialog(page), { Name: "Invoices" });
        async function addCondition(text: string, choices: Record<string, string>, not = false) {
            await button(dialog(page), "Add condition").click();
            for (const [label, choice] of Object.entries(choices))
                await field(dialog(page), label).selectOption({ label: choice });
            await fill(dialog(page), { Text: text });
            await field(dialog(page), "Turn it into its opposite (NOT)").setChecked(not);
            await answer(page, "Add");
        }
        await addCondition("invoice", { "Brackets before it": "(" });
        await addCondition("Bill\nNote", { Comparison: "Starts with" });
        await field(page, "Joins condition 2").selectOption("or");
        await button(dialog(page), "Add action").click();
        await fill(dialog(page), { Folder: "Archive" });
        await answer(page, "Add");
        await button(dialog(page), "Add").click();
        await page.getByText("A bracket is still open.").waitFor();
        await page.locator(".entry", { hasText: "starts with" }).click();
        await field(dialog(page), "Brackets after it").selectOption({ label: ")" });
        await answer(page, "OK");
        await addCondition("boss@", { Condition: "SMTP sender matches" }, true);
        await answer(page, "Add");
        await page
            .getByText(
                "If (Subject contains “invoice” or Subject starts with “Bill” or “Note”) and NOT SMTP sender contains “boss@”, then place it in the folder “Archive”.",
            )
            .waitFor();

        await chooseFromMenu(page, "Add from a preset", "Send copy of all incoming email");
        await fill(dialog(page), { "Send the copies to": "bob@example.org" });
        await answer(page, "Next");
        await answer(page, "Add");
        await button(page, "Move up: Send copy of all incoming email").click();
        await save(page);
        await reinitialise(page);

        for (const subject of ["Your invoice", "Bill 7", "Lunch"])
            await server.deliver("ann@example.org", mail(subject));
        await server.deliver("ann@example.org", mail("That invoice"), "boss@example.net");
        assert.deepEqual(await subjects(server, 2, "ann", "Archive"), ["Bill 7", "Your invoice"]);
        assert.deepEqual(await subjects(server, 2, "ann"), ["Lunch", "That invoice"]);
        assert.ok((await subjects(server, 2, "bob")).includes("Lunch"));
    },
);

journey("a certificate is made, and STARTTLS works with it", setup(), async (page, server) => {
    await logIn(page, "/certificates");
    await button(page, "Create certificate").click();
    await fill(dialog(page), {
        "Certificate name": "own",
        "Common name": "localhost",
        Company: "Example",
        City: "Bonn",
        "State or county": "NRW",
        "Valid for": "10",
    });
    await field(page, "Country").selectOption({ label: "Germany" });
    await checkAccessibility(page);
    await answer(page, "Create");
    await page.getByText(/In 1[01] days|In 9 days/).waitFor();
    const certificate = await downloaded(page, () => button(page, "Download own").click());

    await button(page, "Import").click();
    await pickFile(page, field(dialog(page), "Certificate"), "copy.crt", certificate);
    await pickFile(
        page,
        field(dialog(page), "Private key"),
        "copy.key",
        fs.readFileSync(path.join(server.folder, "config/certs/own.key")),
    );
    await answer(page, "Import");
    await field(page, "Select own").check();
    await button(page, "Delete").click();
    await answer(page, "Delete");
    await told(page, "1 certificate deleted.");

    await open(page, "Services", "SMTP");
    await field(page, "Use explicit SSL").check();
    await field(page, "Certificate").selectOption({ label: "copy" });
    await save(page);
    await reinitialise(page);

    const trusted = path.join(server.folder, "trusted.crt");
    fs.writeFileSync(trusted, certificate);
    const secure = [
        "--ssl-reqd",
        "--cacert",
        trusted,
        "--ipv4",
        "--mail-from",
        "a@example.net",
        "--mail-rcpt",
        "ann@example.org",
    ];
    await curl(
        [`smtp://localhost:${server.ports.smtp}/example.net`, ...secure, "--crlf", "--upload-file", "-"],
        mail("Sealed"),
    );
    assert.deepEqual(await subjects(server, 1, "ann"), ["Sealed"]);
});

/** Takes every mail, as the next server on its way. */
async function startRelay(received: string[]) {
    const relay = net.createServer(async (socket) => {
        let message: string | undefined;
        socket
            .on("error", () => {})
            .unref()
            .write("220 relay\r\n");
        readline
            .createInterface({ input: socket, crlfDelay: Infinity })
            .on("error", () => {})
            .on("line", (line) => {
                if (message !== undefined && line !== ".") return void (message += `${line}\r\n`);
                if (message !== undefined) received.push(message);
                message = line === "DATA" ? "" : undefined;
                socket.write(line === "DATA" ? "354 Go on\r\n" : line === "QUIT" ? "221 Bye\r\n" : "250 OK\r\n");
            });
    });
    return listen(relay);
}

const verifyDkim = `
import dkim, sys
name, record = sys.argv[1:]
print(dkim.verify(sys.stdin.buffer.read(), dnsfunc=lambda asked, timeout=0: record.encode() if asked.decode() == name + "." else None))`;

journey(
    "a DKIM key is made, and its record verifies a sent mail",
    setup(),
    async (page, server) => {
        const received: string[] = [];
        const port = await startRelay(received);
        await logIn(page, "/outgoing");
        await field(page, "How email is sent").selectOption({ index: 1 });
        await fill(page, { "SMTP relay host": "127.0.0.1", "SMTP relay port": String(port) });
        await button(page, "Test outgoing route").click();
        await dialog(page).getByText("Completed, no errors found.").waitFor();
        await answer(page, "Close");

        await tab(page, "DKIM").click();
        await button(page, "Add DKIM domain").click();
        await button(page, "Generate DKIM key").click();
        const copied = [];
        for (const part of ["name", "value"]) {
            await button(page, `Copy DNS TXT record ${part}`).click();
            copied.push(await page.evaluate(() => navigator.clipboard.readText()));
        }
        await answer(page, "Add");
        await save(page);
        await reinitialise(page);

        const sending = [
            "--user",
            "ann@example.org:secret",
            "--mail-from",
            "ann@example.org",
            "--mail-rcpt",
            "cleo@example.net",
        ];
        await curl(
            [`smtp://127.0.0.1:${server.ports.smtp}/example.org`, ...sending, "--crlf", "--upload-file", "-"],
            mail("Signed", "cleo@example.net"),
        );
        const input = await waitUntil("the mail at the relay", () => received.find((text) => text.includes("Signed")));
        assert.equal(
            execFileSync("/usr/bin/python3", ["-c", verifyDkim, ...copied], { input })
                .toString()
                .trim(),
            "True",
        );
    },
    { permissions: ["clipboard-read"] },
);

journey(
    "after a backup a deleted user comes back with his mail",
    setup({ mailboxes: { ann: "secret", bob: "other" } }),
    async (page, server) => {
        await server.deliver("bob@example.org", mail("Keep me"));
        await subjects(server, 1, "bob");
        await logIn(page, "/backup");
        await button(page, "Estimate size").click();
        await page.getByRole("cell", { name: "In all" }).waitFor();
        await checkAccessibility(page);
        await button(page, "Back up").click();
        const archive = await downloaded(page, () => button(page, "Download").click());

        await open(page, "Accounts", "Users");
        await field(page, "Select bob").check();
        await button(page, "Delete").click();
        await field(page, "Also delete their email and files").check();
        await answer(page, "Delete");
        await told(page, "1 user deleted.");
        assert.ok(!fs.existsSync(path.join(server.folder, "config/accounts/example.org/bob")));

        await open(page, "Tools", "Restore");
        await pickFile(page, field(page, "Archive"), "backup.ovx", archive);
        await button(page, "Open archive").click();
        await button(page, "Restore…").click();
        await answer(page, "Restore");
        await reinitialise(page);
        assert.deepEqual(await subjects(server, 1, "bob"), ["Keep me"]);
    },
);
