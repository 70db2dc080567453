import assert from "node:assert/strict";
import fs from "node:fs";
import path from "node:path";
import type { Locator, Page, Route } from "playwright-core";
import { button, checkAccessibility, chooseFromMenu, dialog, field, journey, link, pickFile, told } from "../browser";
import { type Server, waitUntil } from "../server";
import {
    answer,
    arrived,
    attach,
    body,
    dropFile,
    dropFromDesktop,
    editor,
    expectPictures,
    expectSubjects,
    filePart,
    fillIn,
    holds,
    mail,
    multipart,
    openFolder,
    picture,
    picturePart,
    receive,
    row,
    send,
    textPart,
    usual,
    visit,
} from "./webmail";

const original = mail(
    "Plans",
    multipart(
        "mixed",
        multipart("related", textPart('<p>Old words <img src="cid:dot"></p>', "html"), picturePart("dot")),
        filePart("plan.txt", "the plan"),
        filePart("secret.txt", "not for Bob"),
    ),
);

async function insertPicture(page: Page, nowShown: number) {
    await pickFile(page, button(page, "Insert a picture"), "my dot.png", picture, "image/png");
    await expectPictures(editor(page), nowShown);
}

/** Every picture of the text is a part of the message. */
function assertPictures(message: string, count: number) {
    const ids = [...message.matchAll(/src="cid:([^"]+)"/g)].map(([, id]) => id);
    assert.equal(ids.length, count);
    for (const id of ids) assert.ok(message.includes(`Content-ID: <${id}>`), id);
    assert.equal(message.split("Content-Type: image/png").length - 1, count);
    assert.doesNotMatch(message, /(Compose|Email)Attachment/);
}

journey("a reply with a picture and an attachment", usual, async (page, server) => {
    await receive(server, original);
    await visit(page);
    await row(page, "Plans").click();
    await button(page, "Reply").click();
    await expectPictures(editor(page), 1);
    await page.keyboard.type("Dear Bob\nNew words ");
    await button(page, "Bold").click();
    await page.keyboard.type("in bold");
    await insertPicture(page, 2);
    await attach(page, "figures.txt", "1 2 3");
    await checkAccessibility(page);
    await chooseFromMenu(page, "More", "Importance, receipt, copy…");
    await answer(page, "Apply", { Importance: "High", "Ask for a read receipt": true });
    await send(page);

    const reply = await arrived(server, "bob");
    for (const piece of [
        "Subject: Re: Plans",
        "Importance: High",
        "Disposition-Notification-To:",
        "<b>in bold",
        "Old words",
        "figures.txt",
    ]) {
        assert.ok(reply.includes(piece), `${piece} in ${reply}`);
    }
    assert.match(reply, /Dear Bob(=0A|\r\n)New words/);
    assert.ok(holds(reply, "1 2 3"));
    assertPictures(reply, 2);
    await row(page, "Plans").getByRole("img", { name: "Replied" }).waitFor();
    await openFolder(page, "Sent");
    await row(page, "Re: Plans").click();
    await expectPictures(body(page), 2);
});

journey("answers go to the right people, about the right message", usual, async (page, server) => {
    const recipients = async () => {
        await editor(page).waitFor();
        const chips = await page.locator(".chip").allTextContents();
        await button(page, "Close").click();
        return chips;
    };
    await receive(
        server,
        mail("Listed").replace("To: ann@example.org", "To: list@example.net"),
        mail("Mine", undefined, "From: ann@example.org").replace("To: ann@example.org", "To: cleo@example.net"),
        original,
    );
    await visit(page);
    await row(page, "Listed").click();
    await button(page, "Reply to all").click();
    assert.deepEqual(await recipients(), ["bob@example.org", "list@example.net"]);
    await row(page, "Mine").click();
    await page.getByRole("heading", { name: "Mine" }).waitFor();
    await button(page, "Reply").click();
    assert.deepEqual(await recipients(), ["cleo@example.net"]);

    // The next message is slow to come, and the one before is still in sight.
    await page.getByRole("heading", { name: "Mine" }).waitFor();
    let held: Route | undefined;
    await page.route("**/api/email?*", (route) => void (held = route), { times: 1 });
    await row(page, "Plans").click();
    const slow = await waitUntil("the request", () => held);
    await chooseFromMenu(page, "More", "Forward as attachment");
    await slow.continue();
    await fillIn(page, { To: "bob@example.org" });
    await dropFile(editor(page), "dropped.txt", "let go");
    await dropFromDesktop(editor(page), server.folder);
    await told(page, "A folder cannot be added.");
    await button(page, "Remove dropped.txt").waitFor();
    await send(page);
    const sent = await arrived(server, "bob");
    assert.match(sent, /Subject: Fwd: Plans[^]*message\/rfc822[^]*Subject: Plans/);
    assert.ok(holds(sent, "let go"), sent);

    // As for what went out from another address of hers.
    await page.goto("/compose?mode=reply&folder=Inbox&uid=2");
    assert.deepEqual(await recipients(), ["cleo@example.net"]);
    await page.goto("/compose?mode=reply&folder=Inbox&uid=99");
    await page.getByText("The message was moved or deleted.").waitFor();
});

