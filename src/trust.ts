// The page that the QR code leads to. It goes straight on to the app on a device that trusts the host's certificate, and
// explains to all others how they learn to.
import "@fontsource-variable/sofia-sans/wght.css";
import { inTime } from "./utils/in_time.ts";
import { askForToken } from "./way_in.ts";

const longestMs = 10_000;
const retryMs = 3000;

const part = (id: string) => document.getElementById(id)!;

/** Chrome takes no worker under a certificate that it doesn't know, though it shows the page. */
async function takesWorkers() {
  // One of its own: that of the app could be there from better days.
  const registration = await navigator.serviceWorker?.register("/notices_worker.js", { scope: "/trust/" });
  await registration?.unregister();
}

/** Safari shows the page, too, but opens no socket. */
const opensSockets = (token: string) =>
  new Promise<void>((done, fail) => {
    const socket = new WebSocket(`${location.origin.replace("http", "ws")}/link`, [token]);
    socket.onopen = () => {
      socket.close();
      done();
    };
    socket.onerror = fail;
  });

async function isTrusted(token: string | null | undefined): Promise<boolean> {
  const tries = Promise.all([takesWorkers(), token && opensSockets(token)]);
  return inTime(tries, longestMs, new Error("No answer")).then(
    () => true,
    () => false,
  );
}

/** As phones and the host's terminal write it. */
async function fingerprintOf(certificate: string): Promise<string> {
  const bytes = Uint8Array.from(atob(certificate.replace(/-.*-|\s/g, "")), (letter) => letter.charCodeAt(0));
  const hash = new Uint8Array(await crypto.subtle.digest("SHA-256", bytes));
  const pairs = Array.from(hash, (byte) => byte.toString(16).padStart(2, "0").toUpperCase());
  return pairs.join(" ").replace(/(.{23}) /g, "$1\n");
}

function thisDevice(): string {
  const { userAgent, maxTouchPoints } = navigator;
  if (/Android/.test(userAgent)) return "android";
  // An iPad says that it is a Mac.
  return /iPhone|iPad/.test(userAgent) || (/Macintosh/.test(userAgent) && maxTouchPoints > 1) ? "iphone" : "computer";
}

/** The code behind "#" is still there if the host couldn't be asked: the app asks again. */
const openApp = () => location.replace(`/${location.hash}`);

async function look() {
  // First of all, since the code in the address soon runs out.
  const token = await askForToken().catch(() => undefined);
  const trusts = await isTrusted(token);
  if (trusts && token !== null) return openApp();
  const reply = await fetch("/trust/zendra-kuvo.crt");
  if (reply.ok) part("fingerprint").textContent = await fingerprintOf(await reply.text());
  part("looking").hidden = true;
  part("refused").hidden = token !== null;
  part("steps").hidden = trusts || !reply.ok;
  part("impossible").hidden = trusts || reply.ok;
  part("without").hidden = trusts || token === null;
}

/** The host may be away for a moment. */
const lookOn = () => void look().catch(() => setTimeout(lookOn, retryMs));

document.querySelector<HTMLInputElement>(`[value=${thisDevice()}]`)!.checked = true;
part("without").querySelector("a")!.onclick = (event) => {
  event.preventDefault();
  openApp();
};
// Back from the phone's settings.
document.addEventListener("visibilitychange", () => document.hidden || lookOn());
lookOn();
