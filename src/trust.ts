// Script of the page behind the QR code. Devices that trust the host's certificate go straight to the app; others get
// instructions for installing the certificate.
import "@fontsource-variable/sofia-sans/wght.css";
import { getConnectionToken } from "./sign_in.ts";
import { withTimeout } from "./utils/with_timeout.ts";

const maxConnectionTestMs = 10_000;
const hostRetryDelayMs = 3000;

const getElement = (id: string) => document.getElementById(id)!;

/**
 * Registers a service worker as a test: Chrome refuses workers if it doesn't trust the certificate, although it loads
 * the page.
 */
async function assertServiceWorkerRegisters() {
  // Uses a separate scope, because the app's own worker may have been installed while the certificate was still
  // trusted.
  const registration = await navigator.serviceWorker?.register("/notices_worker.js", { scope: "/trust/" });
  await registration?.unregister();
}

/** Opens a WebSocket as a test: Safari refuses them if it doesn't trust the certificate, although it loads the page. */
const assertWebSocketConnects = (accessToken: string) =>
  new Promise<void>((done, fail) => {
    const testSocket = new WebSocket(`${location.origin.replace("http", "ws")}/link`, [accessToken]);
    testSocket.onopen = () => {
      testSocket.close();
      done();
    };
    testSocket.onerror = fail;
  });

async function testCertificateTrust(accessToken: string | null): Promise<boolean> {
  const connectionTests = Promise.all([
    assertServiceWorkerRegisters(),
    accessToken && assertWebSocketConnects(accessToken),
  ]);
  return withTimeout(connectionTests, maxConnectionTestMs, new Error("No answer")).then(
    () => true,
    () => false,
  );
}

/** Returns the certificate's fingerprint in the format that phones and the host's terminal show. */
async function computeFingerprint(certificate: string): Promise<string> {
  const bytes = Uint8Array.from(atob(certificate.replace(/-.*-|\s/g, "")), (letter) => letter.charCodeAt(0));
  const certificateHash = new Uint8Array(await crypto.subtle.digest("SHA-256", bytes));
  const hexPairs = Array.from(certificateHash, (byte) => byte.toString(16).padStart(2, "0").toUpperCase());
  return hexPairs.join(" ").replace(/(.{23}) /g, "$1\n");
}

function detectAndroidIphoneOrComputer(): string {
  const { userAgent, maxTouchPoints } = navigator;
  if (/Android/.test(userAgent)) return "android";
  // iPads identify themselves as Macs, but have a touch screen.
  return /iPhone|iPad/.test(userAgent) || (/Macintosh/.test(userAgent) && maxTouchPoints > 1) ? "iphone" : "computer";
}

/** Opens the app with the sign-in code after "#", which the app still needs if the host didn't respond here. */
const openApp = () => location.replace(`/${location.hash}`);

/**
 * Opens the app if this browser is signed in and trusts the host's certificate, else shows what the user has to do.
 * Throws if the host doesn't respond.
 */
async function openAppOrShowRemainingSteps() {
  // Exchanges the sign-in code for a token before the slower tests, because the code expires soon. The tests load a
  // script, which must come from the host.
  const accessToken = await getConnectionToken();
  const isCertificateTrusted = await testCertificateTrust(accessToken);
  if (isCertificateTrusted && accessToken !== null) return openApp();
  const certificateResponse = await fetch("/trust/zendra-kuvo.crt");
  if (certificateResponse.ok)
    getElement("fingerprint").textContent = await computeFingerprint(await certificateResponse.text());
  getElement("looking").hidden = true;
  getElement("refused").hidden = accessToken !== null;
  getElement("steps").hidden = isCertificateTrusted || !certificateResponse.ok;
  getElement("impossible").hidden = isCertificateTrusted || certificateResponse.ok;
  getElement("without").hidden = isCertificateTrusted || accessToken === null;
}

/** Calls `openAppOrShowRemainingSteps` every few seconds until the host responds. */
const openAppOrShowStepsOnceHostResponds = () =>
  void openAppOrShowRemainingSteps().catch(() => setTimeout(openAppOrShowStepsOnceHostResponds, hostRetryDelayMs));

document.querySelector<HTMLInputElement>(`[value=${detectAndroidIphoneOrComputer()}]`)!.checked = true;
getElement("without").querySelector("a")!.onclick = (event) => {
  event.preventDefault();
  openApp();
};
// Checks again when the user returns, e.g. from the phone's settings, where they installed the certificate.
document.addEventListener("visibilitychange", () => document.hidden || openAppOrShowStepsOnceHostResponds());
openAppOrShowStepsOnceHostResponds();
