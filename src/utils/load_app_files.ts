import { errorText } from "./log.ts";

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

export async function isHostReachable(): Promise<boolean> {
  try {
    const requestOptions = { method: "HEAD", cache: "no-store", signal: AbortSignal.timeout(hostTimeoutMs) } as const;
    return (await fetch("/manifest.webmanifest", requestOptions)).ok;
  } catch {
    return false;
  }
}

/** Loads a module for an `import()`, and tries once more if that fails. */
export async function importAppFile<T>(load: () => Promise<T>): Promise<T> {
  try {
    return await load();
  } catch (error) {
    if (!(await isHostReachable())) throw new FileLoadError(error, false);
  }
  return load().catch((error) => {
    throw new FileLoadError(error, true);
  });
}

const styleRetryDelayMs = 2000;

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
  newLink.onerror = () => setTimeout(() => reloadStyleSheetUntilLoaded(newLink), styleRetryDelayMs);
  link.replaceWith(newLink);
}

/**
 * How many files are preloaded at the same time. More would delay the files that the user needs now by up to half a
 * minute on a slow connection.
 */
const maxParallelPreloads = 2;

/** Preloads the app's remaining files, so that pages which the user opens later also work without a connection. */
export function preloadFiles() {
  const pendingLinks = [...document.querySelectorAll<HTMLLinkElement>('link[rel="ahead"]')];
  const preloadNextFile = () => {
    const pendingLink = pendingLinks.shift();
    if (!pendingLink) return;
    pendingLink.onload = preloadNextFile;
    pendingLink.onerror = preloadNextFile;
    pendingLink.rel = "modulepreload";
  };
  for (let count = 0; count < maxParallelPreloads; count++) preloadNextFile();
}
