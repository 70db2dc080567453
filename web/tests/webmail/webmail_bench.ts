import fs from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { withBrowser } from "../browser";
import { body, logIn, mail, openFolder, textPart, usual } from "./webmail";

// From a click to the painted result, in a folder of 100,000 messages beside one of 100.
//
//   node build/release/web/tests/webmail_bench.cjs build/release/src/programs

const sizes = { Small: 100, Large: 100_000 };
const rounds = 20;

function fill(folder: string, name: string, count: number) {
    fs.mkdirSync(folder, { recursive: true });
    for (let uid = 1; uid <= count; ++uid) {
        const text = mail(
            `${name} ${uid}`,
            textPart(`<p>Words of ${name} ${uid}.</p>${"<p>Some more.</p>".repeat(50)}`, "html"),
        );
        fs.writeFileSync(path.join(folder, `${uid}_0_${uid}bench.txt`), text.replaceAll("\n", "\r\n"));
    }
}

/** Milliseconds until the frame after the one in which `text` stands in the list or in the message. */
function timeClick(page: Page, selector: string, text: string): Promise<number> {
    return page.locator(selector).evaluate(async (element: HTMLElement, text) => {
        const places = () => [
            document.querySelector(".message-list"),
            document.querySelector("iframe")?.contentDocument?.body,
        ];
        const start = performance.now();
        element.click();
        do await new Promise(requestAnimationFrame);
        while (!places().some((place) => place?.textContent.includes(text)));
        await new Promise((painted) => setTimeout(painted));
        return performance.now() - start;
    }, text);
}

const median = (times: number[]) => [...times].sort((a, b) => a - b)[times.length >> 1]!;

withBrowser({ ...usual, settings: { mailserver: { maxaccountsizekb: 4_000_000 } } }, async (page, server) => {
    for (const [name, count] of Object.entries(sizes))
        fill(path.join(server.folder, "config/accounts/example.org/ann", name), name, count);
    await server.restart();
    await page.goto("/");
    await logIn(page);

    const medians: Record<string, { folder: number; message: number }> = {};
    for (const name of Object.keys(sizes)) {
        const [folder, message]: [number[], number[]] = [[], []];
        for (let round = 1; round <= rounds; ++round) {
            await openFolder(page, "Inbox");
            folder.push(await timeClick(page, `a[href$="folder=${name}"]`, name));
            const row = `.message-row:nth-child(${round})`;
            message.push(
                await timeClick(page, row, `Words of ${await page.locator(`${row} .row-subject`).textContent()}.`),
            );
            await body(page).waitFor();
        }
        medians[name] = { folder: median(folder), message: median(message) };
        for (const [what, times] of Object.entries({ folder, message })) {
            console.log(
                `${name} ${what}: median ${median(times).toFixed(0)} ms, first ${times[0]!.toFixed(0)} ms, slowest ${Math.max(...times).toFixed(0)} ms`,
            );
        }
    }
    for (const what of ["folder", "message"] as const)
        console.log(`${what}, large to small: ${(medians.Large![what] / medians.Small![what]).toFixed(2)}`);
});
