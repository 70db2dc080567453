import { DeleteButton } from "../../common/delete_button";
import { text } from "../../common/kinds";
import { useLoad } from "../../common/load";
import type { Records } from "../../records";
import { api } from "../api";
import type { Tabs } from "../forms/record_page";
import { field, needed, rows, section } from "../forms/rows";
import { accountEditor } from "./account_form";
import { AccountList } from "./account_list";
import { type Account, type Sort, namesOf, storeAccounts } from "./accounts";
import { contactRows, sharedBook } from "./contacts";

const sort: Sort = {
    path: "/books",
    title: "Shared address books",
    noun: "address book",
    icon: "book",
    purpose: "Keep contacts in one place, for the users of a group in WebMail and for mail programs over LDAP.",
};

export function AddressBooks() {
    const load = useLoad(async () => ({
        rows: (await api.get<{ sharedAddressBooks: Account[] }>("sharedaddressbooks")).sharedAddressBooks,
    }));
    return (
        <AccountList
            sort={sort}
            load={load}
            columns={[]}
            actions={(selected) => {
                const names = namesOf(selected);
                return (
                    <DeleteButton
                        noun={sort.noun}
                        names={names}
                        remove={() => storeAccounts("sharedaddressbooks/delete", { names })}
                        reload={load.reload}
                    />
                );
            }}
        />
    );
}

const tabs: Tabs<Records["sharedaddressbook"]> = {
    "Address book": rows(
        section("Address book", "Users see it once it is chosen in their group, or in an LDAP database."),
        needed(field("name", "Name", text)),
        contactRows(sharedBook),
    ),
};

export const AddressBook = accountEditor({
    sort,
    record: ["sharedaddressbook", "name", "name", "originalName"],
    tabs,
    needs: ["countries"],
});
