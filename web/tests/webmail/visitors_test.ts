import assert from "node:assert/strict";
import { button, checkAccessibility, field, journey, link, told } from "../browser";
import { waitUntil } from "../server";
import { expectFilledIn, expectPictures, fillIn, logIn, logOut, row, usual, visit } from "./webmail";

const signUps = {
    enableautosignups: true,
    signupdomains: { "-": [{ domain: "example.org", useonlyvisibleondomain: false, onlyvisibleondomain: "" }] },
};
const newAccount = {
    "User name": "cleo",
    Password: "first",
    "Password again": "first",
    "Security question": "First pet?",
    Answer: "Rex",
};

journey(
    "a visitor signs up, forgets the password and resets it",
    {
        ...usual,
        settings: {
            webmail: {
                ...signUps,
                useantibotgraphiconsignup: false,
                usesendwelcomemail: true,
                userequiredsignupfields: true,
                requiredsignupfields: "postcode;country;hobby",
            },
        },
    },
    async (page) => {
        await page.goto("/");
        await link(page, "Create an account").click();
        await fillIn(page, {
            ...newAccount,
            "User name": "bob",
            "First name": "Cleo",
            "Postal code": "1011",
            Country: "Norway",
        });
        await button(page, "Create account").click();
        await page.locator("[name=hobby][aria-invalid=true]:focus").waitFor();
        await checkAccessibility(page);
        await fillIn(page, { Hobby: "Chess" });
        await button(page, "Create account").click();
        await page.getByText("This name is taken").waitFor();
        await fillIn(page, { "User name": "cleo" });
        await button(page, "Create account").click();
        await row(page, "Welcome").waitFor();
        await logOut(page);

        await checkAccessibility(page);
        await link(page, "Forgot your password?").click();
        await page.getByRole("heading", { name: "Reset your password" }).waitFor();
        await fillIn(page, { "Email address": "cleo@example.org" });
        await button(page, "Continue").click();
        await fillIn(page, {
            "First pet?": "rex",
            "Postal code": "1011",
            "New password": "second",
            "New password again": "second",
        });
        await checkAccessibility(page);
        await button(page, "Change password").click();
        await told(page, "Your password is changed");

        await fillIn(page, { "Email address": "cleo@example.org", Password: "first" });
        await button(page, "Log in").click();
        await page.getByRole("alert").getByText("The address or the password is wrong.").waitFor();
        await logIn(page, "cleo", "second");
    },
);

journey(
    "a refused captcha is replaced, and the form keeps what was typed",
    {
        ...usual,
        settings: { webmail: { ...signUps, useantibotgraphiconlogin: true } },
    },
    async (page) => {
        const forms = [
            ["/signup", "Create account", newAccount],
            ["/", "Log in", { "Email address": "ann@example.org", Password: "secret" }],
        ] as const;
        page.on("dialog", (question) => question.accept());
        for (const [address, action, values] of forms) {
            await page.goto(address);
            await fillIn(page, { ...values, "Characters in the picture": "wrong" });
            await expectPictures(page.locator(".captcha"), 1);
            const source = () => page.locator(".captcha img").getAttribute("src");
            const first = await source();
            await button(page, action).click();
            await page.locator("[name=securityCode][aria-invalid=true]").waitFor();
            await waitUntil("another captcha", async () => (await source()) !== first);
            await expectPictures(page.locator(".captcha"), 1);
            await expectFilledIn(page, { ...values, "Characters in the picture": "" });
            await checkAccessibility(page);
        }
    },
);

journey("a login is for all tabs, and none outlives the last one", usual, async (page) => {
    await visit(page);
    const context = page.context();
    const open = async (address: string) => {
        const tab = await context.newPage();
        await tab.goto(address);
        return tab;
    };
    const other = await open("/mail?folder=Sent");
    await other.getByRole("heading", { name: "Sent" }).waitFor();
    await logOut(other);
    await page.getByText("Your session has ended").waitFor();
    await logIn(other);
    await page.getByText("Your session has ended").waitFor({ state: "detached" });
    await page.close();
    await other.close();
    await button(await open("/"), "Log in").waitFor();
});

journey("whoever logs out has left all tabs, and nobody else's mail shows up there", usual, async (page, server) => {
    const [other, bobs] = [await page.context().newPage(), await page.context().newPage()];
    for (const tab of [page, other, bobs]) await tab.goto("/");
    for (const tab of [page, other]) await logIn(tab);
    await logIn(bobs, "bob", "hidden");
    const left = await other.evaluate(() => sessionStorage["webmail.session"] as string);
    await logOut(page);
    await page.reload();
    await button(page, "Log in").waitFor();
    await other.getByText("Your session has ended").waitFor();
    await other.reload();
    await button(other, "Log in").waitFor();
    await bobs.reload();
    await link(bobs, "New message").waitFor();

    // The browser opens a tab again that was closed.
    const reopened = await page.context().newPage();
    await reopened.addInitScript((left) => (sessionStorage["webmail.session"] ??= left), left);
    await reopened.goto("/");
    await button(reopened, "Log in").waitFor();
    const headers = { Authorization: JSON.parse(left).id };
    assert.ok(
        (await (await page.request.get(`${server.url("webmail")}/api/navbar`, { headers })).json()).invalidSessionId,
    );
    await logIn(page);
    await page.reload();
    await link(page, "New message").waitFor();
});

journey("what is typed before the login is there is not lost", usual, async (page) => {
    let release = () => {};
    const held = new Promise<void>((resolve) => (release = resolve));
    await page.route("**/api/login", (route) => held.then(() => route.continue()));
    await page.goto("/");
    await page.keyboard.type("ann@exa");
    release();
    await field(page, "Email address").waitFor();
    await page.keyboard.type("mple.org");
    await expectFilledIn(page, { "Email address": "ann@example.org" });
});

journey(
    "a browser that denies all storage keeps the session in the page",
    usual,
    async (page) => {
        await page.addInitScript(() => {
            const denied = () => {
                throw new DOMException("Denied", "SecurityError");
            };
            for (const name of ["sessionStorage", "localStorage"]) Object.defineProperty(window, name, { get: denied });
            LockManager.prototype.request = async () => denied();
        });
        await visit(page);
        await link(page, "Sent").click();
        await page.getByRole("heading", { name: "Sent" }).waitFor();
    },
    { host: "127.0.0.1" }, // there are no locks elsewhere
);

journey(
    "the login offers the domains, and leads to the page that was asked for",
    {
        ...usual,
        settings: { webmail: { usedomainlistonlogin: true } },
    },
    async (page) => {
        await page.goto("/mail?folder=Sent");
        await fillIn(page, { "User name": "ann", Domain: "example.org", Password: "secret" });
        assert.equal(await link(page, "Create an account").count(), 0);
        await field(page, "Password").press("Enter");
        await page.getByRole("heading", { name: "Sent" }).waitFor();
        await page.reload();
        await page.getByRole("heading", { name: "Sent" }).waitFor();
    },
);
