// Service worker. Shows the host's push messages as notifications, and opens the app when one is tapped.
importScripts("/notification_icon.js");

addEventListener("install", () => skipWaiting());
addEventListener("activate", (event) => event.waitUntil(clients.claim()));

// The worker is registered a second time for a real cloud project. The host writes the texts of the cloud's messages.
const isForCloud = registration.scope.endsWith("/cloud-push/");
addEventListener("push", (event) => event.waitUntil((isForCloud ? showCloudMessage : show)(event.data.json())));

// The browser has dropped its push address. Without a new one, no notification arrives until the user opens the app.
addEventListener("pushsubscriptionchange", (event) => event.waitUntil(renewSubscription()));

/** Pauses in seconds between attempts, as network and host may be unavailable. Browsers stop a worker after some minutes. */
const retryPausesInSeconds = [0, 5, 15, 30, 60, 90];

async function renewSubscription() {
  const applicationServerKey = await (await caches.match(`${registration.scope}sender`)).arrayBuffer();
  for (const seconds of retryPausesInSeconds) {
    await new Promise((done) => setTimeout(done, seconds * 1000));
    try {
      const subscription = await registration.pushManager.subscribe({ userVisibleOnly: true, applicationServerKey });
      const { ok, status } = await sendToHost(isForCloud ? "/push/renewed/cloud" : "/push/renewed", subscription);
      if (ok || status === 401) return;
    } catch {
      // The push service or the host is unavailable: try again.
    }
  }
}

async function sendToHost(path, data) {
  const body = JSON.stringify(data);
  const headers = { authorization: await signWithWorkerKey(`${origin}${path}\n${body}`) };
  const response = await fetch(path, { method: "POST", headers, body, signal: AbortSignal.timeout(10_000) });
  // The user has signed out or removed their key, so this browser needs no more messages.
  if (response.status === 401) await (await registration.pushManager.getSubscription())?.unsubscribe();
  return response;
}

/**
 * Returns a signature by which the host recognises this browser. The key itself stays here, as a stranger's program may
 * listen on the host's port while the host is off. The signed text begins with the origin, so that such a program can't
 * pass the request on to the host at another port.
 */
async function signWithWorkerKey(text) {
  const { subtle } = crypto;
  const encoder = new TextEncoder();
  const key = await (await caches.match("/push-key")).text();
  const keyHash = await subtle.digest("SHA-256", encoder.encode(key));
  const signingKey = await subtle.importKey("raw", keyHash, { name: "HMAC", hash: "SHA-256" }, false, ["sign"]);
  const signature = await subtle.sign("HMAC", signingKey, encoder.encode(text));
  return Array.from(new Uint8Array(signature), (byte) => byte.toString(16).padStart(2, "0")).join("");
}

/** Maximum time in ms for which the user waits for the host's text. At home, the host responds much sooner. */
const maxHostTextWaitMs = 1000;

async function showCloudMessage(push) {
  // Chat messages have no title, but a text such as "Ann: hello".
  const { message = "Zendra Kuvo", ...texts } = { ...push.data, ...push.notification };
  const [sender, chatText] = message.split(/:\s*(.*)/s);
  const { title = sender, body = chatText } = texts;
  const unprocessedNotification = { title, body, tag: push.fcmMessageId, data: {} };
  const hostNotificationPromise = requestHostNotification(push).catch(() => unprocessedNotification);
  const timeout = new Promise((done) => setTimeout(done, maxHostTextWaitMs, unprocessedNotification));
  const notification = await Promise.race([hostNotificationPromise, timeout]);
  if (notification) await show(notification);
  const hostNotification = await hostNotificationPromise;
  if (hostNotification === notification) return;
  // The host has responded late, for example because the phone's Wi-Fi was asleep. Replaces the notification without a
  // second sound, unless the user has closed it. Only removes the notification if the user has signed out here.
  const [shownNotification] = await registration.getNotifications({ tag: unprocessedNotification.tag });
  if (!shownNotification) return;
  shownNotification.close();
  if (hostNotification) await show({ ...hostNotification, silent: true, renotify: false, vibrate: undefined });
}

/** Passes a cloud message to the host and returns its notification. Undefined: the user has signed out here. */
async function requestHostNotification(push) {
  const response = await sendToHost("/push/incoming", push);
  if (response.status === 401) return undefined;
  if (!response.ok) throw new Error(`The host responded with ${response.status}`);
  return response.json();
}

async function show({ title, takenBack = [], ...options }) {
  for (const notification of await registration.getNotifications()) {
    if (takenBack.includes(notification.tag)) notification.close();
  }
  // Browsers cancel the subscription of a worker that receives a message and shows no notification.
  await registration.showNotification(title, { ...options, icon: notificationIconUrl });
}

addEventListener("notificationclick", (event) => {
  const { purpose, id, ongoing, newAppUrl } = event.notification.data;
  if (!ongoing) event.notification.close();
  event.waitUntil(openApp({ purpose, id, actionId: event.action || undefined }, newAppUrl));
});

/**
 * Returns whether the host responds at this worker's address. Gives up soon, as Firefox lets a tap open a page only
 * within a second.
 */
const isHostHere = () =>
  fetch("/", { method: "HEAD", signal: AbortSignal.timeout(500) }).then(
    ({ ok }) => ok,
    () => false,
  );

async function openApp(response, newAppUrl) {
  // A laptop may have returned to this address since it sent the notification from another one.
  if (newAppUrl && !(await isHostHere())) {
    await clients.openWindow(newAppUrl);
    return;
  }
  const [pages] = await Promise.all([
    clients.matchAll({ type: "window", includeUncontrolled: true }),
    storeTap(response).catch(() => undefined),
  ]);
  const app = pages.find(({ url }) => new URL(url).pathname === "/");
  if (!app) {
    await clients.openWindow("/");
    return;
  }
  app.postMessage("tapped");
  await app.focus();
}

/** Stores the tap for the client: one that is still loading would miss a message. */
async function storeTap(response) {
  const cache = await caches.open("taps");
  await cache.put("/tapped-notice", new Response(JSON.stringify({ response, at: Date.now() })));
}
