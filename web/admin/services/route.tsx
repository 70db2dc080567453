import { Button } from "../../common/controls";
import type { Editing } from "../../common/form";
import { choice, word } from "../../common/kinds";
import type { Records } from "../../records";
import { keysOf, pick } from "../api";
import { hostLines, port, secret } from "../forms/kinds";
import { buttons, field, flag, half, is, needed, optional, rows, switched, when } from "../forms/rows";
import { toServer } from "../forms/transport";
import { runInDialog } from "../tools/job_view";
import { tests } from "../tools/jobs";

// How email leaves for other servers: the same for the usual route, a static one and the first steps.

type Route = Records["outmail"]["staticRoutes"][number]["route"];
export const relayKeys = [
    "method",
    "relayHost",
    "relayPort",
    "useRelaySMTPAuth",
    "relayUser",
    "relayPass",
    "useSSL",
] as const;
export type Relay = Pick<Route, (typeof relayKeys)[number]>;

export const newRoute: Route = {
    method: "relay",
    useDNS: false,
    dns: "",
    tryOnlyFirstMXHostThatConnects: false,
    tryAutoDetectIfGivenDNSFail: false,
    tryParentDomainIfNoMXFound: false,
    tryDomainIfNoMXFound: true,
    relayHost: "",
    relayPort: 25,
    useRelaySMTPAuth: false,
    relayUser: "",
    relayPass: "",
    useSSL: true,
    useImplicitSSL: false,
    implicitSSLPort: 465,
    requireSSL: false,
};

export const methodRow = field<Relay, "method">(
    "method",
    "How email is sent",
    choice([
        ["independent", "Independent mode: straight to each recipient’s server"],
        ["relay", "Relay mode: through another SMTP server"],
    ]),
);

export const relayRows = when<Relay>(
    is("method", "relay"),
    needed(half("relayHost", "SMTP relay host", word)),
    half("relayPort", "SMTP relay port", port),
    switched(
        flag("useRelaySMTPAuth", "Use SMTP authentication"),
        half("relayUser", "Username", word),
        half("relayPass", "Password", secret),
    ),
);

export const sslRow = flag<Relay>("useSSL", "Use SSL", "Email is sent under TLS where the other server offers it.");

export const routeRows = rows<Route>(
    methodRow,
    relayRows,
    when(
        is("method", "independent"),
        switched(
            flag("useDNS", "Use DNS hosts", "Otherwise those of this machine are detected, which is recommended."),
            needed(field("dns", "DNS hosts", hostLines)),
            flag("tryAutoDetectIfGivenDNSFail", "Try auto-detect if specified DNS fails"),
        ),
        flag(
            "tryOnlyFirstMXHostThatConnects",
            "Try only first MX host that connects",
            "If that one fails, no other is asked.",
        ),
        flag(
            "tryParentDomainIfNoMXFound",
            "Try parent domain’s MX records if no MX found",
            "For sales.example.net, those of example.net.",
        ),
        flag(
            "tryDomainIfNoMXFound",
            "Try domain if no MX found",
            "The domain’s own address is taken for its mail server.",
        ),
    ),
    sslRow,
    when(
        "useSSL",
        optional(
            "useImplicitSSL",
            "implicitSSLPort",
            "Try implicit SSL port",
            port,
            "TLS from the first byte is tried there first.",
        ),
    ),
    flag("requireSSL", "Only allow secure connections", "Email waits rather than being sent in the clear."),
);

/** Tests the route as it stands in the form. A masked password is that of the stored route of this kind. */
export const routeTests = (routeKind: "main" | "static") =>
    buttons((form: Editing<Route & { originalDomain?: string }>) => {
        const route = toServer(routeRows, pick(form.values, [...keysOf(newRoute), "originalDomain"]));
        const testDns = () =>
            runInDialog(tests, "outmailtestdns/start", {
                dnsType: route.useDNS ? "list" : "auto",
                dnsHosts: route.dns,
            });
        return (
            <>
                <Button
                    label={routeKind === "main" ? "Test outgoing route" : "Test static route"}
                    icon="pulse"
                    onClick={() => runInDialog(tests, "outmailtestroute/start", { ...route, routeKind })}
                />
                {route.method === "independent" && <Button label="Test DNS" onClick={testDns} />}
            </>
        );
    });
