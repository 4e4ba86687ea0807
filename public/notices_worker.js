// Shows what the host pushes to this device, and brings a tap on a notification to the app, also when its page lies in
// the background or was closed.
addEventListener("install", () => skipWaiting());
addEventListener("activate", (event) => event.waitUntil(clients.claim()));

addEventListener("push", (event) => event.waitUntil(show(event.data.json())));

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
