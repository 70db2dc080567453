import type { Session } from "../common/api";
import { canShare, sharedStorage } from "../common/storage";
import { api } from "./api";

// A tab that was opened from a link gets the session of the tab where the link was, and after a restart of the server one
// login is for all tabs. No session is stored for that, so the last tab takes it along. Whoever logs out has left all
// tabs, whatever sessions they have.

type Note = "who is logged in?" | { session: Session; seen: number };

const patience = 100; // milliseconds

/** When somebody looked at this tab last. */
let seen = Date.now();

/** Is stored while that person is logged out: for tabs too that sleep just now, or are opened again later. Names nobody. */
const markOf = ({ emailAddress = "" }: Session) =>
    `webmail.loggedOut.${Array.from(emailAddress).reduce((sum, sign) => (sum * 31 + sign.codePointAt(0)!) | 0, 0)}`;
const hasLeft = (session: Session) => sharedStorage.getItem(markOf(session)) !== null;

/** Ends soon, with a session if another tab has one. */
export async function joinOtherTabs() {
    if (!canShare || !window.BroadcastChannel) return;
    function followLogOut() {
        const session = api.session.value;
        if (!session || !hasLeft(session)) return;
        api.end();
        void api.endOnServer(session);
    }
    followLogOut();
    api.onLogOut = (session) => sharedStorage.setItem(markOf(session), "");

    const tabs = new BroadcastChannel("webmail");
    const say = (note: Note) => tabs.postMessage(note);
    const answers: { session: Session; seen: number }[] = [];
    let last = api.session.value;
    const ended = new Set<string>();
    api.session.listen(() => {
        const session = api.session.value;
        if (!session && last) ended.add(last.id);
        last = session ?? last;
        if (session) sharedStorage.removeItem(markOf(session));
        say(session ? { session, seen: Date.now() } : "who is logged in?");
    });
    const goOnWith = (session: Session) => {
        const isSameUser = session.emailAddress === last?.emailAddress;
        if (!api.session.value && last && isSameUser && !ended.has(session.id)) api.begin(session);
    };
    tabs.onmessage = ({ data: note }: MessageEvent<Note>) => {
        const session = api.session.value;
        if (note !== "who is logged in?") {
            if (hasLeft(note.session)) return;
            answers.push(note);
            goOnWith(note.session);
        } else if (session) say({ session, seen: document.hidden ? seen : Date.now() });
    };
    addEventListener("storage", () => {
        followLogOut();
        if (!api.session.value) say("who is logged in?"); // perhaps he who has just come back
    });
    document.addEventListener("visibilitychange", () => (seen = Date.now()));

    if (!api.isNewTab) return;
    say("who is logged in?");
    await new Promise((resolve) => setTimeout(resolve, patience));
    const latest = answers.sort((a, b) => b.seen - a.seen)[0];
    if (latest) api.begin(latest.session);
}
