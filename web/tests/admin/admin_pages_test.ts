import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import fs from "node:fs";
import net from "node:net";
import path from "node:path";
import type { Page, Route } from "playwright-core";
import { button, checkAccessibility, chooseFromMenu, dialog, field, journey, link, pickFile, told } from "../browser";
import { waitUntil } from "../server";
import {
    Script,
    type Values,
    answer,
    downloaded,
    enterLogin,
    fill,
    listen,
    logIn,
    open,
    reinitialise,
    save,
    setup,
    tab,
} from "./admin";

const focused = (page: Page) => page.evaluate(() => document.activeElement?.getAttribute("name"));
const listed = (page: Page, names: string[]) =>
    waitUntil(
        `the rows ${names}`,
        async () => String(await page.locator(".list-open").allTextContents()) === String(names),
    );

journey("a save tells what went wrong, and loses nothing that was typed", setup(), async (page, server) => {
    await logIn(page, "/general?tab=administrator");
    await field(page, "Password").press("End");
    await field(page, "Password").press("Backspace");
    await tab(page, "Advanced").click();
    await fill(page, { "Thread pool size": "7" });
    await button(page, "Save").click();
    await page.getByRole("alert").getByText("This is needed.").waitFor();
    assert.equal(await focused(page), "adminPass");
    await fill(page, { Password: "s3cret" });
    await button(page, "Save").click();
    await page.getByText("Only 50 to 1000 threads are permitted.").waitFor();
    assert.equal(await focused(page), "threadPoolSize");

    await fill(page, { "Thread pool size": "70" });
    await link(page, "Logging").click();
    await answer(page, "Keep editing");
    await server.restart();
    await button(page, "Save").click();
    await page.getByRole("heading", { name: "Log in again" }).waitFor();
    await enterLogin(page);
    await told(page, "Saved.");
    const script = await Script.logIn(server);
    assert.equal((await script.get("general")).threadPoolSize, 70);

    await script.post("group", { originalGroup: "<Default>", maxRedirectionEntries: 1 });
    await page.goto("/users/edit?name=ann&domain=example.org&tab=delivery");
    await field(page, "Redirect email").check();
    await fill(page, { "Redirect to": "a@example.net\nb@example.net" });
    const editor = spawn("flock", [path.join(server.folder, "config/accounts/editsync"), "sh", "-c", "echo; cat"]);
    try {
        await once(editor.stdout, "data");
        await button(page, "Save").click();
        await page.getByRole("heading", { name: "Nothing was stored" }).waitFor();
    } finally {
        editor.stdin.end();
    }
    await once(editor, "close");
    await answer(page, "Try again");
    await page.getByText("There is no room for “b@example.net”: this list is full.").waitFor();
});

journey("a form from before a restart replaces no list, and shows it anew", setup(), async (page, server) => {
    await logIn(page, "/users/edit?name=ann&domain=example.org");
    await fill(page, { Aliases: "mine@example.org" });
    await server.restart();
    const script = await Script.logIn(server);
    const ann = await script.get("user?user=ann&domain=example.org");
    const names = { originalUser: "ann", originalDomain: "example.org" };
    await script.post("user", { ...ann, ...names, aliasAddresses: ["others@example.org"] });
    await button(page, "Save").click();
    await enterLogin(page);
    await page.getByText("Nothing was saved: a list in here may have changed").waitFor();
    assert.equal(await field(page, "Aliases").inputValue(), "others@example.org");
    await fill(page, { Aliases: "others@example.org\nmine@example.org" });
    await save(page);
});

journey("a re-initialise that takes the page's port away warns first", setup(), async (page, server) => {
    await logIn(page, "/remote-admin");
    await fill(page, { Ports: "1" });
    await save(page);
    await page.reload();
    await button(page, "Re-initialise now").click();
    await dialog(page).getByText("http://127.0.0.1:1.").waitFor();
    await answer(page, "Cancel");
    await fill(page, { Ports: String(server.ports.remoteadmin) });
    await save(page);
    await reinitialise(page);
    await button(page, "Re-initialise now").waitFor({ state: "detached" });
});

