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

const anewMs = 2000;

/** A style sheet that didn't come is asked for until it does: without it nothing is where it should be. */
export function bringStyles() {
  for (const link of document.querySelectorAll<HTMLLinkElement>('link[rel="stylesheet"]')) {
    if (!hasCome(link)) bring(link);
  }
}
function hasCome({ sheet }: HTMLLinkElement): boolean {
  try {
    return sheet !== null && sheet.cssRules.length > 0;
  } catch {
    // One that failed is taken for another site's.
    return false;
  }
}
function bring(link: HTMLLinkElement) {
  const next = link.cloneNode() as HTMLLinkElement;
  next.onerror = () => setTimeout(() => bring(next), anewMs);
  link.replaceWith(next);
}

/** So few at a time, else what the player opens meanwhile would wait for all of them: on a slow line half a minute. */
const filesAhead = 2;

/** Asks for the app's other files before somebody opens what needs them: by then the line may be cut. */
export function fetchAhead() {
  const links = [...document.querySelectorAll<HTMLLinkElement>('link[rel="ahead"]')];
  const next = () => {
    const link = links.shift();
    if (!link) return;
    link.onload = next;
    link.onerror = next;
    link.rel = "modulepreload";
  };
  for (let count = 0; count < filesAhead; count++) next();
}
