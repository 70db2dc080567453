import { createContext } from "preact";
import { useContext } from "preact/hooks";
import type { Form } from "../../common/form";
import type { Values } from "../api";
import type { Carried } from "./transport";

/** The form of the record that the page shows. Dialogs above it do not have it. */
export const RecordContext = createContext<Form<Values>>(undefined!);

/** A kind whose control depends on other values of the record. How it travels and is checked does not. */
export function depending<T>(make: (values: Values) => Carried<T>): Carried<T> {
    return { ...make({}), Control: (props) => (make(useContext(RecordContext).values).Control as Function)(props) };
}
