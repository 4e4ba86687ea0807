import { makeHostChallenge } from "./platform/host_proof.ts";

const tokenStorageKey = "kuvo_token";
const tabIdStorageKey = "kuvo_tab";
const gameStorageKey = "kuvo_game";
const requestTimeoutMs = 10_000;

/** Returns the one-time code in a sign-in address, or the code itself if entered alone. */
const parseSignInCode = (address: string) => /(?:^|#code=)([\w-]{32})$/.exec(address.trim())?.[1];
const getSignInCodeFromUrl = () => parseSignInCode(location.hash);

// Reloads a tab that already shows the app when a sign-in address is opened there. The browser only changes the part
// after "#" and fires `popstate`; an added question mark forces it to load the page.
window.addEventListener("popstate", (event) => {
  if (!getSignInCodeFromUrl()) return;
  event.stopImmediatePropagation();
  location.replace(`${location.pathname}?${location.hash}`);
});

/**
 * Sends a request about this browser's access. Returns the response's text, or null if the browser isn't signed in.
 * Rejects if the host doesn't answer.
 */
async function requestAccess(path: string, body: string): Promise<string | null> {
  const response = await fetch(path, { method: "POST", body, signal: AbortSignal.timeout(requestTimeoutMs) });
  if (response.status === 403) return null;
  if (!response.ok) throw new Error(`The host didn't answer (${response.status})`);
  return response.text();
}

/**
 * Returns the token for opening a WebSocket, or null if this browser isn't signed in. Call this before each new
 * WebSocket. While the host is stopped, another program may listen on its port, so the host first has to prove that it
 * knows the token or the one-time code. This function never sends the token itself.
 *
 * The address that the host opens or prints ends in "#" and a one-time code, which is exchanged for a token. The code
 * stays in the address until the token is stored, so that a lost response can be requested again. A web app on a
 * phone's home screen has no address bar; there the user enters the address in a field.
 */
export async function getConnectionToken(enteredAddress = location.hash): Promise<string | null> {
  const addressCode = parseSignInCode(enteredAddress);
  const knownToken = localStorage.getItem(tokenStorageKey);
  const secrets = [knownToken, addressCode].flatMap((secret) => secret || []);
  const { requestText, secretsByExpectedProof } = await makeHostChallenge(secrets, location.origin);
  const proof = await requestAccess("/session/proof", requestText);
  if (proof === null) return null;
  const provenSecret = secretsByExpectedProof.get(proof);
  // Refuses a response without the right proof. A proxy or another program may respond while the host is stopped.
  if (provenSecret === undefined) throw new Error("Another program answered in place of the host");
  const token = provenSecret === addressCode ? await requestAccess("/session", addressCode) : provenSecret;
  if (token === null) return null;
  localStorage.setItem(tokenStorageKey, token);
  if (addressCode) history.replaceState(null, "", location.pathname);
  return token;
}

/**
 * Returns an id for this browser tab. It survives reloads, so that the host doesn't take a reloaded client for a second
 * one. Throws an error for the user if the browser blocks all storage, without which nobody can stay signed in.
 */
export function getTabId(): string {
  try {
    const storedTabId = sessionStorage.getItem(tabIdStorageKey);
    if (storedTabId) return storedTabId;
    const newTabId = Array.from(crypto.getRandomValues(new Uint8Array(12)), (byte) => byte.toString(16)).join("-");
    sessionStorage.setItem(tabIdStorageKey, newTabId);
    return newTabId;
  } catch (cause) {
    throw new Error(
      "This browser doesn't let the app store anything. Allow cookies and site data for this address, then reload.",
      { cause },
    );
  }
}

/**
 * Deletes what this browser tab has kept for another game's player, such as drafts and the ids of unfinished imports.
 * The host may have started with another game since the tab was last loaded.
 */
export function clearTabStorageOfOtherGame(usesLocalGame: boolean) {
  const game = usesLocalGame ? "local" : "real";
  const previousGame = sessionStorage.getItem(gameStorageKey);
  if (previousGame !== null && previousGame !== game)
    for (const key of Object.keys(sessionStorage)) if (key !== tabIdStorageKey) sessionStorage.removeItem(key);
  sessionStorage.setItem(gameStorageKey, game);
}

/**
 * Returns what the app was opened for: the link of a home screen widget, or the name of a quick action from the menu of
 * the app's icon. Returns null if there is none, and at later calls.
 */
export function takeLinkToOpen(): string | null {
  const link = new URLSearchParams(location.search).get("open");
  if (link !== null) history.replaceState(null, "", location.pathname);
  return link;
}
