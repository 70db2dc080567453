import assert from "node:assert/strict";
import type { Locator } from "playwright-core";
import { button, checkAccessibility, chooseFromMenu, dialog, field, journey, link, told } from "../browser";
import { waitUntil } from "../server";
import {
    answer,
    arrived,
    body,
    downloaded,
    expectPictures,
    expectSubjects,
    filePart,
    mail,
    multipart,
    openFolder,
    picturePart,
    receive,
    row,
    textPart,
    usual,
    visit,
} from "./webmail";

const fruit = [
    mail("Apples", textPart("Crisp and green")),
    mail("Bananas", textPart("Soft"), "From: Cleo <cleo@example.net>"),
    mail("Cherries", textPart("Not green at all")),
    mail("Dates"),
    mail("Elderberries"),
];
const bySubject = "/mail?folder=Inbox&sort=subject&order=up";

journey(
    "search, page, mark, move and delete",
    { ...usual, settings: { webmail: { maxmailsperpage: 3 } } },
    async (page, server) => {
        await receive(server, ...fruit);
        await visit(page);
        await chooseFromMenu(page, "Sort", "Subject");
        await expectSubjects(page, ["Apples", "Bananas", "Cherries"]);
        assert.equal(await page.title(), "(5) Inbox · Orvex Mail");
        await checkAccessibility(page);
        await button(page, "Next page").click();
        await expectSubjects(page, ["Dates", "Elderberries"]);
        await openFolder(page, "Sent");
        await checkAccessibility(page);
        await page.goBack();
        await expectSubjects(page, ["Dates", "Elderberries"]);

        await field(page, "Search").fill("cleo");
        await field(page, "Search").press("Enter");
        await expectSubjects(page, ["Bananas"]);
        for (const [scope, text, found] of [
            ["Subject", "erries", ["Cherries", "Elderberries"]],
            ["Headers", "cleo@", ["Bananas"]],
            ["Whole message", "green", ["Apples", "Cherries"]],
        ] as const) {
            await field(page, "Search in").selectOption({ label: scope });
            await field(page, "Search").fill(text);
            await field(page, "Search").press("Enter");
            await expectSubjects(page, [...found]);
        }
        await field(page, "Select all on this page").click();
        await checkAccessibility(page);
        await button(page, "Mark as read").click();
        await link(page, "Inbox 3 unread").waitFor();
        await button(page, "End search").click();

        for (const [Name, Inside] of [["Öl"], ["Ol"], ["Alt", "Ol"], ["Ol 2"], ["Fruit & more"]] as const) {
            await button(page, "New folder").click();
            await answer(page, "Create", { Name, ...(Inside && { Inside }) });
            await link(page, Name).waitFor();
        }
        const names = await page.locator(".folder-tree .nav-label").allTextContents();
        assert.deepEqual(names.slice(-5), ["Fruit & more", "Ol", "Alt", "Öl", "Ol 2"]);
        await row(page, "Apples").locator(".row-check").click();
        await row(page, "Bananas").click({ modifiers: ["Shift"] });
        await chooseFromMenu(page, "Move to", "Fruit & more");
        await expectSubjects(page, ["Cherries", "Dates", "Elderberries"]);
        await row(page, "Dates").dragTo(link(page, /^Fruit/));
        await expectSubjects(page, ["Cherries", "Elderberries"]);

        await openFolder(page, "Fruit & more");
        await chooseFromMenu(page, "Folder options", "Rename or move…");
        await checkAccessibility(page);
        await answer(page, "Save", { Name: "Körbe & 台北", Inside: "Archive" });
        await page.getByRole("heading", { name: "Körbe & 台北" }).waitFor();
        assert.equal(await server.count("ann", "Archive.K&APY-rbe &- &U,BTFw-"), 3);
        await chooseFromMenu(page, "Folder options", "Delete folder…");
        await answer(page, "Delete");
        await told(page, "The folder is deleted.");

        await openFolder(page, "Deleted");
        await row(page, "Apples").click();
        await button(page, "Delete").click();
        await answer(page, "Cancel");
        assert.equal(await server.count("ann", "Deleted"), 3);
        await button(page, "Delete").click();
        await answer(page, "Delete");
        await told(page, "Message deleted.");
        assert.equal(await server.count("ann", "Deleted"), 2);
        await chooseFromMenu(page, "Folder options", "Move all messages…");
        await answer(page, "Move", { To: "Junk E-mail" });
        await openFolder(page, "Junk E-mail");
        assert.equal(await page.getByRole("listbox").getByRole("option").count(), 2);
        await chooseFromMenu(page, "Folder options", "Empty folder…");
        await answer(page, "Empty");
        await page.getByText("No messages").waitFor();
        assert.equal(await server.count("ann", "Junk E-mail"), 0);
    },
);

