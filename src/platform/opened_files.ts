import { unawaited } from "../utils/unawaited.ts";

interface LaunchQueue {
  setConsumer(consumer: (launch: { files?: readonly { getFile(): Promise<File> }[] }) => void): void;
}

/**
 * Passes on files that the user opens with the installed app or drops on it. Without this, a dropped file would replace
 * the app in the browser tab.
 */
export function receiveOpenedOrDroppedFiles(onFileOpened: (bytes: Uint8Array) => Promise<void>) {
  const readFile = async (file: File | undefined) => file && onFileOpened(new Uint8Array(await file.arrayBuffer()));
  (window as { launchQueue?: LaunchQueue }).launchQueue?.setConsumer(({ files }) => {
    const [file] = files ?? [];
    if (file) unawaited(async () => readFile(await file.getFile()), "opened file");
  });
  const hasFile = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes("Files");
  window.addEventListener("dragover", (event) => hasFile(event) && event.preventDefault());
  window.addEventListener("drop", (event) => {
    if (!hasFile(event)) return;
    event.preventDefault();
    unawaited(readFile(event.dataTransfer?.files[0]), "dropped file");
  });
}
