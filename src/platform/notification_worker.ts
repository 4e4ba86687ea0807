/**
 * Cache with the data that `public/notices_worker.js` needs while no client is open. Service workers can't read the
 * client's local storage.
 */
const workerKeysCacheName = "push";
const workerAuthKeyCachePath = "/push-key";

/** Returns the key by which the host recognises this browser's service worker. Creates the key if there is none. */
export function getOrCreateWorkerAuthKey(): Promise<string> {
  // Two callers may request the key at once. The lock prevents them from creating two keys.
  return navigator.locks.request(workerAuthKeyCachePath, async () => {
    const cache = await caches.open(workerKeysCacheName);
    const storedKey = await (await cache.match(workerAuthKeyCachePath))?.text();
    if (storedKey) return storedKey;
    const newKey = Array.from(crypto.getRandomValues(new Uint8Array(32)), (byte) => byte.toString(16).padStart(2, "0"));
    await cache.put(workerAuthKeyCachePath, new Response(newKey.join("")));
    return newKey.join("");
  });
}

/**
 * Stores the push sender's public key. The service worker needs it to subscribe again when the browser changes its push
 * address.
 */
export async function storePushSenderKey({ scope }: ServiceWorkerRegistration, { options }: PushSubscription) {
  await (await caches.open(workerKeysCacheName)).put(`${scope}sender`, new Response(options.applicationServerKey));
}
