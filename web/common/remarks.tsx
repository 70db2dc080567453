import type { ComponentChildren } from "preact";
import { Button } from "./controls";
import { Dialog, openDialog } from "./dialog";

/** Says what must not be missed, as a passing message might be. */
export function showRemarks(remarks: ComponentChildren[], title = "Saved, but please note") {
    return openDialog((close) => (
        <Dialog
            title={title}
            onCancel={close}
            onSubmit={close}
            buttons={<Button label="OK" look="primary" submit autofocus />}
        >
            {remarks.map((remark) => (
                <p>{remark}</p>
            ))}
        </Dialog>
    ));
}
