import fs from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { withBrowser } from "../browser";
import { logIn, setup } from "./admin";

// A list of 100,000 users beside one of 100, and a log of 10 MB beside one of 10 KB: from the server's reply to the
// painted rows, and from a key in the filter field to the painted result.
//
//   node build/release/web/tests/admin_bench.cjs build/release/src/programs

const rounds = 7;

function addDomain(config: string, domain: string, count: number) {
    const section = (values: object) =>
        `{ -\r\n${Object.entries(values)
            .map(([key, value]) => ` ${key}=${value}\r\n`)
            .join("")}}\r\n`;
    const dir = `config\\accounts\\${domain}\\`;
    const users = Array.from({ length: count }, (_, at) =>
        section({
            domain,
            enabled: 1,
            user: `user${at}`,
            pass: `${domain}${at}`,
            ingroup: "<Default>",
            dir: `${dir}${at}\\`,
        }),
    );
    fs.appendFileSync(path.join(config, "accounts/domains.ini"), section({ enabled: 1, domain, mode: 0, dir }));
    fs.appendFileSync(path.join(config, "accounts/users.ini"), users.join(""));
}

function addLog(config: string, name: string, bytes: number) {
    const line = (at: number) =>
        `Mon, 05 Feb 2024 09:03:07 -> 192.0.2.7 -> Success: Action=[Login], Details=[user${at}]\r\n`;
    const lines = Array.from({ length: bytes / line(0).length }, (_, at) => line(at));
    fs.writeFileSync(path.join(config, "logs", name), lines.join(""));
}

async function measure(page: Page, address: string, request: string) {
    await page.goto(address);
    const opened = await page.waitForFunction(() => (window as { shownAt?: number }).shownAt);
    return page.evaluate(
        async ([request, shownAt]) => {
            const painted = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
            const reply = performance.getEntriesByType("resource").find(({ name }) => name.includes(request));
            const input = document.querySelector<HTMLInputElement>(".search-box input")!;
            const rows = document.querySelectorAll("tbody tr, .log-lines > div > div").length;
            let key = 0;
            for (const typed of ["u", "user", "user7", "user77"]) {
                const start = performance.now();
                input.value = typed;
                input.dispatchEvent(new Event("input"));
                await painted();
                key = Math.max(key, performance.now() - start);
            }
            return { open: shownAt - (reply as PerformanceResourceTiming).responseEnd, key, rows };
        },
        [request, (await opened.jsonValue())!] as const,
    );
}

withBrowser(setup(), async (page, server) => {
    const config = path.join(server.folder, "config");
    addDomain(config, "small.example", 100);
    addDomain(config, "large.example", 100_000);
    addLog(config, "small.txt", 10 << 10);
    addLog(config, "large.txt", 10 << 20);
    await server.restart();
    await logIn(page);
    await page.addInitScript(() => {
        const look = () =>
            document.querySelector(".list-open, .log-lines > div > div")
                ? setTimeout(() => Object.assign(window, { shownAt: performance.now() }))
                : requestAnimationFrame(look);
        look();
    });

    for (const [what, address, request] of [
        ["users", "/users?domain=SIZE.example", "/api/users?"],
        ["log", "/logs?file=SIZE.txt", "/api/serverlogs/content"],
    ]) {
        let small = { open: 0, key: 0 };
        for (const size of ["small", "large"]) {
            const runs: Awaited<ReturnType<typeof measure>>[] = [];
            for (let round = 0; round < rounds; round++)
                runs.push(await measure(page, address!.replace("SIZE", size), request!));
            const [open, key] = (["open", "key"] as const).map(
                (part) => runs.map((run) => run[part]).sort((a, b) => a - b)[rounds >> 1]!,
            ) as [number, number];
            if (size === "small") small = { open, key };
            const told = (time: number, base: number) => `${time.toFixed(0)} ms (${(time / base).toFixed(1)} x small)`;
            console.log(
                `${what}, ${size}: opens ${told(open, small.open)}, slowest key ${told(key, small.key)}, ${runs[0]!.rows} rows in the page`,
            );
        }
    }
});
