/**
 * Files in the app's own folders. Names are relative paths, such as "backup/userscripts_backup.json", and can't lead
 * out of the folder.
 */
export interface AppFolderFiles {
  /** Returns the file's content, or null if the file doesn't exist. */
  read(folder: "documents" | "temporary", name: string): Promise<Uint8Array | null>;
  /**
   * Reads up to `length` bytes, beginning at `startByte`. Use it for large files: one long response delays all others
   * on the connection.
   */
  readPart(
    folder: "documents" | "temporary",
    name: string,
    startByte: number,
    length: number,
  ): Promise<Uint8Array | null>;
  /** Returns the checksum of a text file, or null if the file doesn't exist. */
  getChecksum(folder: "documents" | "temporary", name: string): Promise<number | null>;
  /** Writes a new file and then replaces the old one, so that no file is ever half-written. */
  write(folder: "documents" | "temporary", name: string, content: string | Uint8Array): Promise<void>;
  delete(folder: "documents" | "temporary", name: string): Promise<void>;
  /** Lists all files in this subfolder and below, with size and time of change. Null: the subfolder doesn't exist. */
  listFilesRecursively(
    folder: "documents" | "temporary",
    subfolder: string,
  ): Promise<{ name: string; size: number; changedAt: number }[] | null>;
}
