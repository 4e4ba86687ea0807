import { createHash, createHmac, timingSafeEqual } from "node:crypto";

/** A request from a browser's service worker. */
export interface ServiceWorkerRequest {
  text: string;
  /** Returns whether the worker has the key with this hash, which `hashWorkerKey` returned. */
  isFromWorkerWithKeyHash(keyHash: string): boolean;
}

/** Returns the hash by which the host recognises a service worker's key without storing it. */
export const hashWorkerKey = (key: string): string => createHash("sha256").update(key).digest("base64url");

/**
 * Creates a request. `authorization` is the worker's signature of path and text. The worker doesn't send its key, as a
 * stranger's program may listen on the host's port while the host is off.
 */
export function createServiceWorkerRequest(path: string, text: string, authorization: string): ServiceWorkerRequest {
  const signature = Buffer.from(authorization, "hex");
  const isSignedWith = (keyHash: string) => {
    const expectedSignature = createHmac("sha256", Buffer.from(keyHash, "base64url"))
      .update(`${path}\n${text}`)
      .digest();
    return signature.length === expectedSignature.length && timingSafeEqual(signature, expectedSignature);
  };
  return {
    text,
    // Also accepts the key itself, which workers send until the browser has updated them.
    isFromWorkerWithKeyHash: (keyHash) => isSignedWith(keyHash) || hashWorkerKey(authorization) === keyHash,
  };
}