journey(
    "the keys of a mail program",
    { ...usual, settings: { webmail: { maxmailsperpage: 3 } } },
    async (page, server) => {
        await receive(server, ...fruit);
        await visit(page, bySubject);
        await row(page, "Apples").waitFor();
        for (const [key, subject] of [
            ["ArrowDown", "Apples"],
            ["ArrowDown", "Bananas"],
            ["ArrowDown", "Cherries"],
            ["ArrowDown", "Dates"],
            ["ArrowUp", "Cherries"],
            ["ArrowUp", "Bananas"],
            ["Delete", "Cherries"],
        ] as const) {
            await page.keyboard.press(key);
            await page.getByRole("heading", { name: subject }).waitFor();
        }
        await expectSubjects(page, ["Apples", "Cherries", "Dates"]);
        await page.keyboard.press("Shift+ArrowDown");
        await page.getByText("2 messages selected").waitFor();
        await page.keyboard.press("Delete");
        await expectSubjects(page, ["Apples", "Elderberries"]);
        await page.getByRole("heading", { name: "Apples" }).waitFor();
        await page.keyboard.press("Enter");
        await page.locator("article:focus").waitFor();
        assert.equal(await server.count("ann", "Deleted"), 3);
        await page.keyboard.press("Escape");
        await page.locator(".message-list:focus").waitFor();
        await page.keyboard.press("Space");
        await button(page, "Archive").press("Enter");
        await expectSubjects(page, ["Elderberries"]);
        await page.locator(".message-list:focus").waitFor();
    },
);

journey("moving the open message leaves the next one unread", usual, async (page, server) => {
    await receive(server, ...fruit.slice(0, 3));
    await visit(page, bySubject);
    await row(page, "Apples").click();
    await body(page).getByText("Crisp and green").waitFor();
    await chooseFromMenu(page, "Move to", "Archive");
    await expectSubjects(page, ["Bananas", "Cherries"]);
    await page.getByText("No message is open").waitFor();
    await link(page, "Inbox 2 unread").waitFor();
});

journey("an open draft that the page does not list is not asked for again and again", usual, async (page) => {
    await visit(page, "/compose");
    await field(page, "Subject").fill("Apples");
    await button(page, "Save draft").click();
    await told(page, "The draft is saved.");
    const draft = new URL(page.url()).searchParams.get("uid");
    await page.goto(`/mail?folder=Drafts&search=Bananas&uid=${draft}`);
    await page.getByText("This is a draft.").waitFor();
    let asked = 0;
    page.on("request", (request) => (asked += Number(request.url().includes("/api/email?"))));
    await page.waitForTimeout(2000);
    assert.ok(asked < 10, `${asked} times`);
});

journey(
    "a reader sees times as his own clock has them",
    usual,
    async (page, server) => {
        const begin = Date.now() - 60_000; // no seconds are shown
        await receive(server, mail("Apples"));
        await visit(page);
        await row(page, "Apples").click();
        const date = (await page.locator(".row-date").getAttribute("title"))!;
        assert.equal(await page.locator("time").textContent(), date);
        assert.ok(date.includes((await page.locator(".row-date").textContent())!));
        const moment = Date.parse(`${date} GMT+0545`);
        assert.ok(begin < moment && moment <= Date.now(), date);
    },
    { timezoneId: "Asia/Kathmandu" },
);

journey("a search ends when its reader goes elsewhere", usual, async (page) => {
    await visit(page);
    await page.route(/searchText=endless/, () => {});
    await field(page, "Search").fill("endless");
    const [search] = await Promise.all([
        page.waitForEvent("requestfailed"),
        page.waitForRequest(/searchText=endless/).then(() => openFolder(page, "Sent")),
        field(page, "Search").press("Enter"),
    ]);
    assert.match(search.url(), /searchText=endless/);
});