journey("a draft is saved twice, reopened and sent", usual, async (page, server) => {
    await visit(page);
    await link(page, "New message").click();
    await fillIn(page, { To: "Bob <bob@example.org>", Subject: "Slowly" });
    await editor(page).pressSequentially("First");
    await insertPicture(page, 1);
    await attach(page, "one.txt", "one");
    await button(page, "Save draft").click();
    await told(page, "The draft is saved.");
    await attach(page, "Résumé 二.txt", "two");
    await editor(page).press("Control+End");
    await page.keyboard.type(" second");
    await page.keyboard.press("Control+s");
    await told(page, "The draft is saved.");
    assert.equal(await server.count("ann", "Drafts"), 1);
    await page.reload();
    await button(page, "Remove Résumé 二.txt").waitFor();

    await openFolder(page, "Drafts");
    await row(page, "Slowly").click();
    await button(page, "Continue writing").click();
    await expectPictures(editor(page), 1);
    await editor(page).locator("img").dispatchEvent("click"); // it is one pixel
    await page.locator(".squire-resize-handle").first().waitFor();
    await page.keyboard.press("Control+Enter");
    await told(page, "The message is sent.");
    const sent = await arrived(server, "bob");
    assert.match(sent, /First[^]*second[^]*one\.txt[^]*R%C3%A9sum%C3%A9%20%E4%BA%8C\.txt/);
    assert.doesNotMatch(sent, /Importance|\.dft|tabindex|squire/);
    assertPictures(sent, 1);
    await expectSubjects(page, []);
    assert.equal(await server.count("ann", "Drafts"), 0);
});

const paste = (into: Locator, type: string, text: string) =>
    into.evaluate(
        (element, [type, text]) => {
            const clipboardData = new DataTransfer();
            clipboardData.setData(type, text);
            element.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
            return element.textContent; // before the next key comes
        },
        [type, text] as const,
    );

