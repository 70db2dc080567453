import { either, filePath, messageText } from "./kinds";
import { type KeyOf, type Rows, field, is, needed, rows, when } from "./rows";

/** The body of an email that the server sends, typed or in a file; by the keys of that choice, the file and the text. */
export const bodyRows = <V>(
    isFile: KeyOf<V, boolean>,
    file: KeyOf<V, string>,
    text: KeyOf<V, string>,
    hint?: string,
): Rows<V> =>
    rows<any>(
        field(isFile, "The body is", either("In a file on the server", "Typed here")),
        when(isFile, needed(field(file, "File", filePath))),
        when(is(isFile, false), field(text, "Body", messageText(), hint)),
    );