journey("through a tunnel only a real loss is warned of", setup(), async (page, server) => {
    const tunnel = net.createServer((near) => {
        const far = net.connect(server.ports.remoteadmin!, "127.0.0.1");
        for (const end of [near, far]) end.on("error", () => {}).unref();
        near.pipe(far).pipe(near);
    });
    await logIn(page, `http://127.0.0.1:${await listen(tunnel)}/remote-admin`);
    await save(page);
    await reinitialise(page);

    async function isWarned(text: string) {
        await save(page);
        await button(page, "Re-initialise now").click();
        await dialog(page).getByText(text).waitFor();
        await answer(page, "Cancel");
    }
    await field(page, "Bind to IP address").selectOption({ label: "Listen only on certain IP addresses" });
    await fill(page, { "IP addresses": "127.0.0.2" });
    await isWarned("listens only on 127.0.0.2.");
    await fill(page, { Ports: "1" });
    await isWarned(`close port ${server.ports.remoteadmin}.`);
});

journey(
    "the keyboard keeps its place in lists",
    setup({ mailboxes: { ann: "secret", bob: "other" } }),
    async (page, server) => {
        await (await Script.logIn(server)).post("domain", { domain: "example.net" });
        await logIn(page, "/users?domain=example.net");
        await field(page, "Domain").press("ArrowDown");
        await listed(page, ["ann@example.org", "bob@example.org"]);
        await field(page, "Domain").and(page.locator(":focus")).waitFor();

        await field(page, "Filter users").fill("example");
        await button(page, "ann@example.org").press("ArrowDown");
        await page.keyboard.press("Enter");
        await page.getByRole("heading", { name: "bob@example.org" }).waitFor();
        await page.goBack();
        assert.equal(await field(page, "Filter users").inputValue(), "example");
    },
);

journey("a job that fails says so, and offers no download", setup(), async (page) => {
    await logIn(page, "/backup");
    await field(page, "Where to").selectOption({ label: "A file on the server" });
    await fill(page, { Archive: "nowhere/backup.ovx" });
    await button(page, "Back up").click();
    await page.getByText("Failed.").waitFor();
    assert.equal(await button(page, "Download").count(), 0);
});

journey("a running job is found after a reload, and nothing starts over it unasked", setup(), async (page) => {
    const silent = net.createServer((socket) => socket.on("error", () => {}).unref());

    await logIn(page, "/retrievals");
    await button(page, "Add POP3 retrieval").click();
    await fill(dialog(page), { Host: "127.0.0.1", Port: String(await listen(silent)) });
    await button(page, "Test POP3 retrieval").click();
    await button(page, "Stop").waitFor();

    page.once("dialog", (question) => question.accept());
    await page.goto("/look-ups");
    await field(page, "Look-up").selectOption({ label: "DNS list: the name servers of this machine" });
    await button(page, "Look up").click();
    await answer(page, "Let it run");
    await button(page, "Running: Retrieval test").click();
    await checkAccessibility(page);
    await button(page, "Stop").click();
    await page.getByText("Stopped.").waitFor();
    await answer(page, "Close");
    await button(page, "Look up").click();
    await page.getByRole("region", { name: "Look-up" }).getByText("Completed").waitFor();
});

