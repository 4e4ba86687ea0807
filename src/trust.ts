// Script of the page behind the QR code. Devices that trust the host's certificate go straight to the app; others get
// instructions for installing the certificate.
import "@fontsource-variable/sofia-sans/wght.css";
import { requestToken } from "./sign_in.ts";
import { withTimeout } from "./utils/with_timeout.ts";

const maxTestMs = 10_000;
const retryMs = 3000;

const getElement = (id: string) => document.getElementById(id)!;

/**
 * Registers a service worker as a test: Chrome refuses workers if it doesn't trust the certificate, although it loads
 * the page.
 */
async function testServiceWorker() {
  // A separate scope, because the app's own worker may have been installed while the certificate was still trusted.
  const registration = await navigator.serviceWorker?.register("/notices_worker.js", { scope: "/trust/" });
  await registration?.unregister();
}

/** Opens a WebSocket as a test: Safari refuses them if it doesn't trust the certificate, although it loads the page. */
const testWebSocket = (token: string) =>
  new Promise<void>((done, fail) => {
    const socket = new WebSocket(`${location.origin.replace("http", "ws")}/link`, [token]);
    socket.onopen = () => {
      socket.close();
      done();
    };
    socket.onerror = fail;
  });

async function isTrusted(token: string | null | undefined): Promise<boolean> {
  const tests = Promise.all([testServiceWorker(), token && testWebSocket(token)]);
  return withTimeout(tests, maxTestMs, new Error("No answer")).then(
    () => true,
    () => false,
  );
}

/** Returns the certificate's fingerprint in the format that phones and the host's terminal show. */
async function getFingerprint(certificate: string): Promise<string> {
  const bytes = Uint8Array.from(atob(certificate.replace(/-.*-|\s/g, "")), (letter) => letter.charCodeAt(0));
  const hash = new Uint8Array(await crypto.subtle.digest("SHA-256", bytes));
  const pairs = Array.from(hash, (byte) => byte.toString(16).padStart(2, "0").toUpperCase());
  return pairs.join(" ").replace(/(.{23}) /g, "$1\n");
}

function detectDevice(): string {
  const { userAgent, maxTouchPoints } = navigator;
  if (/Android/.test(userAgent)) return "android";
  // iPads identify themselves as Macs, but have a touch screen.
  return /iPhone|iPad/.test(userAgent) || (/Macintosh/.test(userAgent) && maxTouchPoints > 1) ? "iphone" : "computer";
}

/** Opens the app with the sign-in code after "#", which the app still needs if the host didn't respond here. */
const openApp = () => location.replace(`/${location.hash}`);

async function checkTrust() {
  // The token is requested first, because the sign-in code expires soon.
  const token = await requestToken().catch(() => undefined);
  const isCertificateTrusted = await isTrusted(token);
  if (isCertificateTrusted && token !== null) return openApp();
  const reply = await fetch("/trust/zendra-kuvo.crt");
  if (reply.ok) getElement("fingerprint").textContent = await getFingerprint(await reply.text());
  getElement("looking").hidden = true;
  getElement("refused").hidden = token !== null;
  getElement("steps").hidden = isCertificateTrusted || !reply.ok;
  getElement("impossible").hidden = isCertificateTrusted || reply.ok;
  getElement("without").hidden = isCertificateTrusted || token === null;
}

/** Checks again until the host responds. */
const checkUntilAnswered = () => void checkTrust().catch(() => setTimeout(checkUntilAnswered, retryMs));

document.querySelector<HTMLInputElement>(`[value=${detectDevice()}]`)!.checked = true;
getElement("without").querySelector("a")!.onclick = (event) => {
  event.preventDefault();
  openApp();
};
// The user may return from the phone's settings, where they installed the certificate.
document.addEventListener("visibilitychange", () => document.hidden || checkUntilAnswered());
checkUntilAnswered();
