import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { Button } from "../common/controls";
import { FormFields, useForm } from "../common/form";
import { classes } from "../common/format";
import { Icon } from "../common/icons";
import { text, word } from "../common/kinds";
import { Loaded, useLoad } from "../common/load";
import { navigate, useLeaveGuard } from "../common/router";
import { Page } from "../common/shell";
import type { Records } from "../records";
import { storeAccounts } from "./accounts/accounts";
import { api, pick } from "./api";
import { domainName, secret } from "./forms/kinds";
import { known, learn } from "./forms/known";
import { type Rows, field, flag, half, needed, rows, switched } from "./forms/rows";
import { domainOfServer } from "./forms/user_picker";
import { purposes } from "./purposes";
import { type Identity, identityRows } from "./server/general";
import { type Relay, methodRow, newRoute, relayKeys, relayRows, sslRow } from "./services/route";
import { reinitialise } from "./status/reinitialise";
import { storeSettings } from "./status/server_state";

interface NewUser {
    user: string;
    password: string;
    firstName: string;
    surname: string;
}

interface Sending extends Relay {
    useStaticRoute: boolean;
    routeDomain: string;
    routeHost: string;
}

/** All that the steps before were told. */
type Told = Partial<Identity & { domain: string } & NewUser>;

interface Step<V> {
    name: string;
    title: string;
    intro: string;
    table: Rows<V>;
    load: (earlier: Told) => Promise<V>;
    save: (values: V, earlier: Told, changes: Partial<V>) => Promise<unknown>;
}
const step = <V extends object>(step: Step<V>): Step<any> => step;

/** Others wait as long for a server that is down, and tell the sender meanwhile. */
const patience = { queueLifeMins: 5 * 24 * 60, useSendWarningMails: true, sendWarningMailsAfterMins: 4 * 60 };

const steps = [
    step<Identity>({
        name: "Server",
        title: "Who is this server?",
        intro: "A few questions get it ready for its first email. Each answer is stored as you go, and can be changed later.",
        table: identityRows,
        load: async () => pick(await api.get<Identity>("general"), ["primaryDomain", "adminEmail"]),
        // Loop protection drops mail that merely looks alike.
        save: (_, __, changes) => storeSettings("general", { ...changes, useMailLoopProtection: false }),
    }),
    step<Records["wizardservices"]>({
        name: "Services",
        title: "Which services should it offer?",
        intro: "SMTP, outgoing email and one way to read are all that a mail server needs.",
        table: rows(
            switched(
                flag("useSMTP", "SMTP", purposes.smtp),
                flag("useSMTPAuth", "SMTP authentication", "Without it anybody may send through this server."),
            ),
            flag("useOutMail", "Outgoing email", purposes.outMail),
            flag("useIMAP4", "IMAP4", purposes.imap4),
            flag("usePOP3", "POP3", purposes.pop3),
            flag("useWebMail", "WebMail", purposes.webmail),
            flag("useLDAP", "LDAP", purposes.ldap),
            flag("useRemoteAdmin", "Remote Admin", "These pages. Switched off, they are gone after the last step."),
        ),
        load: () => api.get<Records["wizardservices"]>("wizardservices"),
        save: (values) => storeSettings("wizardservices", values),
    }),
    step<{ domain: string }>({
        name: "Domain",
        title: "Which domain does it take email for?",
        intro: "Other servers find it by the domain’s MX record in DNS.",
        table: rows(needed(field("domain", "Domain name", domainName, "What stands after the “@”."))),
        async load({ domain, primaryDomain = "" }) {
            await learn("domains");
            return { domain: domain ?? domainOfServer(primaryDomain) ?? primaryDomain };
        },
        async save({ domain }) {
            await learn("domains");
            if (!known.domains.some((other) => other.toLowerCase() === domain.toLowerCase()))
                await storeAccounts("domain", { domain });
        },
    }),
    step<NewUser>({
        name: "User",
        title: "Who gets the first mailbox?",
        intro: "The user logs in with this name and password, in WebMail and in any mail program.",
        table: rows(
            needed(half("user", "Name", word, "What stands before the “@”.")),
            needed(half("password", "Password", secret)),
            half("firstName", "First name", text),
            half("surname", "Surname", text),
        ),
        load: async (earlier) => ({
            user: "",
            password: "",
            firstName: "",
            surname: "",
            ...(earlier.user && pick(earlier, ["user", "password", "firstName", "surname"])),
        }),
        async save(values, earlier) {
            const { users } = await api.get<{ users: string[] }>("accounts/users", { domain: earlier.domain });
            // Whoever came back to this step has made the user already.
            if (users.includes(values.user) && values.user === earlier.user && values.password === earlier.password)
                return;
            await storeAccounts("wizarduser", {
                ...values,
                domain: earlier.domain,
                commonName: `${values.firstName} ${values.surname}`.trim(),
            });
        },
    }),
    step<Sending>({
        name: "Sending",
        title: "How does email leave?",
        intro: "Sending straight needs a fixed IP address and an open port 25. Otherwise use your provider’s server as a relay.",
        table: rows(
            methodRow,
            relayRows,
            sslRow,
            switched(
                flag(
                    "useStaticRoute",
                    "One domain’s email goes to a certain server",
                    "A static route, such as to another server in your network.",
                ),
                needed(field("routeDomain", "Recipient domain", domainName)),
                needed(field("routeHost", "Its server", word)),
            ),
        ),
        load: async () => ({
            ...pick(await api.get<Relay>("outmail"), relayKeys),
            useStaticRoute: false,
            routeDomain: "",
            routeHost: "",
        }),
        async save(values, _, changes) {
            await storeSettings("outmail", { ...pick(changes, relayKeys), ...patience });
            if (values.useStaticRoute)
                await storeSettings("wizardstaticroute", {
                    ...newRoute,
                    enabled: true,
                    domain: values.routeDomain,
                    relayHost: values.routeHost,
                });
        },
    }),
    step<object>({
        name: "Start",
        title: "All is stored",
        intro: "Re-initialising puts it in force. After that, look at Certificates and Anti-spam, and let the Diagnostics check the rest.",
        table: [],
        load: async () => ({}),
        save: async () => (await reinitialise()) && navigate("/", { force: true }),
    }),
];