journey("users are imported, moved, cloned, renamed and exported", setup(), async (page, server) => {
    const script = await Script.logIn(server);
    await script.post("domain", { domain: "example.net" });
    await script.post("group", { group: "Staff" });
    await logIn(page, "/users");
    await chooseFromMenu(page, "Import / export", "Import users…");
    await pickFile(
        page,
        field(page, "CSV file"),
        "people.csv",
        "Login,Word,Team\r\nbob,one,Staff\r\ncleo,two,<Default>\r\nno good,three,Staff\r\n",
    );
    await answer(page, "Next");
    await field(page, "The first row").selectOption({ label: "Holds the titles of the columns" });
    for (const [label, column] of Object.entries({ User: /Login/, Password: /Word/, Group: /Team/ })) {
        const select = field(dialog(page), label);
        await select.selectOption({ label: (await select.getByText(column).textContent())! });
    }
    await answer(page, "Import");
    await page.getByRole("heading", { name: "2 users imported, 1 failed." }).waitFor();
    await page.getByText("Create User (no good@example.org): Invalid user name.").waitFor();
    await answer(page, "OK");
    await chooseFromMenu(page, "Import / export", "Import users…");
    await pickFile(page, field(page, "CSV file"), "plain.csv", "fay,fay\r\n");
    await answer(page, "Next");
    await field(page, "The first row").selectOption({ label: "Is a user like the others" });
    await field(dialog(page), "User").selectOption({ index: 1 });
    await field(dialog(page), "Password").selectOption({ index: 2 });
    let held: Route | undefined;
    await page.route("**/api/importuserscsv?*", (route) => void (held = route), { times: 1 });
    await button(dialog(page), "Import").click();
    const slow = await waitUntil("the request", () => held);
    await button(dialog(page), "Cancel").click();
    await answer(page, "Discard");
    await told(page, "The import goes on.");
    await slow.continue();
    await told(page, "1 user imported.");

    await field(page, "Select all").check();
    await field(page, "Select ann").uncheck();
    await button(page, "Move").click();
    await field(page, "To the domain").selectOption({ label: "example.net" });
    await answer(page, "Move");
    await listed(page, ["ann@example.org"]);
    const moved = (await script.get("users?domain=example.net")).users;
    assert.deepEqual(
        moved.map(({ name, group }: Values) => [name, group]),
        [
            ["bob", "Staff"],
            ["cleo", "<Default>"],
            ["fay", "<Default>"],
        ],
    );

    await field(page, "Select ann").check();
    await button(page, "Clone").click();
    await fill(page, { "Name of the new user": "dan" });
    await answer(page, "Clone");
    for (const name of ["danny", "daniel"]) {
        await fill(page, { Name: name });
        await save(page);
        await page.getByRole("heading", { name: `${name}@example.org` }).waitFor();
    }
    await link(page.getByRole("main"), "Users").click();
    await listed(page, ["ann@example.org", "daniel@example.org"]);
    await field(page, "Filter users").fill("IEL");
    await listed(page, ["daniel@example.org"]);
    await chooseFromMenu(page, "Import / export", "Export all users…");
    assert.match(String(await downloaded(page, () => answer(page, "Export"))), /Staff,bob,bob@example\.net/);

    await open(page, "Accounts", "Groups");
    await field(page, "Select all").check();
    await button(page, "Delete").click();
    await answer(page, "Delete");
    await listed(page, ["<Default>"]);
    await open(page, "Accounts", "Domains");
    await field(page, "Select example.net").check();
    await button(page, "Delete").click();
    await answer(page, "Delete");
    await listed(page, ["example.org"]);
    await open(page, "Tools", "Cleanup");
    await button(page, "Search for unused files").click();
    await field(page, "Select all").check();
    await button(page, "Delete").click();
    await answer(page, "Delete");
    await waitUntil("the cleanup", () => !fs.existsSync(path.join(server.folder, "config/accounts/example.net")));
});

