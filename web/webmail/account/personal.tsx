import { FormPage, type Table } from "../../common/form";
import { type Choices, choice, currentPassword, newPassword } from "../../common/kinds";
import {
    type Person,
    detailFields,
    displayNameField,
    loadCountries,
    nameFields,
    repeats,
} from "../../common/person_fields";
import { api } from "../api";
import { refreshNavbar } from "../user";

interface Owner extends Person {
    canChooseName: boolean;
}

const personalTable: Table<Owner> = [
    {
        heading: "Name",
        hint: ({ canChooseName }) =>
            canChooseName
                ? "Recipients see your first name and surname beside your address."
                : "Recipients see your address, but not your name.",
    },
    ...nameFields,
    { ...displayNameField, hint: "How you are listed in shared address books." },
    {
        heading: "Details",
        hint: "Enter a postal code or a telephone number, and you are asked for it when you reset a forgotten password.",
    },
    ...detailFields,
];

export function PersonalInformation() {
    return (
        <FormPage
            title="Personal information"
            table={personalTable}
            load={() => loadCountries(api).then(() => api.get<Owner>("personalinformation"))}
            save={(_, changes) => api.post("personalinformation", changes).then(refreshNavbar)}
        />
    );
}

const noPasswords = { oldPassword: "", newPassword: "", confirmNewPassword: "" };

const passwordTable: Table<typeof noPasswords> = [
    { key: "oldPassword", label: "Current password", kind: currentPassword, required: true },
    { key: "newPassword", label: "New password", kind: newPassword, required: true, half: true },
    {
        key: "confirmNewPassword",
        label: "New password again",
        kind: newPassword,
        half: true,
        check: repeats("newPassword", "confirmNewPassword"),
    },
];

export function Password() {
    return (
        <FormPage
            title="Password"
            intro="After a change, enter the new password in your mail programs and on your phone as well."
            action="Change password"
            table={passwordTable}
            load={async () => noPasswords}
            save={(values) => api.post("changepassword", values).then(() => "Your password is changed.")}
        />
    );
}

let languages: Choices<string> = [];

const languageTable: Table<{ language: string }> = [
    {
        key: "language",
        label: "Language",
        kind: choice(() => languages),
        hint: "It is stored with your account. These pages are in English for everybody.",
    },
];

export function Language() {
    async function load() {
        const reply = await api.get<{ languages: { code: string; name: string }[] }>("languages");
        languages = reply.languages.map(({ code, name }) => [code, name]);
        return api.get<{ language: string }>("language");
    }
    return (
        <FormPage title="Language" table={languageTable} load={load} save={(values) => api.post("language", values)} />
    );
}
