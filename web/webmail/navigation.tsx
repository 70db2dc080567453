import { formatSize } from "../common/format";
import { Icon } from "../common/icons";
import { openMenu } from "../common/menu";
import { mayLeave, navigate } from "../common/router";
import { NavLink } from "../common/shell";
import { useStore } from "../common/store";
import { settingsFor } from "./account/pages";
import { api } from "./api";
import { FolderTree } from "./mail/folder_tree";
import { fillState, lastView, mailAddress } from "./mail/view";
import { Avatar, navbar } from "./user";

export function MailNavigation({ inMail }: { inMail: boolean }) {
    const rights = useStore(navbar);
    return (
        <>
            <a class="button primary write" href="/compose">
                <Icon name="edit" />
                New message
            </a>
            <FolderTree inMail={inMail} />
            <div class="places">
                {rights.canEditAddressBook && <NavLink href="/contacts" icon="book" label="Contacts" />}
                {rights.canEditFileStore && <NavLink href="/files" icon="file" label="Files" />}
                <NavLink href="/settings/personal" icon="settings" label="Settings" />
            </div>
            <FillState />
            <UserButton />
        </>
    );
}

export function SettingsNavigation() {
    return (
        <>
            <NavLink href={mailAddress({ ...lastView.value, uid: 0 })} icon="arrowLeft" label="Back to mail" />
            {settingsFor(useStore(navbar)).map(([heading, pages]) => (
                <>
                    <div class="nav-heading">{heading}</div>
                    {pages.map((page) => (
                        <NavLink href={page.path} icon={page.icon} label={page.label} />
                    ))}
                </>
            ))}
            <div class="grow" />
            <UserButton />
        </>
    );
}

function FillState() {
    const state = useStore(fillState);
    if (!state) return null;
    const { accountSizeKB: used, maxAccountSizeKB: room } = state;
    const tone = state.accountFull ? "danger" : state.accountNearlyFull ? "warning" : "";
    return (
        <label class={`fill-state ${tone}`}>
            <progress value={used} max={room || 1} />
            {formatSize(used * 1024)} of {formatSize(room * 1024)} used
        </label>
    );
}

function UserButton() {
    const { firstName, surname, displayName, address } = useStore(navbar);
    const name = `${firstName} ${surname}`.trim() || displayName;
    const open = (event: Event) =>
        openMenu(event.currentTarget as Element, "Account", [
            { label: "Personal information", icon: "user", run: () => navigate("/settings/personal") },
            "-",
            { label: "Log out", icon: "logOut", run: async () => (await mayLeave()) && api.logOut() },
        ]);
    return (
        <button type="button" class="user-button" aria-haspopup="menu" onClick={open}>
            <Avatar name={name} address={address} />
            <span class="grow">
                <strong class="cut">{name || address.split("@")[0]}</strong>
                <span class="hint cut">{address}</span>
            </span>
            <Icon name="chevronUp" />
        </button>
    );
}
