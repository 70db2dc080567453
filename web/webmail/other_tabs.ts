import type { Session } from "../common/api";
import { canShare } from "../common/storage";
import { api } from "./api";

// A tab that was opened from a link gets the session of the tab where the link was, and after a restart of the server one
// login is for all tabs. Nothing is stored for that, so the last tab takes the session with it.

type Note = "who is logged in?" | { session: Session; seen: number } | { ended: string };

const patience = 100; // milliseconds

/** When somebody looked at this tab last. */
let seen = Date.now();

/** Ends soon, with a session if another tab has one. */
export async function joinOtherTabs() {
    if (!canShare || !window.BroadcastChannel) return;
    const tabs = new BroadcastChannel("webmail");
    const say = (note: Note) => tabs.postMessage(note);
    const answers: { session: Session; seen: number }[] = [];
    let last = api.session.value;
    const ended = new Set<string>();
    api.session.listen(() => {
        const session = api.session.value;
        if (!session && last) ended.add(last.id);
        last = session ?? last;
        say(session ? { session, seen: Date.now() } : "who is logged in?");
    });
    const goOnWith = (session: Session) => {
        const isSameUser = session.emailAddress === last?.emailAddress;
        if (!api.session.value && last && isSameUser && !ended.has(session.id)) api.begin(session);
    };
    tabs.onmessage = ({ data: note }: MessageEvent<Note>) => {
        const session = api.session.value;
        if (note === "who is logged in?") session && say({ session, seen: document.hidden ? seen : Date.now() });
        else if ("session" in note) {
            answers.push(note);
            goOnWith(note.session);
        } else if (note.ended === session?.id) api.end();
    };
    document.addEventListener("visibilitychange", () => (seen = Date.now()));
    api.onLogOut = ({ id }) => say({ ended: id });

    if (api.session.value) return;
    say("who is logged in?");
    await new Promise((resolve) => setTimeout(resolve, patience));
    const latest = answers.sort((a, b) => b.seen - a.seen)[0];
    if (latest) api.begin(latest.session);
}
