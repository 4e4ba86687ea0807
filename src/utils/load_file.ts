import { errorText } from "./log.ts";

/** A file of the app's own code didn't come. */
export class FileFault extends Error {
  /**
   * The host is there, but not this file: an update took it away, or this browser remembers the failure and won't ask
   * again. Only a fresh page has it.
   */
  readonly needsFreshPage: boolean;

  constructor(cause: unknown, needsFreshPage: boolean) {
    super(errorText(cause), { cause });
    this.needsFreshPage = needsFreshPage;
  }
}

const patienceMs = 3000;

export async function hostAnswers(): Promise<boolean> {
  try {
    const asked = { method: "HEAD", cache: "no-store", signal: AbortSignal.timeout(patienceMs) } as const;
    return (await fetch("/manifest.webmanifest", asked)).ok;
  } catch {
    return false;
  }
}

/** For every `import()` of the app: a file that fails once is asked for again. */
export async function loadFile<T>(load: () => Promise<T>): Promise<T> {
  try {
    return await load();
  } catch (error) {
    if (!(await hostAnswers())) throw new FileFault(error, false);
  }
  return load().catch((error) => {
    throw new FileFault(error, true);
  });
}

/** Asks for the app's other files before somebody opens what needs them: by then the line may be cut. */
export function fetchAhead() {
  for (const link of document.querySelectorAll<HTMLLinkElement>('link[rel="ahead"]')) link.rel = "modulepreload";
}
