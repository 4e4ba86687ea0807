// Shows what the host pushes to this device, and brings a tap on a notification to the app, also when its page lies in
// the background or was closed.
addEventListener("install", () => skipWaiting());
addEventListener("activate", (event) => event.waitUntil(clients.claim()));

// Registered a second time for a cloud project, whose pushes the host words.
const isOfCloud = registration.scope.endsWith("/cloud-push/");
addEventListener("push", (event) => event.waitUntil((isOfCloud ? handOver : show)(event.data.json())));

// The browser has given up its address here: without a new one nothing comes until the player opens the app.
addEventListener("pushsubscriptionchange", (event) => event.waitUntil(renew()));

/** In seconds. The network may only just be coming back, and the host with it. Browsers give a worker some minutes. */
const renewalWaits = [0, 5, 15, 30, 60, 90];

async function renew() {
  const applicationServerKey = await (await caches.match(`${registration.scope}sender`)).arrayBuffer();
  for (const seconds of renewalWaits) {
    await new Promise((done) => setTimeout(done, seconds * 1000));
    try {
      const subscription = await registration.pushManager.subscribe({ userVisibleOnly: true, applicationServerKey });
      const { ok, status } = await tellHost(isOfCloud ? "/push/renewed/cloud" : "/push/renewed", subscription);
      if (ok || status === 401) return;
    } catch {
      // Neither the push service nor the host need be there yet.
    }
  }
}

async function tellHost(path, news) {
  const authorization = await (await caches.match("/push-key")).text();
  const signal = AbortSignal.timeout(10_000);
  const answer = await fetch(path, { method: "POST", headers: { authorization }, body: JSON.stringify(news), signal });
  // The player has signed out, or taken their key out: what still comes is for nobody.
  if (answer.status === 401) await (await registration.pushManager.getSubscription())?.unsubscribe();
  return answer;
}

async function handOver(push) {
  const { title = "Zendra Kuvo", body } = { ...push.data, ...push.notification };
  let notice = { title, body, tag: push.fcmMessageId, icon: "/images/icon-192.png", data: {} };
  try {
    const answer = await tellHost("/push/incoming", push);
    if (answer.status === 401) return;
    if (answer.ok) notice = await answer.json();
  } catch {
    // Away from home the host can't be asked.
  }
  await show({ ...notice, takenBack: [] });
}

async function show({ title, takenBack, ...options }) {
  for (const notice of await registration.getNotifications()) {
    if (takenBack.includes(notice.tag)) notice.close();
  }
  // Browsers end the subscription of a worker that shows nothing.
  await registration.showNotification(title, options);
}

addEventListener("notificationclick", (event) => {
  const { purpose, id, ongoing } = event.notification.data;
  if (!ongoing) event.notification.close();
  event.waitUntil(bring({ purpose, id, actionId: event.action || undefined }));
});

async function bring(response) {
  const [pages] = await Promise.all([
    clients.matchAll({ type: "window", includeUncontrolled: true }),
    leave(response).catch(() => undefined),
  ]);
  const app = pages.find(({ url }) => new URL(url).pathname === "/");
  if (!app) {
    await clients.openWindow("/");
    return;
  }
  app.postMessage("tapped");
  await app.focus();
}

/** For the page to find: one that is only just opening would miss a message. */
async function leave(response) {
  const cache = await caches.open("taps");
  await cache.put("/tapped-notice", new Response(JSON.stringify({ response, at: Date.now() })));
}
