// Shows nothing by itself and stores nothing: it only brings a tap on a notification to the app, also when its page lies
// in the background or was closed.
addEventListener("install", () => skipWaiting());
addEventListener("activate", (event) => event.waitUntil(clients.claim()));

addEventListener("notificationclick", (event) => {
  const { purpose, id, ongoing } = event.notification.data;
  if (!ongoing) event.notification.close();
  event.waitUntil(bring({ purpose, id, actionId: event.action || undefined }));
});

async function bring(response) {
  const pages = await clients.matchAll({ type: "window", includeUncontrolled: true });
  // Only the page that has the app can do anything with it.
  for (const page of pages) page.postMessage(response);
  if (pages.length > 0) {
    await pages[0].focus();
    return;
  }
  const opened = await clients.openWindow("/");
  opened?.postMessage(response);
}
