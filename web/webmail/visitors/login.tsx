import { useLayoutEffect, useState } from "preact/hooks";
import type { Session } from "../../common/api";
import { Button } from "../../common/controls";
import { useForm } from "../../common/form";
import { choice, currentPassword, named, textWith } from "../../common/kinds";
import { Loaded, useLoad } from "../../common/load";
import { mayLeave } from "../../common/router";
import { Entrance } from "../../common/shell";
import { VisitorForm } from "../../common/visitor_form";
import { api } from "../api";
import { type Captcha, captchaRows } from "./captcha";

export interface LoginPage extends Captcha {
    useDomains: boolean;
    domains: string[] | null;
    useAutoSignups: boolean;
    usePasswordReset: boolean;
}

export const userName = textWith({
    autocomplete: "username",
    inputMode: "email",
    autocapitalize: "off",
    spellcheck: false,
});
const fixedUserName = textWith({ autocomplete: "username", readOnly: true });

export function Login({ ended }: { ended?: Session }) {
    const load = useLoad(() => api.visitor.get<LoginPage>("login"));
    const signUp = !ended && load.data?.useAutoSignups && (
        <>
            New here? <a href="/signup">Create an account</a>
        </>
    );
    return (
        <Entrance
            title={ended ? "Log in again" : "Log in"}
            intro={ended && "Your session has ended. You will go on where you were, with all that you typed."}
            footer={signUp}
        >
            <Loaded load={load}>{(page) => <LoginForm page={page} renew={load.reload} ended={ended} />}</Loaded>
            {ended ? (
                <Button
                    label="Use another account"
                    look="quiet"
                    onClick={async () => (await mayLeave()) && api.logOut()}
                />
            ) : (
                load.data?.usePasswordReset && (
                    <a class="centred" href="/reset">
                        Forgot your password?
                    </a>
                )
            )}
        </Entrance>
    );
}

function LoginForm({ page, renew, ended }: { page: LoginPage; renew: () => Promise<void>; ended?: Session }) {
    const domains = (page.useDomains && !ended && page.domains) || [];
    const [domainKind] = useState(() => choice(named(domains)));
    const [early] = useState(() => document.querySelector<HTMLInputElement>("#early")?.value ?? "");
    useLayoutEffect(() => {
        if (!early) return;
        const input = document.querySelector<HTMLInputElement>("[name=username]")!;
        input.focus();
        input.setSelectionRange(early.length, early.length);
    }, []);
    const initial = {
        username: ended?.user ?? early,
        domain: domains.find((domain) => `.${location.hostname}`.endsWith(`.${domain}`)) ?? domains[0] ?? "",
        password: "",
        securityCode: "",
    };
    const form = useForm<typeof initial>(
        [
            {
                key: "username",
                label: domains.length > 0 ? "User name" : "Email address",
                kind: ended ? fixedUserName : userName,
                required: true,
            },
            {
                key: "domain",
                label: "Domain",
                kind: domainKind,
                shown: ({ username }) => domains.length > 0 && !username.includes("@"),
            },
            { key: "password", label: "Password", kind: currentPassword, required: true },
            ...captchaRows<typeof initial>(page, renew),
        ],
        initial,
    );
    async function logIn({ username, domain, ...secrets }: typeof initial) {
        const fields = {
            username: username.trim(),
            domain: username.includes("@") ? "" : domain,
            ...secrets,
            code: page.captchaCode,
        };
        try {
            api.begin(await api.visitor.post<Session>("login", fields));
        } catch (error) {
            form.set({ securityCode: "" });
            if (page.useCaptcha) await renew();
            throw error;
        }
    }
    return <VisitorForm form={form} action="Log in" save={logIn} />;
}
