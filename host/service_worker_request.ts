import { createHmac, timingSafeEqual } from "node:crypto";
import { hashText } from "./hash_text.ts";

/** A request from a browser's service worker. */
export interface ServiceWorkerRequest {
  text: string;
  /** Returns whether the worker has the key with this hash, as `hashText` returns it. */
  isFromWorkerWithKeyHash(keyHash: string): boolean;
}

/**
 * Creates a request. `authorization` is the worker's signature of URL and text. The worker doesn't send its key, as a
 * stranger's program may listen on the host's port while the host is off. The origin in the URL keeps that program from
 * passing the request on to the host at another port.
 */
export function createServiceWorkerRequest(
  origin: string,
  path: string,
  text: string,
  authorization: string,
): ServiceWorkerRequest {
  const signature = Buffer.from(authorization, "hex");
  const isSignatureOf = (signedText: string, keyHash: string) => {
    const expectedSignature = createHmac("sha256", Buffer.from(keyHash, "base64url")).update(signedText).digest();
    return signature.length === expectedSignature.length && timingSafeEqual(signature, expectedSignature);
  };
  return {
    text,
    // Also accepts what workers send until the browser has updated them: a signature without the origin, or the key.
    isFromWorkerWithKeyHash: (keyHash) =>
      isSignatureOf(`${origin}${path}\n${text}`, keyHash) ||
      isSignatureOf(`${path}\n${text}`, keyHash) ||
      hashText(authorization) === keyHash,
  };
}
