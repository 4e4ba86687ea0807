/** Where `public/notices_worker.js` finds what it needs while no page is open; it can't read the page's own storage. */
const cacheName = "push";
const keyPlace = "/push-key";

/** What the worker shows the host, which knows by it whose browser this is. */
export function workerKey(): Promise<string> {
  // The host's pushes and the cloud's may ask for it at once, and there is only one.
  return navigator.locks.request(keyPlace, async () => {
    const cache = await caches.open(cacheName);
    const known = await (await cache.match(keyPlace))?.text();
    if (known) return known;
    const fresh = Array.from(crypto.getRandomValues(new Uint8Array(32)), (byte) => byte.toString(16).padStart(2, "0"));
    await cache.put(keyPlace, new Response(fresh.join("")));
    return fresh.join("");
  });
}

/** Whom the browser lets push to this worker: it has to say so again when the browser gives up its address. */
export async function leaveSender({ scope }: ServiceWorkerRegistration, { options }: PushSubscription) {
  await (await caches.open(cacheName)).put(`${scope}sender`, new Response(options.applicationServerKey));
}
