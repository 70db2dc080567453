import { useLayoutEffect, useReducer } from "preact/hooks";

/** A value that lives outside the components, which redraw when it is replaced. */
export class Store<T> {
    private readonly listeners = new Set<() => void>();

    constructor(private current: T) {}

    get value(): T {
        return this.current;
    }

    set value(next: T) {
        if (Object.is(next, this.current)) return;
        this.current = next;
        for (const listener of [...this.listeners]) listener();
    }

    /** Answers the function that ends the listening. */
    listen(listener: () => void): () => void {
        this.listeners.add(listener);
        return () => void this.listeners.delete(listener);
    }
}

export function useStore<T>(store: Store<T>): T {
    const [, redraw] = useReducer<number, void>((count) => count + 1, 0);
    const drawn = store.value;
    useLayoutEffect(() => {
        if (store.value !== drawn) redraw();
        return store.listen(redraw);
    }, [store]);
    return drawn;
}
