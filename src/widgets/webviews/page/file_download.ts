import { makeAutoObservable } from "mobx";

/** The progress of one file download to the user's device. */
export class FileDownload {
  readonly name: string;
  /** The completed part of the download, from 0 to 1; null while the file's size is unknown. */
  completedFraction: number | null = null;
  /** Whether the download is over: complete, failed or cancelled. */
  hasEnded = false;
  /** Bytes that the engine has downloaded to the host. */
  #engineReceivedBytes = 0;
  readonly #abortController = new AbortController();

  constructor(name: string) {
    this.name = name;
    makeAutoObservable(this, { name: false, signal: false }, { autoBind: true });
  }

  get signal() {
    return this.#abortController.signal;
  }
  cancel() {
    this.#abortController.abort();
  }
  /**
   * Updates the progress from the engine's download, which counts as the first half. The second half is the transfer
   * from the host to the user's device.
   */
  onEngineProgress(received: number, total: number) {
    this.#engineReceivedBytes = received;
    this.completedFraction = total > 0 ? Math.min(received / total, 1) / 2 : null;
  }
  /** Updates the progress of the transfer from the host. `receivedBytes`: all bytes that have arrived so far. */
  onHostTransferProgress(receivedBytes: number) {
    this.completedFraction = 0.5 + Math.min(receivedBytes / Math.max(this.#engineReceivedBytes, 1), 1) / 2;
  }
  markAsEnded() {
    this.hasEnded = true;
  }
}