journey("nothing is lost that was typed or pasted beside a line break, a link or a table", usual, async (page) => {
    await visit(page, "/compose?mailto=bob@example.org&subject=Lines");
    await paste(field(page, "To"), "text/plain", "cy@example.org\nEve <eve@example.org>");
    await field(page, "To").focus();
    await page.keyboard.insertText("jo@example.org\nKim <kim@example.org>"); // as a telephone's keyboard pastes it
    assert.equal(await page.locator(".chip").count(), 5);
    for (const key of ["Shift+Tab", "ArrowLeft", "Enter"]) await page.keyboard.press(key);
    await page.locator(".chip", { hasText: "jo@example.org" }).waitFor({ state: "detached" });
    assert.equal(await page.locator(".chip").count(), 4);
    await button(page, "Cc / Bcc").click();
    for (const [text, meant] of [
        ["Miller, Bob <bob@a.org>; Baker, Eve <eve@a.org>", "bob@a.org eve@a.org"],
        ["ann@a.org, Miller, Bob <bob@a.org>, Baker, Eve <eve@a.org>.", "ann@a.org bob@a.org eve@a.org"],
        ["ann@a.org al@a.org Bob <<bob@a.org>> Eve <eve@a.org>", "ann@a.org al@a.org bob@a.org eve@a.org"],
        ["ann@a.org；al@a.org，山田、太郎 <ta@a.org>", "ann@a.org al@a.org ta@a.org"],
        ["ann@old.org <ann@a.org<mailto:ann@a.org>>\tMiller, Bob\tbob@a.org", "ann@a.org bob@a.org"],
        [
            "Nobody, ann@a..org, al/an@a.org, Kim <kim@müller.org>",
            "Nobody? ann@a..org? al/an@a.org? kim@xn--mller-kva.org",
        ],
    ] as const) {
        await page.keyboard.insertText(text);
        await page.keyboard.press("Enter");
        const chips = page.locator(".field", { has: field(page, "Cc") }).locator(".chip");
        const names = await chips.evaluateAll((all) =>
            all.map((one) => one.textContent + (one.matches(".danger") ? "?" : "")),
        );
        assert.equal(names.join(" "), meant);
        for (const _ of meant.split(" ")) await page.keyboard.press("Backspace");
    }
    const text = editor(page);
    // A telephone's first word, which its owner takes back.
    await text.focus();
    const keyboard = await page.context().newCDPSession(page);
    for (const word of ["Hi", ""])
        await keyboard.send("Input.imeSetComposition", { text: word, selectionStart: 0, selectionEnd: 0 });
    await page.keyboard.type("Dear Bob,");
    await page.keyboard.press("Enter");
    await page.keyboard.type("Regards");
    await page.keyboard.press("Shift+Enter");
    await page.keyboard.type("Bob");
    await page.keyboard.press("Shift+Home");
    await page.keyboard.type("Ann");
    await page.keyboard.press("Enter");
    const table = '<table><colgroup width="85"></colgroup><tr><td>Cell</td></tr></table>';
    assert.match((await paste(text, "text/html", table))!, /Cell/);
    await page.keyboard.type("below ");
    await button(page, "Link").click();
    await answer(page, "Add", { "Web or email address": "example.org" });
    await page.keyboard.type("!");
    assert.equal(await text.locator("[dir]").count(), 0); // it would turn round what is quoted
    const lines = "Dear Bob,\nRegards\nAnn\nCell\nbelow example.org!";
    for (let opened = 0; opened < 3; ++opened) {
        assert.equal((await text.innerText()).replaceAll("\u00a0", " "), lines);
        await button(page, "Save draft").click();
        await told(page, "The draft is saved.");
        await openFolder(page, "Drafts");
        await row(page, "Lines").click();
        await button(page, "Continue writing").click();
        await text.getByText("Regards").waitFor();
    }
});

