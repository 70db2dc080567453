import { useState } from "preact/hooks";
import { useForm } from "../../common/form";
import { address, newPassword, text } from "../../common/kinds";
import { tell } from "../../common/messages";
import { repeats } from "../../common/person_fields";
import { navigate } from "../../common/router";
import { Entrance } from "../../common/shell";
import { VisitorForm } from "../../common/visitor_form";
import { api } from "../api";

interface Challenge {
    emailAddress: string;
    question: string;
}

export function PasswordReset() {
    const [challenge, setChallenge] = useState<Challenge>();
    return (
        <Entrance
            title="Reset your password"
            intro={
                challenge
                    ? `Show that ${challenge.emailAddress} is yours.`
                    : "You will be asked your security question."
            }
            footer={<a href="/">Back to the login</a>}
        >
            {challenge ? <Answers {...challenge} /> : <WhichAccount onFound={setChallenge} />}
        </Entrance>
    );
}

function WhichAccount({ onFound }: { onFound: (challenge: Challenge) => void }) {
    const form = useForm([{ key: "emailAddress", label: "Email address", kind: address, required: true }], {
        emailAddress: "",
    });
    return (
        <VisitorForm
            form={form}
            action="Continue"
            save={async (values) => onFound(await api.visitor.post<Challenge>("resetpassword", values))}
        />
    );
}

const blank = { answer: "", postcode: "", telephone: "", newPassword: "", confirmNewPassword: "" };

function Answers({ emailAddress, question }: Challenge) {
    const form = useForm<typeof blank>(
        [
            { key: "answer", label: question, kind: text, required: true },
            { key: "postcode", label: "Postal code", kind: text, half: true },
            { key: "telephone", label: "Telephone", kind: text, half: true },
            {
                draw: () => (
                    <p class="hint">Both as in your personal information. Leave empty what you never entered there.</p>
                ),
            },
            { key: "newPassword", label: "New password", kind: newPassword, required: true },
            {
                key: "confirmNewPassword",
                label: "New password again",
                kind: newPassword,
                check: repeats("newPassword", "confirmNewPassword"),
            },
        ],
        blank,
    );
    async function reset(values: typeof blank) {
        await api.visitor.post("resetpassword", { emailAddress, ...values });
        tell("Your password is changed. Log in with the new one.");
        navigate("/", { replace: true });
    }
    return <VisitorForm form={form} action="Change password" save={reset} />;
}
