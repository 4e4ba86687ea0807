import { appendFileSync, renameSync, statSync } from "node:fs";
import { join } from "node:path";
import { redirectLogTo } from "../src/utils/log.ts";
import { privateFileMode } from "./files/atomic_files.ts";

const maxLogBytes = 2_000_000;

/**
 * Appends all further log lines to "host.log". A full file is renamed to "host.log.old" and replaces the previous one.
 */
export function startLogFile(folder: string) {
  const path = join(folder, "host.log");
  let size = getFileSize(path);
  redirectLogTo(({ at, sourceName: name, text }) => {
    const line = `${new Date(at).toISOString()} ${name ? `[${name}] ` : ""}${text}\n`;
    try {
      if (size > maxLogBytes) {
        renameSync(path, `${path}.old`);
        size = 0;
      }
      appendFileSync(path, line, { mode: privateFileMode });
      size += Buffer.byteLength(line);
    } catch {
      // Ignored: a full disk must not stop the host.
    }
  });
}

function getFileSize(path: string): number {
  try {
    return statSync(path).size;
  } catch {
    return 0;
  }
}