journey("who sends too early is told so until the files are there", usual, async (page, server) => {
    let release = () => {};
    const held = new Promise<void>((resolve) => (release = resolve));
    await page.route("**/api/composeattachmentupload*", (route) => held.then(() => route.continue()));
    await visit(page, "/compose?mailto=bob@example.org&subject=Early");
    await pickFile(page, button(page, "Attach files"), "late.txt", "late");
    await button(page, "Cancel late.txt").waitFor();
    // Pictures stand in the text meanwhile, and can be moved and taken back there.
    await editor(page).pressSequentially("See ");
    const gone = path.join(server.folder, "gone.png");
    fs.writeFileSync(gone, picture);
    const [chooser] = await Promise.all([page.waitForEvent("filechooser"), button(page, "Insert a picture").click()]);
    await chooser.setFiles(gone);
    await pickFile(page, button(page, "Insert a picture"), "wrong.png", picture, "image/png");
    await button(page, "Cancel wrong.png").click();
    await pickFile(page, button(page, "Insert a picture"), "late.png", picture, "image/png");
    assert.equal(await editor(page).locator("img").count(), 2);
    for (const keys of ["Shift+Home", "Control+x", "Control+v"]) await page.keyboard.press(keys);
    await page.keyboard.type(" there\nBye");
    await button(page, "Send").click();
    const notice = page.getByText("Wait until all files are uploaded");
    await notice.waitFor();
    fs.rmSync(gone);
    await button(page, "Save draft").click();
    await pickFile(page, button(page, "Insert a picture"), "later.png", picture, "image/png");
    await field(page, "Subject").focus();
    release();
    await notice.waitFor({ state: "detached" });
    await told(page, "The draft is saved.");
    assert.match((await server.messages("ann", "Drafts")).join(), /"cid:late\.png[^]*"cid:later\.png[^]*late\.txt/);
    await page.keyboard.type("!");
    assert.match(await field(page, "Subject").inputValue(), /!/);
    for (const text of ["See there", "See"]) {
        await editor(page).press("Control+z");
        await waitUntil(text, async () => (await editor(page).innerText()).replace(/\s+/g, " ").trim() === text);
    }
    await expectPictures(editor(page), 1);
    await send(page);
    const sent = await arrived(server, "bob");
    assertPictures(sent, 1);
    assert.match(sent, /"cid:late\.png/); // and not stored twice
});

journey("another mail takes the room of the files meanwhile", usual, async (page, server) => {
    await visit(page, "/compose?mailto=bob@example.org&subject=Plan");
    await attach(page, "plan.txt", "the plan ".repeat(1000));
    for (const name of fs.readdirSync(`${server.folder}/temp`))
        if (name.startsWith("web")) fs.rmSync(`${server.folder}/temp/${name}`);
    await send(page);
    assert.match(await arrived(server, "bob"), /plan\.txt/);
});

journey(
    "the session ends in the middle of writing",
    { ...usual, settings: { webmail: { useantihammering: true } } },
    async (page, server) => {
        await receive(server, original);
        await visit(page);
        await row(page, "Plans").click();
        await button(page, "Forward").click();
        await button(page, "Remove secret.txt").click();
        await fillIn(page, { To: "bob@example.org" });
        await editor(page).press("Control+Home");
        await page.keyboard.type("Typed before");
        await insertPicture(page, 2);
        await attach(page, "mine.txt", "my own");
        const ended = await page.evaluate(() => JSON.parse(sessionStorage["webmail.session"]).id);

        await server.restart();
        // The page may notice first, by itself, and then covers the button.
        await page.locator("button", { hasText: "Send" }).dispatchEvent("click");
        await dialog(page).getByText("Your session has ended").waitFor();
        const late: string[] = [];
        page.on("request", (request) => request.headers().authorization === ended && late.push(request.url()));
        await field(dialog(page), "Password").fill("secret");
        await checkAccessibility(page);
        await button(page, "Log in").click();
        await told(page, "The message is sent.");

        const sent = await arrived(server, "bob");
        assert.ok(sent.includes("Typed before") && holds(sent, "the plan") && holds(sent, "my own"), sent);
        assert.doesNotMatch(sent, /secret\.txt/);
        assertPictures(sent, 2);
        assert.deepEqual(late, []);
        await row(page, "Plans").getByRole("img", { name: "Forwarded" }).waitFor();
    },
);

journey("a logo that is copied out of a mail is sent along, and no session's id", usual, async (page, server) => {
    const html = '<p><a href="mailto:ann@example.org?subject=Hi%20Ann">Ann</a> <img src="cid:logo"></p>';
    const logo = multipart("related", textPart(html, "html"), picturePart("logo"));
    const sessions = new Set<string>();
    page.on("request", (request) => sessions.add(request.headers().authorization ?? ""));
    const copy = async () => {
        await row(page, "With a logo").click();
        await expectPictures(body(page), 1);
        await page.locator(".body-frame").focus();
        await page.keyboard.press("Control+a");
        await page.keyboard.press("Control+c");
    };
    await receive(server, mail("With a logo", logo));
    await visit(page);
    await page.emulateMedia({ colorScheme: "dark" });
    await copy();
    await page.goto("/settings/signatures");
    await field(page, "Sign new messages").check();
    const signature = page.getByRole("textbox", { name: "Signature for new messages" });
    await signature.click();
    await page.keyboard.press("Control+v");
    await expectPictures(signature, 1);
    await signature.locator("img[src^='data:']").waitFor();
    await button(page, "Save").click();
    await told(page, "Saved.");

    await page.goto("/");
    await copy();
    await button(page, "Delete").click();
    await expectSubjects(page, []);
    await link(page, "New message").click();
    await fillIn(page, { To: "bob@example.org", Subject: "Mine" });
    await expectPictures(editor(page), 1);
    await editor(page).press("Control+Home");
    await page.keyboard.press("Control+v");
    await expectPictures(editor(page), 2);
    const pasted = await editor(page).innerHTML();
    assert.doesNotMatch(pasted, /[ "]color: rgb\(233/); // nearly white
    assert.match(pasted, /"mailto:ann@example\.org\?subject=Hi%20Ann"/);
    await editor(page).locator("img[src*='EmailAttachment']").waitFor({ state: "detached" });
    await checkAccessibility(page);

    await server.restart();
    await page.locator("button", { hasText: "Send" }).dispatchEvent("click");
    await field(dialog(page), "Password").fill("secret");
    await button(dialog(page), "Log in").click();
    await told(page, "The message is sent.");
    const sent = await arrived(server, "bob");
    assertPictures(sent, 2);
    const content = picture.toString("base64").replaceAll("=", "");
    assert.equal(sent.replaceAll("\r\n", "").split(content).length - 1, 2);
    sessions.delete("");
    assert.equal(sessions.size, 2);
    for (const file of fs.readdirSync(server.folder, { recursive: true, withFileTypes: true })) {
        if (!file.isFile()) continue;
        const content = fs.readFileSync(path.join(file.parentPath, file.name), "latin1");
        for (const id of sessions) assert.ok(!content.includes(id), file.name);
    }
});

journey("a picture that stands in the quoted text itself becomes a part of the reply", usual, async (page, server) => {
    const html = `<p>Words <img src="data:image/png;base64,${picture.toString("base64")}"></p>`;
    await receive(server, mail("Embedded", textPart(html, "html")));
    await visit(page);
    await row(page, "Embedded").click();
    await button(page, "Reply").click();
    await expectPictures(editor(page), 1);
    await page.keyboard.type("Yes");
    await editor(page).locator("img[src^='data:']").waitFor({ state: "detached" });
    await expectPictures(editor(page), 1);
    await send(page);
    assertPictures(await arrived(server, "bob"), 1);
});

async function pressWithoutAnswer(page: Page, server: Server, name = "Send") {
    const lose = async (route: Route) => {
        const { pathname, search } = new URL(route.request().url());
        await route.fetch({ url: server.url("webmail") + pathname + search });
        await route.abort("connectionreset");
    };
    await page.route(/api\/compose(send|savedraft|attachmentdelete)/, lose, { times: 1 });
    await button(page, name).click();
    await page.getByText("The server does not answer").waitFor();
}

journey("a message is sent once, though the answer is lost", usual, async (page, server) => {
    await visit(page, "/compose?mailto=bob@example.org&subject=Once");
    await attach(page, "kept.txt", "kept");
    await pressWithoutAnswer(page, server);
    await send(page);
    assert.ok(holds(await arrived(server, "bob"), "kept"));
    await server.deliver("bob@example.org", "Subject: Last\n\n");
    await waitUntil("the last", async () => /^Subject: Last/m.test((await server.messages("bob")).at(-1)!));
    assert.equal(await server.count("bob"), 2);

    // Nor is one lost that has not arrived.
    await link(page, "New message").click();
    await fillIn(page, { To: "bob@example.org", Subject: "Early" });
    await page.route("**/api/composesend*", (route) => route.abort("connectionreset"), { times: 1 });
    await button(page, "Send").click();
    await page.getByText("The server does not answer").waitFor();
    await fillIn(page, { Subject: "Late" });
    await send(page);
    assert.match(await arrived(server, "bob", 3), /^Subject: Late/m);

    // Whoever wants to keep it for later learns that it has gone.
    await page.goto("/compose?mailto=bob@example.org&subject=Kept");
    await attach(page, "kept.txt", "kept");
    await pressWithoutAnswer(page, server);
    await button(page, "Save draft").click();
    await told(page, "The message is sent.");
});

journey("a draft keeps its files, though answers are lost", usual, async (page, server) => {
    await visit(page, "/compose?mailto=bob@example.org&subject=Slowly");
    await attach(page, "one.txt", "first");
    await button(page, "Save draft").click();
    await told(page, "The draft is saved.");
    await page.reload();
    await button(page, "Remove one.txt").waitFor();
    await attach(page, "two.txt", "second");
    await pressWithoutAnswer(page, server, "Save draft");
    await fillIn(page, { Subject: "Later" });
    await button(page, "Save draft").click();
    await told(page, "The draft is saved.");
    assert.equal(await server.count("ann", "Drafts"), 1);

    // What is removed before it is known what has arrived stays away.
    await pressWithoutAnswer(page, server, "Save draft");
    await button(page, "Remove one.txt").click();
    await send(page);
    const sent = await arrived(server, "bob");
    assert.ok(/^Subject: Later/m.test(sent) && !holds(sent, "first") && holds(sent, "second"), sent);
});

journey("neither a cancelled upload nor a file that has gone keeps a message back", usual, async (page, server) => {
    await visit(page, "/compose?mailto=bob@example.org&subject=Stuck");
    /** From the disk, where it is deleted afterwards. */
    async function attachStick(name: string) {
        const file = path.join(server.folder, name);
        fs.writeFileSync(file, `the ${name}`);
        const [chooser] = await Promise.all([page.waitForEvent("filechooser"), button(page, "Attach files").click()]);
        await chooser.setFiles(file);
        await button(page, `Remove ${name}`).waitFor();
        fs.rmSync(file);
    }
    await attachStick("plan.txt");
    await page.route("**/api/composeattachmentupload*", () => {}, { times: 1 });
    await pickFile(page, button(page, "Attach files"), "late.txt", "late");
    await button(page, "Cancel late.txt").click();
    await button(page, "Save draft").click();
    await told(page, "The draft is saved.");

    await attachStick("list.txt");
    await server.restart();
    await page.locator("button", { hasText: "Send" }).dispatchEvent("click");
    await field(dialog(page), "Password").fill("secret");
    await button(dialog(page), "Log in").click();
    await page.getByRole("alert").getByText("can no longer be read: list.txt").waitFor();
    await checkAccessibility(page);
    await button(page, "Remove list.txt").click();
    await send(page);
    const sent = await arrived(server, "bob");
    assert.ok(holds(sent, "the plan.txt") && !/list|late/.test(sent), sent);
});

journey("a picture that cannot go with the text is missed before it is sent", usual, async (page, server) => {
    await visit(page, "/compose?mailto=bob@example.org&subject=Picture");
    await insertPicture(page, 1);
    await button(page, "Save draft").click();
    await told(page, "The draft is saved.");
    const elsewhere = await page.context().newPage();
    for (const one of [page, elsewhere]) {
        await one.goto(page.url());
        await expectPictures(editor(one), 1);
    }
    await button(elsewhere, "Save draft").click();
    await told(elsewhere, "The draft is saved.");
    await elsewhere.close();

    await server.restart();
    await field(dialog(page), "Password").fill("secret");
    await button(dialog(page), "Log in").click();
    await page.locator("dialog").waitFor({ state: "detached" });
    const asked = page.waitForResponse(/ComposeAttachment/);
    await editor(page).press("End");
    await editor(page).pressSequentially("And?");
    await asked;
    await button(page, "Send").click();
    await page.getByRole("alert").getByText("was taken out of the text").waitFor();
    await expectPictures(editor(page), 0);
    assert.equal(await server.count("bob"), 0);
    await insertPicture(page, 1);
    await send(page);
    assertPictures(await arrived(server, "bob"), 1);
});

journey("a message that has gone takes no corrections unseen", usual, async (page, server) => {
    await visit(page, "/compose?mailto=bob@example.org&subject=First");
    await attach(page, "plan.txt", "old plan");
    await pressWithoutAnswer(page, server);
    await button(page, "Remove plan.txt").click();
    await attach(page, "plan.txt", "new plan");
    await button(page, "Send").click();
    await page.getByText("An earlier version of this message has already been sent").waitFor();
    assert.ok(holds(await arrived(server, "bob"), "old plan"));
    await send(page);
    assert.ok(holds(await arrived(server, "bob", 2), "new plan"));

    // A draft that was sent is gone with its files, and a new server knows no session.
    await link(page, "New message").click();
    await fillIn(page, { To: "bob@example.org", Subject: "Draft" });
    await attach(page, "kept.txt", "kept");
    await button(page, "Save draft").click();
    await told(page, "The draft is saved.");
    await page.reload();
    await button(page, "Remove kept.txt").waitFor();
    await pressWithoutAnswer(page, server);
    await server.restart();
    await page.locator("button", { hasText: "Send" }).dispatchEvent("click");
    await field(dialog(page), "Password").fill("secret");
    await button(page, "Log in").click();
    await told(page, "The message is sent.");
    await arrived(server, "bob", 3);
    await server.deliver("bob@example.org", "Subject: Last\n\n");
    await waitUntil("the last", async () => /^Subject: Last/m.test((await server.messages("bob")).at(-1)!));
    assert.equal(await server.count("bob"), 4);
});

journey("a request that is never answered holds up neither tab for long", usual, async (page) => {
    await visit(page, "/compose?mailto=bob@example.org&subject=Patience");
    const tab = await page.context().newPage();
    await tab.addInitScript(
        (session) => {
            sessionStorage["webmail.session"] = session;
            const wait = setTimeout;
            const hurried = (work: () => void, time?: number) => wait(work, time === 30_000 ? 3000 : time);
            Object.assign(window, { setTimeout: hurried });
        },
        await page.evaluate(() => sessionStorage["webmail.session"] as string),
    );
    let isHeld = false;
    await tab.route("**/api/personalinformation", () => void (isHeld = true), { times: 1 });
    await tab.goto("/settings/personal");
    await waitUntil("the request", () => isHeld);
    await button(page, "Send").click();
    await tab.getByText("The server does not answer").waitFor();
    await button(tab, "Try again").click();
    await field(tab, "City").waitFor();
    await told(page, "The message is sent.");
});

journey("pages that name another host for the API show and send pictures", usual, async (page, server) => {
    const config = { apiHost: "localhost", apiPort: server.ports.webmail };
    fs.writeFileSync(`${server.folder}/webmail/default/assets/config.json`, JSON.stringify(config));
    const hosts = new Set<string>();
    page.on(
        "request",
        (request) => /\/api\/|Attachment/.test(request.url()) && hosts.add(new URL(request.url()).hostname),
    );
    await receive(server, original);
    await visit(page);
    await row(page, "Plans").click();
    await expectPictures(body(page), 1);
    await button(page, "Reply").click();
    await insertPicture(page, 2);
    await send(page);
    assertPictures(await arrived(server, "bob"), 2);
    assert.deepEqual([...hosts], ["localhost"]);
});

journey("a duplicated tab that begins another message takes no attachment away", usual, async (page, server) => {
    await visit(page, "/compose?mailto=bob@example.org&subject=Mine");
    await attach(page, "mine.txt", "my own");
    const [twin] = await Promise.all([page.waitForEvent("popup"), page.evaluate(() => void open("/compose"))]);
    await attach(twin, "other.txt", "not for Bob");
    await send(page);
    const sent = await arrived(server, "bob");
    assert.ok(holds(sent, "my own") && !holds(sent, "not for Bob"), sent);
});

journey(
    "nothing is lost by a bad recipient, a refused send or a wrong click",
    {
        ...usual,
        files: { "accounts/groups.ini": { "-": [{ group: "<Default>", allowwebmailsendtoexternal: false }] } },
    },
    async (page, server) => {
        await visit(page);
        await link(page, "New message").click();
        await chooseFromMenu(page, "More", "Switch to plain text");
        await page.locator("textarea").fill("Grüße & <more>\nSecond line");
        await fillIn(page, { To: "bob@example.org, nobody", Subject: "Careful" });
        await attach(page, "kept.txt", "kept");
        await button(page, "Send").click();
        await page.getByText("“nobody” is neither an address nor one of your contacts.").waitFor();
        await checkAccessibility(page);
        await button(page, "Remove nobody").click();
        await button(page, "Cc / Bcc").click();
        await fillIn(page, { Cc: "far@example.net" });
        await page.keyboard.press("Control+Enter");
        await page.getByRole("alert").getByText("may only write to addresses on this server").waitFor();
        await button(page, "Remove far@example.net").click();

        await link(page, "Sent").click();
        await answer(page, "Keep editing");
        await page.evaluate(() => history.back());
        await answer(page, "Keep editing");
        assert.match(page.url(), /compose$/);
        await send(page);
        const sent = await arrived(server, "bob");
        assert.match(sent, /Gr=C3=BC=C3=9Fe & <more>\r\nSecond line[^]*kept\.txt/);
        assert.doesNotMatch(sent, /text\/html/);

        await link(page, "New message").click();
        await editor(page).fill("Never mind");
        await page.evaluate(() => history.back());
        await answer(page, "Discard");
        await page.getByRole("heading", { name: "Inbox" }).waitFor();
    },
);
