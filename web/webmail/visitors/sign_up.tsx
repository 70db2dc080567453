import { useMemo } from "preact/hooks";
import { Problem, type Session } from "../../common/api";
import { Notice } from "../../common/controls";
import { type Field, useForm } from "../../common/form";
import { address, choice, named, newPassword, text, word } from "../../common/kinds";
import { Loaded, useLoad } from "../../common/load";
import { tell } from "../../common/messages";
import { displayNameField, loadCountries, nameFields, personFields, repeats } from "../../common/person_fields";
import { navigate, useLeaveGuard } from "../../common/router";
import { Entrance } from "../../common/shell";
import { VisitorForm } from "../../common/visitor_form";
import { api } from "../api";
import { type Captcha, captchaRows } from "./captcha";
import type { LoginPage } from "./login";

interface SignUpPage extends Captcha {
    canRegister: boolean;
    /** The key of why not, when the server does offer accounts. */
    refusal: string;
    useResetPassword: boolean;
    domains: string[] | null;
    requiredFields: string[] | null;
}

type Values = Record<string, string> & { securityCode: string };

export function SignUp() {
    const load = useLoad(async () => {
        await loadCountries(api.visitor);
        return api.visitor.get<SignUpPage>("register");
    });
    return (
        <Entrance
            title="Create an account"
            wide
            footer={
                <>
                    Have one already? <a href="/">Log in</a>
                </>
            }
        >
            <Loaded load={load}>
                {(page) =>
                    page.canRegister ? (
                        <SignUpForm page={page} renew={load.reload} />
                    ) : (
                        <Notice>
                            {page.refusal
                                ? api.problemOf(page.refusal).message
                                : "This server does not offer new accounts."}
                        </Notice>
                    )
                }
            </Loaded>
        </Entrance>
    );
}

/** The server may ask for any field by its name, also for one that it only stores. */
function fieldsOf(page: SignUpPage): Field<Values>[] {
    const required = page.requiredFields ?? [];
    const same = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();
    const isRequired = ({ key }: { key: string }) => required.some((name) => same(name, key));
    const personal = [
        ...personFields,
        displayNameField,
        { key: "emailAddress", label: "Another email address", kind: address },
    ]
        .filter((field) => isRequired(field) || nameFields.some(({ key }) => key === field.key))
        .map(({ key, label, kind }) => ({ key, label, kind, half: true, required: isRequired({ key }) }));
    const fields: Field<Values>[] = [
        {
            key: "username",
            label: "User name",
            kind: word,
            required: true,
            half: true,
            hint: "The part before the @.",
        },
        { key: "domain", label: "Domain", kind: choice(named(page.domains ?? [])), half: true },
        { key: "password", label: "Password", kind: newPassword, required: true, half: true },
        {
            key: "confirmPassword",
            label: "Password again",
            kind: newPassword,
            half: true,
            check: repeats<Values>("password", "confirmPassword"),
        },
        ...personal,
    ];
    for (const key of required.filter((name) => !fields.some(({ key }) => same(key, name)))) {
        fields.push({ key, label: key.charAt(0).toUpperCase() + key.slice(1), kind: text, half: true, required: true });
    }
    if (page.useResetPassword) {
        fields.push(
            {
                key: "passwordResetQuestion",
                label: "Security question",
                kind: text,
                required: true,
                hint: "You will be asked this if you forget your password. Choose one that only you can answer.",
            },
            { key: "passwordResetAnswer", label: "Answer", kind: text, required: true },
        );
    }
    return fields;
}

function SignUpForm({ page, renew }: { page: SignUpPage; renew: () => Promise<void> }) {
    const fields = useMemo(() => fieldsOf(page), []);
    const blank = Object.fromEntries(fields.map(({ key }) => [key, ""]));
    const form = useForm<Values>([...fields, ...captchaRows<Values>(page, renew)], {
        ...blank,
        domain: page.domains?.[0] ?? "",
        securityCode: "",
    });
    useLeaveGuard(form.changed);

    async function signUp(values: Values) {
        try {
            await api.visitor.post("register", { ...values, code: page.captchaCode });
        } catch (error) {
            // That is told before the picture is looked at.
            if (error instanceof Problem && error.key === "errorUsernameTaken") throw error;
            form.set({ securityCode: "" });
            if (page.useCaptcha) await renew();
            throw error;
        }
        const session = await logInAtOnce(values).catch(() => undefined);
        tell(`Your address is ${values.username}@${values.domain}.`);
        navigate("/", { replace: true, force: true });
        if (session) api.begin(session);
    }
    return <VisitorForm form={form} action="Create account" save={signUp} />;
}

async function logInAtOnce({ username, domain, password }: Values) {
    if ((await api.visitor.get<LoginPage>("login")).useCaptcha) return undefined;
    return api.visitor.post<Session>("login", { username, domain, password });
}
