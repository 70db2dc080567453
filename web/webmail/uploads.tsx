import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { Problem, type UploadOptions } from "../common/api";
import { Button } from "../common/controls";
import { AttachmentChip } from "./attachment_chip";

interface Upload {
    file: File;
    progress: number;
    abort: AbortController;
}

/** Sends files and keeps the list of those that are still on their way. Leaving the page cancels them. */
export function useUploads() {
    const [uploads, setUploads] = useState<Upload[]>([]);
    async function start<T>(file: File, send: (options: UploadOptions) => Promise<T>): Promise<T> {
        const abort = new AbortController();
        const onProgress = (progress: number) =>
            setUploads((all) => all.map((one) => (one.abort === abort ? { ...one, progress } : one)));
        const remove = () => setUploads((all) => all.filter((one) => one.abort !== abort));
        // It may still be waiting for those before it.
        const aborted = new Promise<never>((_, reject) => (abort.signal.onabort = () => reject(abort.signal.reason)));
        setUploads((all) => [...all, { file, progress: 0, abort }]);
        try {
            return await Promise.race([send({ onProgress, signal: abort.signal }), aborted]);
        } catch (error) {
            throw error instanceof Problem ? new Problem(`${file.name}: ${error.message}`) : error;
        } finally {
            remove();
        }
    }
    const latest = useRef(uploads);
    latest.current = uploads;
    useLayoutEffect(() => () => latest.current.forEach(({ abort }) => abort.abort()), []);
    const chips = uploads.map(({ file, progress, abort }) => (
        <AttachmentChip key={abort} name={file.name} sizeBytes={file.size} progress={progress}>
            <Button label={`Cancel ${file.name}`} icon="close" iconOnly onClick={() => abort.abort()} />
        </AttachmentChip>
    ));
    return { start, chips, running: uploads.length > 0 };
}
