import { Button, Empty, Notice } from "../common/controls";
import { Loaded, useLoad, usePoll } from "../common/load";
import { usePlace } from "../common/router";
import { Page, Shell } from "../common/shell";
import { useStore } from "../common/store";
import { Navigation } from "./navigation";
import { pageAt } from "./pages";
import { reinitialise } from "./status/reinitialise";
import { refreshStatus, settingsWait } from "./status/server_state";
import { findJobs, followJobs, replacesSettings, tools } from "./tools/jobs";

export function App() {
    const start = useLoad(async () => [await refreshStatus(), await findJobs()]);
    return (
        <div class="app">
            <Loaded load={start}>{() => <Pages />}</Loaded>
        </div>
    );
}

function Pages() {
    const place = usePlace();
    const Content = pageAt(place.path) ?? NotFound;
    // A tab that nobody looks at lets its session end, unless a job needs it.
    usePoll(() => document.hidden || refreshStatus(), 10_000);
    usePoll(followJobs, 400);

    return (
        <Shell navigation={<Navigation />}>
            <div class="workspace">
                {place.path !== "/first-steps" && <WaitingSettings />}
                <Content key={place} query={place.query} />
            </div>
        </Shell>
    );
}

function WaitingSettings() {
    const [waiting, job] = [useStore(settingsWait), useStore(tools)];
    if (!waiting || (job.running && replacesSettings(job))) return null;
    return (
        <Notice tone="warning" actions={<Button label="Re-initialise now" onClick={reinitialise} />}>
            Saved settings take effect when the server is re-initialised.
        </Notice>
    );
}

function NotFound() {
    return (
        <Page title="Not found">
            <Empty icon="search" title="There is no such page" text="Choose one in the navigation." />
        </Page>
    );
}
