import assert from "node:assert/strict";
import { button, checkAccessibility, journey } from "../browser";
import { eachTab, logIn, newServer, setup } from "./admin";
import { fillServer, forms } from "./filled_server";

// The filled forms meet axe in the walk through all forms.

for (const [state, start] of [
    ["new", newServer],
    ["filled", setup()],
] as const) {
    journey(`every page of a ${state} server is accessible and fits a phone`, start, async (page, server) => {
        if (state === "filled") await fillServer(server);
        await page.goto("/");
        await button(page, "Log in").waitFor();
        await checkAccessibility(page);
        await logIn(page);
        const linked = await page
            .locator(".subjects a")
            .evaluateAll((all) => all.map((link) => link.getAttribute("href")!));
        await page.setViewportSize({ width: 360, height: 740 });
        for (const address of new Set([
            ...linked,
            ...(state === "filled" ? [...Object.keys(forms), "/logs?file=server_0.txt"] : []),
        ])) {
            await page.goto(address);
            await eachTab(page, async () => {
                if (state === "new" || !(address in forms)) await checkAccessibility(page);
                const overflow = await page
                    .locator("html, .page, .page-body, .record-fields")
                    .evaluateAll((all) => Math.max(...all.map((part) => part.scrollWidth - part.clientWidth)));
                assert.equal(overflow, 0, page.url());
            });
        }
    });
}
