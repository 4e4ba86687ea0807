import { createDecipheriv, createECDH, hkdfSync, randomBytes } from "node:crypto";
import { once } from "node:events";
import type { IncomingHttpHeaders } from "node:http";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { buffer } from "node:stream/consumers";
import type { WebNotification } from "../src/platform/web_notification.ts";
import type { BrowserSubscription } from "../src/platform/web_push.ts";
import { HostCertificateProvider } from "./certificate.ts";
import { hashText } from "./hash_text.ts";
import type { ServiceWorkerRequest } from "./service_worker_request.ts";

export interface ReceivedPush {
  path: string;
  headers: IncomingHttpHeaders;
  /** The encrypted body, which only the subscribed browser can decrypt. */
  encryptedBody: Buffer;
}

export interface PushServer {
  /** Certificate that senders must trust to reach this server. */
  rootCertificate: string;
  url: string;
  end(): Promise<void>;
}

export type PushResponse = [status: number, headers?: Record<string, string>];

/** Starts a local push service. `createResponse` returns the status and headers for each received push. */
export async function startPushServer(
  folder: string,
  createResponse: (push: ReceivedPush) => PushResponse | Promise<PushResponse>,
): Promise<PushServer> {
  const hostCertificate = new HostCertificateProvider(folder);
  const server = createServer(
    await hostCertificate.getOrCreateCertificate(["127.0.0.1"]),
    async (request, response) => {
      const body = await buffer(request);
      const [status, headers] = await createResponse({
        path: request.url ?? "",
        headers: request.headers,
        encryptedBody: body,
      });
      response.writeHead(status, headers).end();
    },
  );
  await once(server.listen(0, "127.0.0.1"), "listening");
  return {
    rootCertificate: hostCertificate.rootCertificate!,
    url: `https://127.0.0.1:${(server.address() as AddressInfo).port}`,
    async end() {
      server.closeAllConnections();
      await new Promise((done) => server.close(done));
    },
  };
}

/** A simulated browser that is subscribed to pushes and can decrypt them. */
export class TestSubscriber {
  readonly subscription: BrowserSubscription;
  private readonly _keys = createECDH("prime256v1");
  private readonly _auth = randomBytes(16);

  constructor(endpoint: string) {
    const p256dh = this._keys.generateKeys("base64url");
    this.subscription = { endpoint, keys: { p256dh, auth: this._auth.toString("base64url") } };
  }

  decrypt(body: Buffer): WebNotification & { takenBack: string[] } {
    const senderKeyEnd = 21 + body[20]!;
    const senderKey = body.subarray(21, senderKeyEnd);
    const deriveBytes = (key: Buffer, salt: Buffer, info: Buffer | string, size: number) =>
      Buffer.from(hkdfSync("sha256", key, salt, info, size));
    const info = Buffer.concat([Buffer.from("WebPush: info\0"), this._keys.getPublicKey(), senderKey]);
    const secret = deriveBytes(this._keys.computeSecret(senderKey), this._auth, info, 32);
    const deriveKey = (name: string, size: number) =>
      deriveBytes(secret, body.subarray(0, 16), `Content-Encoding: ${name}\0`, size);
    const decipher = createDecipheriv("aes-128-gcm", deriveKey("aes128gcm", 16), deriveKey("nonce", 12));
    decipher.setAuthTag(body.subarray(-16));
    const text = Buffer.concat([decipher.update(body.subarray(senderKeyEnd, -16)), decipher.final()]);
    return JSON.parse(text.subarray(0, text.lastIndexOf(2)).toString());
  }
}

/** Creates a request of the service worker with this key. */
export const createTestWorkerRequest = (key: string, text: string): ServiceWorkerRequest => ({
  text,
  isFromWorkerWithKeyHash: (keyHash) => keyHash === hashText(key),
});