interface StepProps {
    at: number;
    earlier: Told;
    go: (to: number, told?: Told) => void;
}

function StepForm({ at, earlier, go, initial }: StepProps & { initial: object }) {
    const step = steps[at]!;
    const form = useForm(step.table, initial);
    useLeaveGuard(form.changed);
    const element = useRef<HTMLFormElement>(null);
    useLayoutEffect(() => element.current!.querySelector<HTMLElement>("input, select, .primary")!.focus(), []);
    const isLast = at === steps.length - 1;
    function submit(event: Event) {
        event.preventDefault();
        form.submit(async (values, changes) => {
            await step.save(values, earlier, changes);
            if (!isLast) go(at + 1, values);
        });
    }
    return (
        <form ref={element} class="card" noValidate onSubmit={submit}>
            <h2>{step.title}</h2>
            <p class="hint">{step.intro}</p>
            <FormFields form={form} />
            <div class="row step-buttons">
                {at > 0 && <Button label="Back" onClick={() => go(at - 1)} />}
                <Button label={isLast ? "Re-initialise and finish" : "Next"} look="primary" submit busy={form.busy} />
            </div>
        </form>
    );
}

function CurrentStep(props: StepProps) {
    const load = useLoad(() => steps[props.at]!.load(props.earlier));
    return <Loaded load={load}>{(initial) => <StepForm {...props} initial={initial} />}</Loaded>;
}

export function FirstSteps() {
    const [{ at, earlier }, setState] = useState({ at: 0, earlier: {} as Told });
    return (
        <Page title="First steps">
            <div class="first-steps">
                <ol aria-label="Steps">
                    {steps.map(({ name }, place) => (
                        <li class={classes(place < at && "done")} aria-current={place === at ? "step" : undefined}>
                            <span class="step-number">
                                {place < at ? <Icon name="check" label="Done" /> : place + 1}
                            </span>
                            <span class="step-name">{name}</span>
                        </li>
                    ))}
                </ol>
                <CurrentStep
                    key={at}
                    at={at}
                    earlier={earlier}
                    go={(to, told) => setState({ at: to, earlier: { ...earlier, ...told } })}
                />
            </div>
        </Page>
    );
}
