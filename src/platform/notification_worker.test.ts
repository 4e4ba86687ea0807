import { readFileSync } from "node:fs";
import { join } from "node:path";
import { runInNewContext } from "node:vm";
import { expect, onTestFinished, test, vi } from "vitest";
import { hashText } from "../../host/hash_text.ts";
import { createServiceWorkerRequest } from "../../host/service_worker_request.ts";

interface WorkerEvent {
  notification?: object;
  waitUntil(work: Promise<unknown>): void;
}

/** Runs the service worker with these global variables. Returns its event listeners. */
function startWorker(globals: object) {
  const listeners = new Map<string, (event: WorkerEvent) => void>();
  runInNewContext(readFileSync(join(import.meta.dirname, "../../public/notices_worker.js"), "utf8"), {
    AbortSignal,
    addEventListener: (type: string, listener: (event: WorkerEvent) => void) => listeners.set(type, listener),
    ...globals,
  });
  return listeners;
}

test("repeats a failed report of the browser's next push address, signed with a key that it doesn't send", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const requests: string[] = [];
  const listeners = startWorker({
    TextEncoder,
    crypto,
    setTimeout,
    caches: { match: async () => ({ arrayBuffer: async () => new ArrayBuffer(1), text: async () => "key" }) },
    origin: "https://localhost",
    registration: { scope: "https://localhost/", pushManager: { subscribe: async () => ({ endpoint: "next" }) } },
    fetch: async (path: string, { body, headers }: { body: string; headers: { authorization: string } }) => {
      expect(headers.authorization).not.toContain("key");
      // Lists where the request is accepted, and with which key: not at another port, where a stranger's program could
      // send it.
      const acceptances = ["https://localhost", "https://localhost:1"].flatMap((origin) => {
        const request = createServiceWorkerRequest(origin, path, body, headers.authorization);
        return ["key", "another key"]
          .filter((key) => request.isFromWorkerWithKeyHash(hashText(key)))
          .map((key) => `${origin} ${key}`);
      });
      requests.push(`${acceptances}: ${path} ${body}`);
      if (requests.length === 1) throw new Error("Nobody answers");
      return { ok: true, status: 200 };
    },
  });
  const workerTask = new Promise<unknown>((done) => {
    listeners.get("pushsubscriptionchange")?.({ waitUntil: done });
  });
  let isWorkerDone = false;
  void workerTask.then(() => {
    isWorkerDone = true;
  });
  // Lets real time pass as well, which the worker needs to sign its requests.
  while (!isWorkerDone) {
    await vi.advanceTimersByTimeAsync(1000);
    await new Promise((done) => setImmediate(done));
  }
  const expectedRequest = 'https://localhost key: /push/renewed {"endpoint":"next"}';
  expect(requests).toEqual([expectedRequest, expectedRequest]);
});

test.each([
  ["at its new address", async () => Promise.reject(new Error("Nobody answers")), "https://192.168.1.6/#code"],
  ["where the computer has returned to", async () => ({ ok: true }), "/"],
])("opens the app %s after a tap on an alert from another address", async (_, fetch, expectedUrl) => {
  const openWindow = vi.fn();
  const listeners = startWorker({
    fetch,
    caches: { open: async () => ({ put: async () => undefined }) },
    clients: { matchAll: async () => [], openWindow },
    registration: { scope: "https://192.168.1.5/" },
    Response,
  });
  const notification = { close: () => undefined, data: { newAppUrl: "https://192.168.1.6/#code" } };
  await new Promise((done) => listeners.get("notificationclick")?.({ notification, waitUntil: done }));
  expect(openWindow.mock.calls).toEqual([[expectedUrl]]);
});