journey("what cannot be moved here changes nothing, and the page says why", setup(), async (page, server) => {
    const script = await Script.logIn(server);
    const database = { odbcConnectString: `Driver=SQLite3;Database=${path.join(server.folder, "users.db")}` };
    await script.post("odbc/createtables", database);
    await script.post("general", database);
    await logIn(page, "/transfers");
    await page.getByText("The file system is in use").waitFor();
    await field(page, "Direction").selectOption("ODBC to file system");
    await button(page, "Convert").click();
    await dialog(page).getByText("It loses nobody, and no password changes.").waitFor();
    await answer(page, "Convert");
    const conversion = page.getByRole("region", { name: "ODBC transfer" });
    await conversion.getByText("Failed.").waitFor();
    await conversion.getByText("the table has no users").waitFor();
    await checkAccessibility(page);

    await fill(page, { "Folder of the previous installation": path.join(server.folder, "config") });
    await button(page, "Transfer").click();
    await answer(page, "Transfer");
    const transfer = page.getByRole("region", { name: "Transfer from an installation" });
    await transfer.getByText("this is no installation's program folder").waitFor();
    assert.equal(await button(page, "Re-initialise now").count(), 0);
});

journey("a shared address book takes contacts from a file and from the users", setup(), async (page, server) => {
    await logIn(page, "/books/edit");
    await fill(page, { Name: "All" });
    await chooseFromMenu(page, "Import / export", "Import contacts…");
    await pickFile(page, field(page, "CSV file"), "old.csv", "Who,Where\r\nCleo,cleo@example.net\r\n");
    await answer(page, "Import");
    await field(page, "Display name").selectOption({ index: 1 });
    await field(dialog(page), "Email address").selectOption({ index: 2 });
    await answer(page, "Import");
    await button(page, "Add users…").click();
    await answer(page, "Add");
    await button(page, "Add group").click();
    await fill(dialog(page), { Name: "Friends" });
    await field(dialog(page), "Cleo").check();
    await answer(page, "Add");
    await button(page, "Cleo").click();
    await fill(dialog(page), { "Display name": "Cleopatra" });
    await answer(page, "OK");
    assert.match(
        String(await downloaded(page, () => chooseFromMenu(page, "Import / export", "Export contacts"))),
        /Cleopatra/,
    );
    await save(page);

    const book = await (await Script.logIn(server)).get("sharedaddressbook?name=All");
    assert.deepEqual(
        JSON.parse(book.entries).map(({ email }: Values) => email),
        ["ann@example.org", "cleo@example.net"],
    );
    assert.deepEqual(JSON.parse(book.groups)[0].members, ["Cleopatra"]);
});

journey("the test of a mailing list takes dead addresses out of the form", setup(), async (page) => {
    await logIn(page, "/lists/edit?domain=example.org");
    await fill(page, { Addresses: "ann@example.org\nno address" });
    await button(page, "Test addresses").click();
    await answer(page, "Remove 1 address");
    assert.equal(await field(page, "Addresses").inputValue(), "ann@example.org");
});

journey("the Bayesian filter learns, and a scanner is picked and tested", setup(), async (page, server) => {
    await server.deliver("ann@example.org", "Subject: Cheap pills\n\nBuy cheap pills today.\n");
    await logIn(page, "/spam?tab=bayesian");
    await button(page, "Switch it on").click();
    await field(page, "Enable Bayesian filtering").check();
    await save(page);
    await reinitialise(page);
    await button(page, "Learn spam…").click();
    await button(page, "Choose…").click();
    await answer(page, "ann@example.org");
    await fill(dialog(page), { Folder: "Inbox" });
    await answer(page, "Learn");
    await answer(page, "Close");
    await page.locator(".readout", { hasText: /1 SPAM|SPAM\D*1/i }).waitFor();

    fs.writeFileSync(path.join(server.folder, "config/scan"), '#!/bin/sh\n! grep -q EICAR "$1"\n', { mode: 0o755 });
    await open(page, "Filtering", "Virus scanners");
    await button(page, "Add scanner").click();
    await fill(dialog(page), { Name: "Own", Arguments: "%s" });
    await button(page, "Browse…").click();
    await button(dialog(page), "config").click();
    await button(dialog(page), "scan").waitFor();
    await checkAccessibility(page);
    await answer(page, "scan");
    await button(page, "Test scanner").click();
    await page.getByText("The scanner found the harmless test virus.").waitFor();
    await answer(page, "OK");
    await answer(page, "Add");
    await save(page);
});

