import { useLayoutEffect, useRef } from "preact/hooks";
import { Button } from "./controls";
import { type Form, FormFields } from "./form";

/** The form on the card of an `Entrance`. */
export function VisitorForm<V>({
    form,
    action,
    save,
}: {
    form: Form<V>;
    action: string;
    save: (values: V) => unknown;
}) {
    const element = useRef<HTMLFormElement>(null);
    useLayoutEffect(() => element.current!.querySelector<HTMLElement>("input:not([readonly])")?.focus(), []);
    return (
        <form
            class="stack visitor-form"
            ref={element}
            noValidate
            onSubmit={(event) => {
                event.preventDefault();
                form.submit(save);
            }}
        >
            <FormFields form={form} />
            <Button label={action} look="primary" submit busy={form.busy} />
        </form>
    );
}
