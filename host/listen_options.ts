import { readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { errorText, log } from "../src/utils/log.ts";
import { StartError } from "./configuration.ts";
import { removeFile, replaceFileOrRetryLater } from "./files/atomic_files.ts";

/** Options that let other devices in. Without `listen`, only this computer can use the app. */
export interface ListenOptions {
  listen?: string;
  /** Paths of the user's own certificate and its private key. */
  cert?: string;
  key?: string;
  /** Port of the app. Undefined: the default port. */
  port?: number;
}

const getStoredOptionsPath = (folder: string) => join(folder, "host", "listen.json");

function readStoredListenOptions(folder: string): ListenOptions {
  try {
    return JSON.parse(readFileSync(getStoredOptionsPath(folder), "utf8"));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") log(`--listen: ${errorText(error)}`, "host");
    return {};
  }
}

/**
 * Completes the options of this start with those of earlier ones. Otherwise a start without them would cut off the
 * user's phone. `--listen off` discards them.
 */
export function completeListenOptions({ listen, cert, key, port }: ListenOptions, folder: string): ListenOptions {
  if (!cert !== !key) throw new StartError("--cert and --key go together");
  const storedOptions = listen === "off" ? {} : readStoredListenOptions(folder);
  const options = {
    listen: listen === "off" ? undefined : (listen ?? storedOptions.listen),
    cert: cert ? resolve(cert) : storedOptions.cert,
    key: key ? resolve(key) : storedOptions.key,
    port: port ?? storedOptions.port,
  };
  if (cert && options.listen === undefined) throw new StartError("--cert and --key need --listen");
  return options;
}

/** Stores the options for later starts. */
export const storeListenOptions = (options: ListenOptions, folder: string): Promise<void> =>
  options.listen === undefined
    ? removeFile(getStoredOptionsPath(folder))
    : replaceFileOrRetryLater(getStoredOptionsPath(folder), JSON.stringify(options));
