import { useLayoutEffect, useRef } from "preact/hooks";
import { Button } from "../../common/controls";
import { type Form, FormFields, type Table } from "../../common/form";
import { word } from "../../common/kinds";
import { api } from "../api";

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

export interface Captcha {
    useCaptcha: boolean;
    captchaCode: number;
    captchaImagePath: string;
}

/** One try uses a captcha up, so `renew` must also follow each refusal. */
export function captchaRows<V extends { securityCode: string }>(
    captcha: Captcha,
    renew: () => Promise<void>,
): Table<V> {
    if (!captcha.useCaptcha) return [];
    const draw = () => (
        <div class="captcha">
            <img src={api.address(captcha.captchaImagePath)} width={380} height={90} alt="Characters to copy" />
            <Button label="Another picture" icon="refresh" iconOnly onClick={renew} />
        </div>
    );
    return [{ draw }, { key: "securityCode", label: "Characters in the picture", kind: word, required: true }];
}
