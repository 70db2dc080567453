import type { Calls } from "../common/api";
import { sharedStorage } from "../common/storage";

/**
 * A note of what this page has made the server remember in its session. It ends with the session, and when another
 * page makes a note of the same name: that may be another tab in the same session.
 */
export class SessionState {
    private readonly mark = String(Math.random());
    private noted?: { sessionId?: string; value: string };

    constructor(private readonly name: string) {}

    note({ sessionId }: Calls, value = "") {
        this.noted = { sessionId, value };
        sharedStorage.setItem(this.name, this.mark);
    }

    forget() {
        this.noted = undefined;
    }

    is({ sessionId }: Calls, value = ""): boolean {
        const { noted } = this;
        return (
            noted?.value === value && noted.sessionId === sessionId && sharedStorage.getItem(this.name) === this.mark
        );
    }
}
