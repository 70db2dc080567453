import { Button } from "../../common/controls";
import type { Kind } from "../../common/form";
import { text } from "../../common/kinds";
import { api } from "../api";
import { messageText } from "../forms/kinds";
import { RecordPage, type Tabs } from "../forms/record_page";
import { buttons, field, rows, section } from "../forms/rows";
import { storeSettings } from "../status/server_state";

type Texts = Record<string, string>;
/** By the names of the texts, which are the keys of the form. */
let defaults: Texts = {};

function restorable({ Control }: Kind<string>): Kind<string> {
    return {
        Control: (props) => (
            <>
                <Control {...props} />
                {props.value !== defaults[props.input.name] && (
                    <div class="row field-tools">
                        <Button
                            label="Restore default"
                            icon="refresh"
                            look="quiet"
                            onClick={() => props.onChange(defaults[props.input.name]!)}
                        />
                    </div>
                )}
            </>
        ),
    };
}
const [line, body, short] = [restorable(text), restorable(messageText(5)), restorable(messageText(4))];

const mail = (name: string, title: string, hint: string) =>
    rows<Texts>(section(title, hint), field(`subject${name}`, "Subject", line), field(`mail${name}`, "Body", body));

const tabs: Tabs<Texts> = {
    Delivery: rows(
        mail(
            "DeliveryFail",
            "Undeliverable",
            "To the sender of an email that was given up. Tags such as ####SUBJECT#### are filled in when a text is sent.",
        ),
        mail("DeliveryWarning", "Undeliverable warning", "To the sender of an email that still waits in the queue."),
        mail(
            "TransmissionSuccess",
            "Transmission success",
            "To a sender who is told that another server took the email.",
        ),
    ),
    Refusals: rows(
        mail("DeliveryFailAccountFull", "Account full", "The recipient has no room left."),
        mail("DeliveryFailMailTooBig", "Email too large", "The email is larger than the recipient may get."),
        mail(
            "DeliveryFailLoopProtection",
            "Loop protection",
            "The sender has reached the day’s maximum for this recipient.",
        ),
        mail("DeliveryFailTooManyHops", "Too many hops", "The email has passed through too many servers."),
    ),
    WebMail: rows(
        mail("WebmailWelcome", "Welcome", "To somebody who has signed up."),
        mail("WebmailAdminEmail", "Admin email", "Tells the administrator of a sign-up."),
        mail("WebmailReadReceipt", "Read receipt", "To a sender who asked for one."),
    ),
    Other: rows(
        mail("AutoResponseDefault", "Auto response", "What a new user’s auto response begins as."),
        section("Signature"),
        field("signatureDefault", "Of a new user", short),
        section("Stripped content", "Stands in place of what a filter has removed."),
        field("strippedAttachments", "Stripped attachment", short),
        field("strippedBody", "Stripped body", short),
        section("System texts", "How the server names itself in greetings and notices."),
        field("appName", "Email server name", line),
        field("appNameWithVersion", "Name and version", line),
        field("appCreator", "Company", line),
        field("appSite", "Site", line),
        field("appVersion", "Version", line),
        section("All texts"),
        buttons((form) => <Button label="Restore all defaults" onClick={() => form.set(defaults)} />),
    ),
};

async function load() {
    const { messages } = await api.get<{ messages: { id: string; text: string; default: string }[] }>("messages");
    defaults = Object.fromEntries(messages.map((message) => [message.id, message.default]));
    return Object.fromEntries(messages.map(({ id, text }) => [id, text]));
}

const save = (_: Texts, changes: Partial<Texts>) =>
    storeSettings("messages", { messages: Object.entries(changes).map(([id, text]) => ({ id, text })) });

export const MessageTexts = () => <RecordPage title="Message texts" tabs={tabs} load={load} save={save} />;