const guarded = setup({ settings: { pop3: { useantihammering: true } } });

journey("who guesses passwords is in the log, and is released", guarded, async (page, server) => {
    await logIn(page, "/blocked");
    await page.getByText("No address is blocked").waitFor();
    for (let tries = 0; tries < 6; tries++) {
        const guesser = net.connect({ host: "127.0.0.1", port: server.ports.pop3!, localAddress: "127.0.0.9" });
        guesser
            .on("error", () => {})
            .unref()
            .resume()
            .write(`USER ann\r\nPASS <b>${tries}\r\n`);
    }
    await field(page, "Select 127.0.0.9 (ann@example.org)").check();
    assert.match(String(await downloaded(page, () => button(page, "Download").click())), /127\.0\.0\.9/);
    await button(page, "Release").click();
    await told(page, "1 address released.");

    await open(page, "Logs", "Server logs");
    await button(page, "pop3_0.txt").click();
    await button(page, "Failures only").click();
    await page.locator(".log-lines").getByText("127.0.0.9").first().waitFor();
    await field(page, "Filter lines").fill("(nothing like it");
    await page.getByText("No line matches.").waitFor();
});

journey("the smaller errands reach the server", setup(), async (page, server) => {
    const script = await Script.logIn(server);
    await script.post("general", { primaryDomain: "mail.example.org" });
    await script.post("domain", { domain: "example.net" });
    await script.post("mailinglist", { ...(await script.get("mailinglist?domain=example.org")), user: "team" });
    await server.deliver("ann@example.org", "Subject: Hello\n\nHello.\n");
    await server.count("ann");

    await logIn(page, "/ldap?tab=databases");
    await button(page, "Add database").click();
    await fill(dialog(page), { Name: "staff" });
    await field(page, "example.org").check();
    await answer(page, "Add");
    await save(page);
    assert.equal((await script.get("ldap")).databases[0].outputFilePath, "config\\ldap\\staff.ldap");

    await page.goto("/messages?tab=other");
    await fill(page, { "Of a new user": "One\nTwo" });
    await save(page);
    const signature = async () =>
        (await script.get("messages")).messages.find(({ id }: Values) => id === "signatureDefault");
    assert.equal((await signature()).text, "One\r\nTwo");
    await button(page, "Restore default").click();
    await save(page);
    assert.equal((await signature()).text, (await signature()).default);

    await page.goto("/lists");
    await field(page, "Select team").check();
    await button(page, "Move").click();
    await answer(page, "Move");
    assert.equal((await script.get("mailinglists?domain=example.net")).mailingLists[0].name, "team");

    await page.goto("/general?tab=odbc");
    await fill(page, { "Connection text": "DSN=users", Table: "" });
    await button(page, "Test database").click();
    await dialog(page).getByText("The table’s name is missing or invalid.").waitFor();
    await answer(page, "OK");
    await button(page, "Undo changes").click();

    await page.goto("/outgoing?tab=route");
    await field(page, "Use DNS hosts").check();
    await fill(page, { "DNS hosts": "192.0.2.53, 192.0.2.54\n::1" });
    await save(page);
    assert.equal((await script.get("outmail")).dns, "192.0.2.53\n192.0.2.54\n::1");

    await page.goto("/outgoing?tab=queue");
    await button(page, "Clear queue…").click();
    await answer(page, "Clear queue");
    await told(page, "0 emails deleted.");

    await page.goto("/diagnostics");
    assert.match(String(await downloaded(page, () => button(page, "Download report").click())), /example\.org/);

    await page.goto("/account-logs");
    await button(page, "Choose a user").click();
    await answer(page, "ann@example.org");
    await page.locator(".list-open").first().click();
    await page.locator(".log-lines").getByText("Success").first().waitFor();
});
