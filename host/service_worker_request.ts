import { createHmac, timingSafeEqual } from "node:crypto";
import { hashText } from "./hash_text.ts";

/** A request from a browser's service worker. */
export interface ServiceWorkerRequest {
  text: string;
  /** Returns whether the worker has the key with this hash, as `hashText` returns it. */
  isFromWorkerWithKeyHash(keyHash: string): boolean;
}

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
    isFromWorkerWithKeyHash: (keyHash) => isSignedWith(keyHash) || hashText(authorization) === keyHash,
  };
}
