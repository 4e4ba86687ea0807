import { makeHostChallenge } from "./platform/host_proof.ts";

const tokenKey = "kuvo_token";
const tabKey = "kuvo_tab";
const longestMs = 10_000;

/** The one-time code at the end of a way in, or alone. */
const codeIn = (way: string) => /(?:^|#code=)([\w-]{32})$/.exec(way.trim())?.[1];
const codeInAddress = () => codeIn(location.hash);

// Opened in a tab that shows the app already, such an address changes only what is behind "#": the browser loads nothing,
// and calls it a "back". The question mark makes it another address.
window.addEventListener("popstate", (event) => {
  if (!codeInAddress()) return;
  event.stopImmediatePropagation();
  location.replace(`${location.pathname}?${location.hash}`);
});

/**
 * Returns the token to open a socket with, or null if this browser isn't let in. Call this before each new socket: while
 * the host is stopped, another program may listen on its port. The host therefore proves first that it knows the token;
 * this function never sends the token itself.
 *
 * The address that the host opens or prints carries a one-time code behind "#", which stays there until the token that it
 * is swapped for is stored: an answer that got lost is asked for again. An app on a phone's home screen has no address
 * bar: the player enters theirs.
 */
export async function askForToken(entered = location.hash): Promise<string | null> {
  const code = codeIn(entered) ?? "";
  const knownToken = localStorage.getItem(tokenKey) ?? "";
  const { tokenId, nonce, proof } = await makeHostChallenge(knownToken);
  const reply = await fetch("/session", {
    method: "POST",
    body: `${code} ${tokenId} ${nonce}`,
    signal: AbortSignal.timeout(longestMs),
  });
  if (reply.status === 403) return null;
  const answer = await reply.text();
  const isNewToken = code !== "" && /^[\w-]{43}$/.test(answer);
  // While the host is away, a proxy or another program may answer in its place.
  if (!reply.ok || !(isNewToken || answer === proof)) throw new Error(`The host didn't answer (${reply.status})`);
  const token = isNewToken ? answer : knownToken;
  localStorage.setItem(tokenKey, token);
  if (code) history.replaceState(null, "", location.pathname);
  return token;
}

/** The same for every load of this browser tab, so that a reload isn't taken for a second page. */
export function tabId(): string {
  const known = sessionStorage.getItem(tabKey);
  if (known) return known;
  const fresh = Array.from(crypto.getRandomValues(new Uint8Array(12)), (byte) => byte.toString(16)).join("-");
  sessionStorage.setItem(tabKey, fresh);
  return fresh;
}

/** The page loads again, by itself or at the player's wish; it wasn't opened anew, nor come back to. */
export const isReload = (): boolean =>
  performance.getEntriesByType("navigation").some((entry) => (entry as PerformanceNavigationTiming).type === "reload");

/** What the home screen's icon asked for when it opened the app: the name of a quick action. Read once. */
export function takeQuickAction(): string | null {
  const name = new URLSearchParams(location.search).get("open");
  if (name !== null) history.replaceState(null, "", location.pathname);
  return name;
}
