import "../common/styles/index.css";
import "./webmail.css";
import "./mail/list.css";
import "./mail/reader.css";
import "./compose/compose.css";
import { SessionGate, startApp } from "../common/shell";
import { api, findApi } from "./api";
import { App } from "./app";
import { joinOtherTabs } from "./other_tabs";
import { Visitors } from "./visitors/visitors";

const early = document.querySelector<HTMLInputElement>("#early")!;
function dropEarly() {
    early.onblur = null; // which the removal would call again
    early.remove();
}
early.onblur = dropEarly;

Promise.all([findApi(), joinOtherTabs()]).then(() => {
    if (api.session.value) dropEarly();
    startApp(
        api,
        <SessionGate api={api} login={(ended) => <Visitors ended={ended} />}>
            <App />
        </SessionGate>,
    );
});
