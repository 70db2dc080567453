import type { Fields } from "../../common/api";
import { Store, useStore } from "../../common/store";
import { api } from "../api";

// A form that uploads a file shows how far it is in its `progressRow`.

const sent = new Store<number | undefined>(undefined);

export function uploadFile<T>(name: string, file: File, query: Fields = {}): Promise<T> {
    sent.value = 0;
    return api
        .upload<T>(name, { file }, { query, onProgress: (share) => (sent.value = share) })
        .finally(() => (sent.value = undefined));
}

function Progress() {
    const share = useStore(sent);
    return <progress aria-label="Upload" value={share} hidden={share === undefined} />;
}

export const progressRow = { draw: () => <Progress /> };
