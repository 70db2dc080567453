import type { Session } from "../../common/api";
import { lazy } from "../../common/load";
import { usePlace } from "../../common/router";
import { Login } from "./login";

const SignUp = lazy(async () => (await import("./sign_up")).SignUp);
const PasswordReset = lazy(async () => (await import("./password_reset")).PasswordReset);

/** The pages without a session. Every other address shows the login, and then its own page. */
export function Visitors({ ended }: { ended?: Session }) {
    const { path } = usePlace();
    if (!ended && path === "/signup") return <SignUp />;
    if (!ended && path === "/reset") return <PasswordReset />;
    return <Login ended={ended} />;
}
