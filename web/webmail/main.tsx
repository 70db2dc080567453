import "../common/styles/index.css";
import "./webmail.css";
import "./mail/list.css";
import "./mail/reader.css";
import "./compose/compose.css";
import { SessionGate, startApp } from "../common/shell";
import { api, findApi } from "./api";
import { App } from "./app";
import { Visitors } from "./visitors/visitors";

findApi().then(() =>
    startApp(
        api,
        <SessionGate api={api} login={(ended) => <Visitors ended={ended} />}>
            <App />
        </SessionGate>,
    ),
);
