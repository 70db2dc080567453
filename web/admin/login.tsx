import type { Session } from "../common/api";
import { useForm } from "../common/form";
import { currentPassword, textWith } from "../common/kinds";
import { Entrance } from "../common/shell";
import { VisitorForm } from "../common/visitor_form";
import { api } from "./api";

const userName = textWith({ autocomplete: "username", autocapitalize: "off", spellcheck: false });

export function Login({ ended }: { ended?: Session }) {
    const form = useForm(
        [
            { key: "username", label: "Administrator", kind: userName, required: true },
            { key: "password", label: "Password", kind: currentPassword, required: true },
        ],
        { username: ended?.user ?? "", password: "" },
    );
    return (
        <Entrance
            title={ended ? "Log in again" : "Log in"}
            intro={
                ended
                    ? "Your session has ended. You will go on where you were, with all that you typed."
                    : `Administration of the mail server at ${location.hostname}`
            }
        >
            <VisitorForm
                form={form}
                action="Log in"
                save={async (values) =>
                    api.begin({ ...(await api.visitor.post<Session>("login", values)), user: values.username })
                }
            />
        </Entrance>
    );
}
