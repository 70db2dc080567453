import type { Address } from "../api";
import { Avatar } from "../user";

export function PersonCell(person: Address) {
    return (
        <span class="person-cell">
            <Avatar {...person} />
            <span class="cut">{person.name || person.address}</span>
        </span>
    );
}
