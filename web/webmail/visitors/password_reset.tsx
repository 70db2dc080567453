import { useState } from "preact/hooks";
import { useForm } from "../../common/form";
import { newPassword, text } from "../../common/kinds";
import { tell } from "../../common/messages";
import { repeats } from "../../common/person_fields";
import { navigate } from "../../common/router";
import { Entrance } from "../../common/shell";
import { VisitorForm } from "../../common/visitor_form";
import { api } from "../api";
import { userName } from "./login";

interface Challenge {
    emailAddress: string;
    question: string;
    /** These are asked only of whoever has entered them himself. */
    asksForPostcode: boolean;
    asksForTelephone: boolean;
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
    const form = useForm([{ key: "emailAddress", label: "Email address", kind: userName, required: true }], {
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

function Answers({ emailAddress, question, asksForPostcode, asksForTelephone }: Challenge) {
    const form = useForm<typeof blank>(
        [
            { key: "answer", label: question, kind: text, required: true },
            { key: "postcode", label: "Postal code", kind: text, required: true, shown: () => asksForPostcode },
            { key: "telephone", label: "Telephone", kind: text, required: true, shown: () => asksForTelephone },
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
