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
    useLayoutEffect(() => {
        const inputs = [...element.current!.querySelectorAll<HTMLInputElement>("input:not([readonly])")];
        const first = inputs.find((input) => !input.value) ?? inputs[0];
        first?.setAttribute("autofocus", ""); // for the dialog that may open around it
        first?.focus();
    }, []);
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