journey("a duplicated tab in another folder does not mislead this one", usual, async (page, server) => {
    await receive(server, ...fruit.slice(0, 3));
    await visit(page);
    await row(page, "Cherries").dragTo(link(page, "Sent"));
    await told(page, "moved");
    // Cherries now has the UID that Apples has in the inbox.
    const [twin] = await Promise.all([page.waitForEvent("popup"), page.evaluate(() => void open("/mail?folder=Sent"))]);
    await row(twin, "Cherries").waitFor();
    await row(page, "Apples").click();
    await body(page).getByText("Crisp and green").waitFor();
    await row(twin, "Cherries").click();
    await body(twin).getByText("Not green at all").waitFor();
    await page.route("**/api/folderdelete*", async (route) => {
        await openFolder(twin, "Inbox");
        await openFolder(twin, "Sent");
        await route.continue();
    });
    await button(page, "Delete").click();
    await told(page, "Message deleted.");
    assert.match((await server.messages("ann", "Deleted")).join(), /Subject: Apples/);
    assert.equal(await server.count("ann", "Sent"), 1);
});

journey("a message with all that it can hold", usual, async (page, server) => {
    const html = textPart(
        '<p>Rich words <img src="cid:dot"> <a href="mailto:cleo+x@example.net?subject=Hi%20there">Write</a></p>',
        "html",
    );
    const inner = mail("Inner", multipart("mixed", textPart("Inner words"), filePart("inner.txt", "deep")));
    const content = multipart(
        "mixed",
        multipart(
            "alternative",
            textPart("Plain <words> https://example.net/a."),
            multipart("related", html, picturePart("dot")),
        ),
        filePart("Q1 notes.txt", "figures"),
        `Content-Type: message/rfc822\n\n${inner}`,
    );
    await visit(page);
    await page.getByText("No messages").waitFor();
    await server.deliver(
        "ann@example.org",
        mail("Outer", content, "From: bob@example.org\nDisposition-Notification-To: bob@example.org"),
    );
    await waitUntil("new mail in the title", async () => (await page.title()).startsWith("(1)"));

    await row(page, "Outer").click();
    await body(page).getByText("Rich words").waitFor();
    await expectPictures(body(page), 1);
    await checkAccessibility(page);
    assert.deepEqual(await downloaded(page, page.getByTitle("Q1 notes.txt")), ["Q1 notes.txt", "figures"]);

    await chooseFromMenu(page, "More", "Plain text");
    await body(page).getByText("Plain <words>").waitFor();
    assert.equal(await body(page).getByRole("link").getAttribute("href"), "https://example.net/a");
    await button(page, "Send receipt").click();
    assert.match(await arrived(server, "bob"), /Subject: Read: Outer/);
    await chooseFromMenu(page, "More", "Source");
    await body(page).getByText("MIME-Version: 1.0").waitFor();

    await page.getByTitle("Inner", { exact: true }).click();
    await body(page).getByText("Inner words").waitFor();
    await page.reload();
    assert.deepEqual(await downloaded(page, page.getByTitle("inner.txt")), ["inner.txt", "deep"]);
    await button(page, "Back to the outer message").click();
    await body(page).getByText("Rich words").waitFor();

    await chooseFromMenu(page, "More", "Block sender…");
    await answer(page, "Block");
    await told(page, "The sender is blocked.");
    await body(page).getByText("Write").click();
    await page.getByTitle("cleo+x@example.net").waitFor();
    assert.equal(await field(page, "Subject").inputValue(), "Hi there");
    await page.goto("/settings/blocked");
    await page.getByRole("cell", { name: "bob@example.org", exact: true }).waitFor();
});

