import "../common/styles/index.css";
import "./admin.css";
import "./forms/forms.css";
import "./status/status.css";
import "./tools/tools.css";
import { SessionGate, startApp } from "../common/shell";
import { api } from "./api";
import { App } from "./app";
import { Login } from "./login";

startApp(
    api,
    <SessionGate api={api} login={(ended) => <Login ended={ended} />}>
        <App />
    </SessionGate>,
);
