import { type Calls, withQuery } from "../../common/api";
import { Store } from "../../common/store";
import { type Address, type Attachment, api } from "../api";

/** What the mail page shows. All of it stands in the address bar. */
export interface View {
    folder: string;
    page: number;
    sort: string;
    /** "up" or "down". */
    order: string;
    search: string;
    scope: string;
    /** The open message, or 0. */
    uid: number;
    /** The way to a message that is attached to it, such as "2,1". */
    part: string;
    /** "html", "text" or "source"; empty leaves it to the server. */
    as: string;
    /** "true" once the reader wants to see what junk shows from the web. */
    webPictures: string;
}

const usual: View = {
    folder: "Inbox",
    page: 1,
    sort: "date",
    order: "down",
    search: "",
    scope: "searchHeader",
    uid: 0,
    part: "",
    as: "",
    webPictures: "",
};

export function viewOf(query: URLSearchParams): View {
    const read = (key: string, value: string | number) =>
        (typeof value === "number" ? Number(query.get(key)) : query.get(key)) || value;
    return Object.fromEntries(Object.entries(usual).map(([key, value]) => [key, read(key, value)])) as unknown as View;
}

export function mailAddress(view: Partial<View>): string {
    const unusual = Object.entries(view).filter(
        ([key, value]) => key === "folder" || value !== usual[key as keyof View],
    );
    return withQuery("/mail", Object.fromEntries(unusual));
}

export const withMessage = (view: View, uid: number): View => ({ ...view, uid, part: "", as: "", webPictures: "" });

export type ComposeMode = "reply" | "replyAll" | "forward" | "forwardAsAttachment" | "edit";

export const composeAddress = (mode: ComposeMode, folder: string, uid: number, webPictures?: string) =>
    withQuery("/compose", { mode, folder, uid, webPictures });
export const writeToAddress = (mailto: string, subject?: string) => withQuery("/compose", { mailto, subject });

/** Where other pages lead back to. */
export const lastView = new Store(usual);

export interface Row {
    uid: number;
    fromOrTo: string;
    subject: string;
    unixTime: number;
    sizeKB: number;
    read: boolean;
    replied: boolean;
    forwarded: boolean;
    draft: boolean;
    mailReceiptRead: boolean;
    hasAttachments: boolean;
    highPriority: boolean;
}

export interface Listing {
    params: { folder: string; searchText: string; searchMode: string; page: number };
    emails: Row[] | null;
    archiveFolder: string;
    junkFolder: string;
    useDeletedFolder: boolean;
    isSentFolder: boolean;
    isDeletedFolder: boolean;
    canTriggerPop3Retrievals: boolean;
    pageCount: number;
    mailCount: number;
    unreadCount: number;
    accountSizeKB: number;
    maxAccountSizeKB: number;
    accountFull: boolean;
    accountNearlyFull: boolean;
}

export const fillState = new Store<Listing | undefined>(undefined);

export async function fetchListing(calls: Calls, wanted: Partial<View>, signal?: AbortSignal): Promise<Listing> {
    const { folder, page, sort, order, search, scope } = { ...usual, ...wanted };
    const query = {
        folder,
        page,
        sortMode: sort,
        sortReverse: order === "down",
        searchText: search,
        searchMode: scope,
        stopSearch: !search,
    };
    const ask = () => calls.get<Listing>("folder", query, { signal });
    const isThere = ({ params, pageCount }: Listing) =>
        !search === !params.searchText && params.page === Math.min(page, pageCount);
    // The server takes one step a request: to the folder, to the search, to the page. Another tab may lead it away.
    let listing = await ask();
    for (let steps = 1; steps < 10 && !isThere(listing); ++steps) listing = await ask();
    return (fillState.value = listing);
}

export interface Message {
    uid: number;
    folder: string;
    subject: string;
    unixTime: number;
    from: Address;
    tos: Address[] | null;
    ccs: Address[] | null;
    bccs: Address[] | null;
    attachments: Attachment[] | null;
    bodyPath: string;
    view: string;
    canViewHtml: boolean;
    canViewText: boolean;
    canEditFilters: boolean;
    openNextAfterDelete: boolean;
    readReceiptRequested: boolean;
    isDraft: boolean;
    lacksWebPictures: boolean;
    highPriority: boolean;
    /** What lay at `bodyPath`. */
    body?: string;
    /** As in the view that asked for it. */
    part: string;
}

/** Marks it as read. */
export function fetchMessage({ folder, uid, part, as, webPictures }: View, signal: AbortSignal): Promise<Message> {
    return api.inTurn(
        async (calls) => {
            const message = await calls.get<Message>("email", {
                folder,
                uid,
                attachmentIndex: part || undefined,
                view: as || undefined,
                webPictures: webPictures || undefined,
            });
            const body = message.bodyPath
                ? await (await calls.file("file", { path: message.bodyPath })).text()
                : undefined;
            return { ...message, body, part };
        },
        { signal },
    );
}
