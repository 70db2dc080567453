import { Store } from "../common/store";
import { type Address, type Navbar, api } from "./api";

/** Filled before any page is drawn. */
export const navbar = new Store({} as Navbar & { address: string });

export async function refreshNavbar() {
    navbar.value = { ...(await api.get<Navbar>("navbar")), address: api.session.value?.emailAddress ?? "" };
}

/** Takes "Name <address>" or a bare address apart. */
export function parseAddress(text: string): Address {
    const [, name = "", address = text] = /^(.*)<([^<>]*)>\s*$/.exec(text) ?? [];
    return { name: name.trim().replace(/^"(.*)"$/, "$1"), address: address.trim() };
}

/** Initials on a colour that stays with the address. */
export function Avatar({ name, address }: Address) {
    const words = (name || address.split("@")[0]!).match(/[\p{L}\p{N}]+/gu) ?? ["?"];
    const initials = words
        .slice(0, 2)
        .map((word) => [...word][0])
        .join("");
    const hue = [...address.toLowerCase()].reduce((sum, letter) => (sum * 137 + letter.charCodeAt(0)) % 65521, 0) % 360;
    return <span class="avatar" style={{ "--hue": hue }} data-initials={initials.toUpperCase()} aria-hidden="true" />;
}
