const tokenKey = "kuvo_token";
const tabKey = "kuvo_tab";

/**
 * What this browser shows the host. The address that the host opens or prints carries a one-time code behind "#"; it is
 * swapped for a token that stays in this browser.
 */
export async function findToken(): Promise<string | null> {
  const code = /^#code=([\w-]+)$/.exec(location.hash)?.[1];
  if (code) {
    history.replaceState(null, "", location.pathname);
    const reply = await fetch("/session", {
      method: "POST",
      body: `${code} ${localStorage.getItem(tokenKey) ?? ""}`,
    });
    if (reply.ok) localStorage.setItem(tokenKey, await reply.text());
  }
  return localStorage.getItem(tokenKey);
}

/** The same for every load of this browser tab, so that a reload isn't taken for a second page. */
export function tabId(): string {
  const known = sessionStorage.getItem(tabKey);
  if (known) return known;
  const fresh = Array.from(crypto.getRandomValues(new Uint8Array(12)), (byte) => byte.toString(16)).join("-");
  sessionStorage.setItem(tabKey, fresh);
  return fresh;
}

/** What the home screen's icon asked for when it opened the app: the name of a quick action. Read once. */
export function takeQuickAction(): string | null {
  const name = new URLSearchParams(location.search).get("open");
  if (name !== null) history.replaceState(null, "", location.pathname);
  return name;
}
