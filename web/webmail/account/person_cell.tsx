import type { Address } from "../api";
import { Avatar } from "../user";

export function PersonCell(person: Address) {
    const user = person.address.split("@")[0]!;
    return (
        <span class="person-cell">
            <Avatar {...person} />
            <span class="cut">
                {person.name || (
                    <>
                        {user}
                        <wbr />
                        {person.address.slice(user.length)}
                    </>
                )}
            </span>
        </span>
    );
}
