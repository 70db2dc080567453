import { confirm } from "../../common/dialog";
import { type Form, formDialog } from "../../common/form";
import { choice, toggle } from "../../common/kinds";
import { api } from "../api";
import { folderChoices } from "../mail/folders";
import type { Letter } from "./letter";

export async function switchFormat(form: Form<Letter>) {
    const { html, body } = form.values;
    const question = {
        title: "Switch to plain text?",
        text: "Formatting and the pictures in the text are lost.",
        action: "Switch",
    };
    if (html && /<(?!\/?(div|br)\b)/i.test(body) && !(await confirm(question))) return;
    const source = html ? body : body.replace(/\r?\n/g, "\r\n");
    const converted = await api.post<{ body: string }>(html ? "composeconvertbodytotext" : "composeconvertbodytohtml", {
        body: source,
    });
    form.set({ html: !html, body: converted.body });
}

/** Asking for receipts is no property of a message, but an option of the account. */
export async function editOptions(form: Form<Letter>) {
    const { importance, copyTo } = form.values;
    const { useRequestReadReceipt: asked, shown } = await api.get<{ useRequestReadReceipt: boolean; shown: string }>(
        "accountoptions",
    );
    await formDialog({
        title: "Options",
        action: "Apply",
        table: [
            {
                key: "importance",
                label: "Importance",
                kind: choice([
                    [2, "High"],
                    [1, "Normal"],
                    [0, "Low"],
                ]),
            },
            { key: "copyTo", label: "Keep a copy in", kind: choice([["", "No folder"], ...folderChoices()]) },
            {
                key: "receipt",
                label: "Ask for a read receipt",
                kind: toggle,
                hint: "This holds for all your messages until you change it again.",
            },
        ],
        values: { importance, copyTo, receipt: asked },
        async save({ receipt, ...options }) {
            if (receipt !== asked) await api.post("accountoptions", { useRequestReadReceipt: receipt, shown });
            form.set(options);
        },
    });
}
