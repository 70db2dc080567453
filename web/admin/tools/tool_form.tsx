import type { ComponentChildren } from "preact";
import { Button } from "../../common/controls";
import { type Editing, FormFields, useForm } from "../../common/form";
import type { Rows } from "../forms/rows";
import { toServer } from "../forms/transport";

interface Props<V> {
    table: Rows<V>;
    initial: V;
    action: string;
    run: (values: V) => Promise<unknown>;
    /** Further buttons. */
    children?: (form: Editing<V>) => ComponentChildren;
}

/** What a tool asks before it starts. Nothing of it is stored, so leaving does not ask. */
export function ToolForm<V extends object>({ table, initial, action, run, children }: Props<V>) {
    const form = useForm(table, initial);
    function submit(event: Event) {
        event.preventDefault();
        form.submit((values) => run(toServer(table, values)));
    }
    return (
        <form class="stack" noValidate onSubmit={submit}>
            <FormFields form={form} />
            <div class="row">
                <Button label={action} look="primary" submit busy={form.busy} />
                {children?.(form)}
            </div>
        </form>
    );
}