journey(
    "on a dark page black text turns light, and mail with colours of its own gets paper",
    usual,
    async (page, server) => {
        const cases = [
            ["Black", 'style="color: #000; background: white"', "rgb(233, 235, 241)"],
            ["Navy", 'style="color: navy"', "rgb(0, 0, 128)"],
            ["Marked", 'style="color: black; background: yellow"', "rgb(0, 0, 0)"],
        ] as const;
        await receive(server, ...cases.map(([name, style]) => mail(name, textPart(`<p ${style}>${name}</p>`, "html"))));
        await visit(page);
        for (const [name, , colour] of cases) {
            await row(page, name).click();
            const words = body(page).getByText(name);
            assert.equal(await words.evaluate((element) => getComputedStyle(element).color), colour, name);
        }
    },
    { colorScheme: "dark" },
);

journey(
    "each line is read from the side of its first word, unless its sender says another",
    usual,
    async (page, server) => {
        const lines = [
            ["שלום one", "<p>שלום one</p>", true],
            ["two שלום", "<p style='color: navy'>two שלום</p>", false],
            ["שלום three", "<ul><li>שלום three</li></ul>", true],
            ["four שלום", "<div dir=rtl><p>four שלום</p></div>", true],
            ["שלום five", "<div dir=ltr><p>שלום five</p></div>", false],
            ["שלום item", "<ul><li>Hello</li><li>שלום item</li></ul>", true],
            ["שלום six", "<div dir=auto><p>Hello</p><p>שלום six</p></div>", true],
        ] as const;
        const subject = "שלום PDF";
        const encoded = `=?utf-8?B?${Buffer.from(subject).toString("base64")}?=`;
        await receive(server, mail(encoded, textPart(lines.map(([, html]) => html).join("\n"), "html")));
        await visit(page);
        const isFromRight = (element: Locator) =>
            element.evaluate(({ firstChild }) => {
                const text = firstChild as Text;
                const [first, last] = [0, text.length - 1].map((at) => {
                    const range = new Range();
                    range.setStart(text, at);
                    range.setEnd(text, at + 1);
                    return range.getBoundingClientRect().left;
                });
                return first! > last!;
            });
        assert.ok(await isFromRight(page.locator(".row-subject")));
        await row(page, subject).click();
        for (const [text, , expected] of lines)
            assert.equal(await isFromRight(body(page).getByText(text)), expected, text);
    },
);

journey("a printed letter begins on the first sheet and is parted between its lines", usual, async (page, server) => {
    const lines = '<p style="height: 14cm">Words</p>'.repeat(3);
    await receive(server, mail("Apples", textPart(lines, "html")));
    await visit(page);
    await row(page, "Apples").click();
    await body(page).getByText("Words").first().waitFor();
    const sheets = (await page.pdf({ format: "A4" })).toString("latin1").match(/\/Type \/Page\b/g);
    assert.equal(sheets?.length, 2);
});

journey(
    "on a phone one pane shows at a time, and none is wider than the screen",
    usual,
    async (page, server) => {
        await receive(
            server,
            mail("Wide ".repeat(30), textPart('<table width="600"><tr><td>Wide words</td></tr></table>', "html")),
        );
        async function check() {
            assert.equal(await page.evaluate(() => document.documentElement.scrollWidth), 360);
            await checkAccessibility(page);
        }
        await visit(page);
        await row(page, "Wide").waitFor();
        await check();
        await row(page, "Wide").tap();
        await body(page).getByText("Wide words").waitFor();
        assert.equal(await row(page, "Wide").count(), 0);
        await check();
        await button(page, "Reply").tap();
        await button(page, "Send").waitFor();
        await check();
        await button(page, "Close").tap();
        await button(page, "Back to the list").tap();
        await button(page, "Navigation").tap();
        await check();
        await link(dialog(page), "Sent").tap();
        await page.getByText("No messages").waitFor();
        assert.equal(await dialog(page).count(), 0);
    },
    { viewport: { width: 360, height: 720 }, isMobile: true, hasTouch: true },
);

journey("the inbox needs at most 150 KB of script and style", usual, async (page, server) => {
    const sizes: Promise<number>[] = [];
    page.on(
        "response",
        (response) => /\.(js|css)$/.test(response.url()) && sizes.push(response.body().then(({ length }) => length)),
    );
    await receive(server, mail("Apples"));
    await visit(page);
    await row(page, "Apples").click();
    await body(page).getByText("Hello").waitFor();
    const total = (await Promise.all(sizes)).reduce((sum, size) => sum + size);
    console.log(`${total} bytes`);
    assert.ok(total <= 150_000);
});
