import { useLayoutEffect, useState } from "preact/hooks";
import { Button } from "../common/controls";
import { formatNumber } from "../common/format";
import { Icon } from "../common/icons";
import { mayLeave, usePlace } from "../common/router";
import { NavLink } from "../common/shell";
import { useStore } from "../common/store";
import { api } from "./api";
import { subjects } from "./pages";
import { Light, ServerLight } from "./status/light";
import { type Status, countOf, status } from "./status/server_state";
import { RunningJobs } from "./tools/job_view";

export function Navigation() {
    const { path } = usePlace();
    const state = useStore(status);
    const here = subjects.find(({ pages }) => pages.some((page) => `${path}/`.startsWith(`${page.path}/`)));
    const [open, setOpen] = useState(here);
    useLayoutEffect(() => setOpen(here), [here]);
    return (
        <>
            <div class="subjects">
                {countOf(state, "users") === 0 && <NavLink href="/first-steps" icon="play" label="First steps" />}
                {subjects.map((subject) => (
                    <>
                        <button
                            type="button"
                            class="nav-link"
                            aria-expanded={subject === open}
                            onClick={() => setOpen(subject === open ? undefined : subject)}
                        >
                            <Icon name={subject.icon} />
                            <span class="nav-label">{subject.label}</span>
                            <Icon name="chevronRight" />
                        </button>
                        <div class="subject-pages" hidden={subject !== open}>
                            {subject.pages.map((page) => (
                                <NavLink href={page.path} label={page.label}>
                                    <Mark state={state} name={page.state} />
                                </NavLink>
                            ))}
                        </div>
                    </>
                ))}
            </div>
            <RunningJobs />
            <div class="server-card">
                <a href="/" class="grow">
                    <ServerLight />
                    <span class="hint cut">{`${api.session.value?.user ?? ""} at ${location.hostname}`}</span>
                </a>
                <Button
                    label="Log out"
                    icon="logOut"
                    iconOnly
                    onClick={async () => (await mayLeave()) && api.logOut()}
                />
            </div>
        </>
    );
}

/** How many there are of what a page lists, or whether what it sets up is at work. The overview says it in words. */
function Mark({ state, name }: { state: Status; name?: string }) {
    const row = [...state.accounts, ...state.services, ...state.filters].find(({ key }) => key === name);
    if (!row) return null;
    return (
        <span class="nav-mark" aria-hidden="true">
            {"count" in row ? formatNumber(row.count) : <Light on={"running" in row ? row.running : row.enabled} />}
        </span>
    );
}
