import { Store } from "../../common/store";
import { type Attachment, api } from "../api";

/** A file that the page shows, beside the text or in it. */
export interface Part extends Attachment {
    isPicture?: boolean;
    /** What to make it of again. One without came with what the message began from. */
    source?: Source;
}

/** One of the person's computer, or one that is stored under Files. */
export type Source = File | { stored: string };

/**
 * What belongs to a message besides its text. A picture in the text is a link to one of them, with its name and a
 * fingerprint of what it shows, and holds for one session.
 */
export class Parts extends Store<Part[]> {
    /** Adds it or renews the one of its name, which another file gets only when the server has lost the first. */
    note(part: Part) {
        const isSame = ({ name }: Part) => name.toLowerCase() === part.name.toLowerCase();
        this.value = [...this.value.filter((one) => !isSame(one)), { ...this.value.find(isSame), ...part }];
    }

    notePictures(html: string) {
        for (const link of linksIn(html)) {
            const { name } = pictureAt(link);
            this.note({ name, index: 0, sizeBytes: 0, isAttachedMail: false, link, isPicture: true });
        }
    }

    /** The address of a picture that was attached for the text. */
    pictureAddress = (name: string) => api.origin + this.value.find((part) => part.name === name)!.link!;

    /** Whether it is one of them, in whatever session: another mail may have had one of that name. */
    hasPicture = (address: string) => this.linkOf(address) !== undefined;

    private linkOf(address: string): string | undefined {
        const { name, file } = pictureAt(address);
        const link = this.value.find((part) => part.isPicture && part.name === name)?.link;
        return link !== undefined && pictureAt(link).file === file ? link : undefined;
    }

    /** The text with its pictures as this session shows them. */
    withPictures(html: string, origin = api.origin): string {
        return html.replace(pictureLinks, (whole, attribute, address) => {
            const link = this.linkOf(address);
            return link === undefined ? whole : `${attribute}="${(origin + link).replaceAll("&", "&amp;")}"`;
        });
    }

    /** Without the pictures that the text shows no more. */
    goingWith(html: string): Part[] {
        const shown = linksIn(html).map((link) => pictureAt(link).name);
        return this.value.filter(({ name, isPicture }) => !isPicture || shown.includes(name));
    }
}

const pictureLinks = /(src|background)="([^"?]*\/ComposeAttachment\?[^"]*)"/g;

const linksIn = (html: string) => [...html.matchAll(pictureLinks)].map(([, , link]) => link!.replaceAll("&amp;", "&"));

function pictureAt(link: string) {
    const query = link.slice(link.indexOf("?")).replaceAll("&amp;", "&").replaceAll("+", "%2B");
    const values = new URLSearchParams(query);
    return { name: values.get("view") ?? "", file: values.get("file") };
}
