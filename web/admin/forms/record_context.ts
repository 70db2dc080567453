import { createContext } from "preact";
import { useContext } from "preact/hooks";
import type { Editing } from "../../common/form";
import type { Carried } from "./transport";

/** The form of the record that the page shows. Dialogs above it do not have it. */
export const RecordContext = createContext<Editing<any>>(undefined!);

/** A kind whose control depends on other values of the record. How it travels and is checked does not. */
export function depending<V, T>(make: (values: V) => Carried<T>): Carried<T> {
    return {
        ...make({} as V),
        Control: (props) => (make(useContext(RecordContext).values).Control as Function)(props),
    };
}
