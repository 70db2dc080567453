import assert from "node:assert/strict";
import fs from "node:fs";
import path from "node:path";
import { test } from "node:test";
import type { Locator, Page } from "playwright-core";
import { errors } from "../../admin/errors";
import { button, checkAccessibility, dialog, journey } from "../browser";
import { answer, eachTab, filesBelow, logIn, setup } from "./admin";
import { fillServer, forms } from "./filled_server";

declare const WEB_FOLDER: string;

/** Keys that no page edits, by the reason. */
const unedited = {
    "tell the server which record it was": "shown originalName originalDomain originalUser originalGroup originalHost",
    "are only shown": "sslCertificates account-domains publicKey isDefault personalEmail sendReadReceiptModes list",
    "are their owner's alone": "blockListAddresses pop3Retrievals",
    "have no meaning on this system": "hideWindow recipientFailApplicationHideWindow startupNoNTServiceGUI",
    "hold other keys": "route connection match",
};
const uneditedOn: Record<string, string> = {
    webmail: "domains groups useSSLExplicit",
    outmail: "domains", // to choose from
    user: "maxCustomFilters", // the group's
    logging: "serviceName displayName",
    remoteadmin: "useSSLExplicit", // HTTP has no STARTTLS
    // The sender of collected mail hears nothing, whatever they say.
    pop3retrievals:
        "sendHopCountFailureMsg useSendSpamBayesianFailure useSendSpamBlackListFailure useSendSpamDkimFailure",
};

/** All keys of a reply, also those of the records within it. */
function keysOf(value: unknown): string[] {
    if (typeof value === "string") return value.startsWith("[{") ? keysOf(JSON.parse(value)) : [];
    if (Array.isArray(value)) return value.flatMap(keysOf);
    if (!value || typeof value !== "object" || "ipUpper" in value) return []; // an entry of an IP list is one line
    if ("messages" in value) return (value.messages as { id: string }[]).map(({ id }) => id);
    return Object.entries(value).flatMap(([key, part]) => [key, ...keysOf(part)]);
}

const namesIn = (scope: Locator) =>
    scope.locator("[name]").evaluateAll((all) => all.map((element) => element.getAttribute("name")!));

/** Opens every entry of every list, and takes it as it is. */
async function walkEntries(page: Page, scope: Locator, names: Set<string>, depth = 0) {
    for (const name of await namesIn(scope)) names.add(name);
    for (const [at, entry] of (await scope.locator(".entry, .list-open").all()).entries()) {
        await entry.click();
        const opened = page.getByRole("dialog").nth(depth);
        await button(opened, "OK").waitFor();
        if (at === 0) await checkAccessibility(page);
        await walkEntries(page, opened, names, depth + 1);
        await answer(page, "OK");
    }
}

/** Finds the fields that only another choice brings up. */
async function tryChoices(scope: Locator, names: Set<string>, tried: string[] = []) {
    const shown = await namesIn(scope);
    for (const name of shown.filter((name) => !tried.includes(name))) {
        names.add(name);
        const select = scope.locator(`select[name="${name}"]:enabled`);
        const count = await select.locator("option").count();
        if (count === 0 || count > 3) continue;
        const chosen = await select.inputValue();
        for (let index = 0; index < count; index++) {
            await select.selectOption({ index });
            await tryChoices(scope, names, [...tried, ...shown]);
        }
        await select.selectOption(chosen);
    }
}

journey("every form shows every key, and saving it changes no file", setup(), async (page, server) => {
    const script = await fillServer(server);
    const config = path.join(server.folder, "config");
    const stored = () =>
        new Map(
            filesBelow(config)
                .filter((file) => !/logs\//.test(file))
                .map((file) => [file, fs.readFileSync(file, "latin1")]),
        );
    await logIn(page);
    for (const [address, record] of Object.entries(forms)) {
        const before = stored();
        const names = new Set<string>();
        await page.goto(address);
        await eachTab(page, async () => {
            await checkAccessibility(page);
            await walkEntries(page, page.locator(".record-fields"), names);
            await tryChoices(page.locator(".record-fields"), names);
        });
        assert.equal(await page.getByText("Not saved yet").count(), 0, address);
        await button(page, "Save").click();
        await page.getByText("Saved.", { exact: true }).or(dialog(page)).waitFor();
        assert.deepEqual(await page.getByRole("dialog").allTextContents(), [], address);
        assert.deepEqual(stored(), before, address);

        const excused = [...Object.values(unedited), uneditedOn[record.split("?")[0]!]].join(" ").split(" ");
        const missing = keysOf(await script.get(record)).filter((key) => !names.has(key) && !excused.includes(key));
        assert.deepEqual([...new Set(missing)], [], address);
    }
});

test("every error key of the server has its sentence", () => {
    const sources = filesBelow(path.join(WEB_FOLDER, "../src/remoteadmin")).filter((file) => !file.includes("_test."));
    const keys = sources.flatMap(
        (file) => fs.readFileSync(file, "utf8").match(/(?<=")(error|warning)[A-Z]\w+(?=")/g) ?? [],
    );
    assert.ok(keys.length > 300);
    assert.deepEqual(
        keys.filter((key) => !(key in errors)),
        [],
    );
});
