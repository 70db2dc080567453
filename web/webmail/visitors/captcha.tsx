import { Button } from "../../common/controls";
import type { Table } from "../../common/form";
import { word } from "../../common/kinds";
import { api } from "../api";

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
