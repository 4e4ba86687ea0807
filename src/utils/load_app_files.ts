import { errorText } from "./log.ts";
import { withTimeout } from "./with_timeout.ts";

/** Error for a file of the app's own code that couldn't be loaded. */
export class FileLoadError extends Error {
  /**
   * Whether only a reload of the client can help. The host answers but this file fails: an update has removed it, or
   * the browser has cached the failure.
   */
  readonly needsReload: boolean;

  constructor(cause: unknown, needsReload: boolean) {
    super(errorText(cause), { cause });
    this.needsReload = needsReload;
  }
}

const hostTimeoutMs = 3000;

/**
 * Whether the connection to the host is open. While it isn't, another program may answer at the app's address, and no
 * code may be loaded from there.
 */
let isHostConnected = true;
let whenHostConnected = Promise.withResolvers<void>();
whenHostConnected.resolve();

export function setHostConnected(isConnected: boolean) {
  if (isConnected) whenHostConnected.resolve();
  else if (isHostConnected) whenHostConnected = Promise.withResolvers();
  isHostConnected = isConnected;
}

export const waitUntilHostConnected = (): Promise<void> => whenHostConnected.promise;

export async function isHostReachable(): Promise<boolean> {
  if (!isHostConnected) return false;
  try {
    const requestOptions = { method: "HEAD", cache: "no-store", signal: AbortSignal.timeout(hostTimeoutMs) } as const;
    return (await fetch("/manifest.webmanifest", requestOptions)).ok;
  } catch {
    return false;
  }
}

/** Whether the browser holds all of the app's scripts, so that an `import()` sends no request. */
let areAllFilesPreloaded = false;

/** Paths of the scripts that an `import()` has loaded. Another one of the same script sends no request. */
const importedPaths = new Set<string>();

/**
 * Runs an `import()` once the host is connected, or fails after some seconds. Runs it at once if it sends no request.
 * The build passes every `import()` through this function (see `vite.config.ts`). `importSource`: its source code.
 */
export async function importOnceHostConnected<T>(load: () => Promise<T>, importSource: string): Promise<T> {
  const path = /import\((.+?)\)/.exec(importSource)?.[1] ?? importSource;
  if (!areAllFilesPreloaded && !importedPaths.has(path))
    await withTimeout(waitUntilHostConnected(), hostTimeoutMs, new Error("There is no connection to the host"));
  const importedModule = await load();
  importedPaths.add(path);
  return importedModule;
}

/** Loads a module for an `import()`, and tries once more if that fails. */
export async function importAppFile<T>(load: () => Promise<T>): Promise<T> {
  try {
    return await load();
  } catch (error) {
    if (!(await isHostReachable())) throw new FileLoadError(error, false);
  }
  return load().catch((error) => {
    throw new FileLoadError(error, isHostConnected);
  });
}

/**
 * Delay before another file is requested after a failure. If the host has ended, the client notices that meanwhile, and
 * requests nothing from another program at its address.
 */
const delayAfterFailureMs = 2000;

/** Loads missing style sheets again until they arrive. Without them the app's layout is broken. */
export function reloadMissingStyles() {
  for (const link of document.querySelectorAll<HTMLLinkElement>('link[rel="stylesheet"]')) {
    if (!isStyleSheetLoaded(link)) reloadStyleSheetUntilLoaded(link);
  }
}
function isStyleSheetLoaded({ sheet }: HTMLLinkElement): boolean {
  try {
    return sheet !== null && sheet.cssRules.length > 0;
  } catch {
    // Returns false for a style sheet that failed to load. Browsers treat it as one of another site, and refuse access
    // to its rules.
    return false;
  }
}
function reloadStyleSheetUntilLoaded(link: HTMLLinkElement) {
  const newLink = link.cloneNode() as HTMLLinkElement;
  const reloadOnceHostConnected = () => void waitUntilHostConnected().then(() => reloadStyleSheetUntilLoaded(newLink));
  newLink.onerror = () => setTimeout(reloadOnceHostConnected, delayAfterFailureMs);
  link.replaceWith(newLink);
}

/**
 * How many files are preloaded at the same time. More would delay the files that the user needs now by up to half a
 * minute on a slow connection.
 */
const maxParallelPreloads = 2;

/**
 * Preloads the app's remaining files, so that pages which the user opens later also work without a connection. Pauses
 * while the host is away, and loads failed files a second time.
 */
export function preloadFiles() {
  const pendingLinks = [...document.querySelectorAll<HTMLLinkElement>('link[rel="ahead"]')];
  const failedLinks = new Set<HTMLLinkElement>();
  let missingFileCount = pendingLinks.length;
  const preloadNextFile = () => {
    if (!isHostConnected) {
      void waitUntilHostConnected().then(preloadNextFile);
      return;
    }
    const pendingLink = pendingLinks.shift();
    if (!pendingLink) return;
    pendingLink.onload = () => {
      areAllFilesPreloaded = --missingFileCount === 0;
      preloadNextFile();
    };
    pendingLink.onerror = () => {
      if (!failedLinks.has(pendingLink)) {
        failedLinks.add(pendingLink);
        pendingLink.rel = "ahead";
        pendingLinks.push(pendingLink);
      }
      setTimeout(preloadNextFile, delayAfterFailureMs);
    };
    pendingLink.rel = "modulepreload";
  };
  for (let count = 0; count < maxParallelPreloads; count++) preloadNextFile();
}
