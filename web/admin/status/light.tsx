import { classes } from "../../common/format";
import { useStore } from "../../common/store";
import { answers, isOnline, status } from "./server_state";

/** Filled while something is at work. Words beside it say the same. */
export function Light({ on, alarm }: { on: boolean; alarm?: boolean }) {
    return <span class={classes("light", on ? "on" : alarm && "alarm")} />;
}

export function ServerLight() {
    const [online, reached] = [isOnline(useStore(status)), useStore(answers)];
    return (
        <strong class="server-light">
            <Light on={reached && online} alarm />
            {!reached ? "Server does not answer" : online ? "Server online" : "Server offline"}
        </strong>
    );
}
