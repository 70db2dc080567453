import type { ComponentChildren, ComponentType } from "preact";
import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { Problem, isAbort, patience, sentenceOf } from "./api";
import { Button, Empty, Waiting } from "./controls";

export interface Load<T> {
    /** The last that arrived. It stays while the next is on its way. */
    data?: T;
    /** `data` answers an earlier question. */
    stale: boolean;
    /** Why the last try failed. */
    failure?: string;
    reload: () => Promise<void>;
    /** Puts something else in the place of `data`. */
    change: (change: (data: T) => T) => void;
}

/** Fetches when the component appears and whenever one of `inputs` changes. Overtaken answers are dropped. */
export function useLoad<T>(fetch: (signal: AbortSignal) => Promise<T>, inputs: unknown[] = []): Load<T> {
    const [state, setState] = useState<{ data?: T; inputs?: unknown[]; failure?: string }>({});
    const latest = useRef({ fetch, inputs });
    latest.current = { fetch, inputs };
    const running = useRef<AbortController>();

    async function reload() {
        running.current?.abort();
        const own = (running.current = new AbortController());
        const { signal } = own;
        const { fetch, inputs } = latest.current;
        try {
            const data = await fetch(signal);
            if (!signal.aborted) setState({ data, inputs });
        } catch (error) {
            // A page that asks again and again would never tell that nobody answers.
            const isOvertaken = signal.aborted && !(running.current && same(latest.current.inputs, inputs));
            if (isOvertaken || isAbort(error)) return;
            const failure = sentenceOf(error);
            setState((old) => ({ data: same(old.inputs, inputs) ? old.data : undefined, inputs, failure }));
        } finally {
            if (running.current === own) running.current = undefined;
        }
    }
    useLayoutEffect(() => {
        reload();
        return () => {
            running.current?.abort();
            running.current = undefined;
        };
    }, inputs);

    const stale = !same(state.inputs, inputs);
    return {
        data: state.data,
        stale,
        failure: stale ? undefined : state.failure,
        reload,
        change: (change) => setState((old) => (old.data === undefined ? old : { ...old, data: change(old.data) })),
    };
}

const same = (a: unknown[] | undefined, b: unknown[]) => !!a && a.every((input, at) => Object.is(input, b[at]));

/** Draws what was loaded, or the wait, or the failure with a button to try again. */
export function Loaded<T>({
    load,
    children,
}: {
    load: Load<T>;
    children: (data: NonNullable<T>) => ComponentChildren;
}) {
    if (load.data != null) return <>{children(load.data)}</>;
    if (!load.failure) return <Waiting />;
    return (
        <Empty icon="warning" title="This could not be loaded" text={load.failure}>
            <Button label="Try again" icon="refresh" onClick={load.reload} />
        </Empty>
    );
}

/** A component whose code is fetched when it is first drawn. */
export function lazy<P extends object>(fetch: () => Promise<ComponentType<P>>): ComponentType<P> {
    let Fetched: ComponentType<P> | undefined;
    const failed = () =>
        Promise.reject(new Problem("A part of the page did not arrive. Check your connection and try again."));
    /** Some browsers never fetch code again that has failed once, until the page is loaded anew. */
    const reload = () =>
        window
            .fetch(location.href, { cache: "no-store", signal: AbortSignal.timeout(patience) })
            .then(() => location.reload(), failed);
    return (props) => {
        const load = useLoad(async () => void (Fetched ??= await fetch().catch(failed)));
        return Fetched ? <Fetched {...props} /> : <Loaded load={{ ...load, reload }}>{() => null}</Loaded>;
    };
}

/** Calls `poll` again and again, each time after the last has ended, and at once when the person comes back. */
export function usePoll(poll: () => unknown, milliseconds: number) {
    const latest = useRef(poll);
    latest.current = poll;
    useLayoutEffect(() => {
        let timer = window.setTimeout(run, milliseconds);
        let [running, ended] = [false, false];
        async function run() {
            if (running) return;
            running = true;
            clearTimeout(timer);
            await Promise.allSettled([latest.current()]);
            running = false;
            if (!ended) timer = window.setTimeout(run, milliseconds);
        }
        const onReturn = () => document.hidden || run();
        document.addEventListener("visibilitychange", onReturn);
        return () => {
            ended = true;
            clearTimeout(timer);
            document.removeEventListener("visibilitychange", onReturn);
        };
    }, [milliseconds]);
}
