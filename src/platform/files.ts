/** Files of the app's own folders. Names are relative ("backup/userscripts_backup.json") and never leave the folder. */
export interface Files {
  /** Null: there is none. */
  read(folder: "documents" | "temporary", name: string): Promise<Uint8Array | null>;
  /** The bytes from there on, this many at most. For what may be large: one long answer holds up all others on the line. */
  readPart(folder: "documents" | "temporary", name: string, from: number, length: number): Promise<Uint8Array | null>;
  /** Goes to a new file, then takes the old one's place. */
  write(folder: "documents" | "temporary", name: string, content: string | Uint8Array): Promise<void>;
  delete(folder: "documents" | "temporary", name: string): Promise<void>;
  /** All files below the name, with sizes; null when there is no such folder. */
  list(
    folder: "documents" | "temporary",
    name: string,
  ): Promise<{ name: string; size: number; changedAt: number }[] | null>;
}
