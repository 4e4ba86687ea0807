import { readFileSync } from "node:fs";
import { join } from "node:path";
import { createContext, runInContext } from "node:vm";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { hashText } from "../../host/hash_text.ts";
import { createServiceWorkerRequest } from "../../host/service_worker_request.ts";

interface WorkerEvent {
  notification?: object;
  data?: { json(): object };
  waitUntil(work: Promise<unknown>): void;
}

/** Runs the service worker with these global variables. Returns its event listeners. */
function startWorker(globals: object) {
  const listeners = new Map<string, (event: WorkerEvent) => void>();
  const importScripts = (path: string) =>
    runInContext(readFileSync(join(import.meta.dirname, "../../public", path), "utf8"), workerContext);
  const workerContext = createContext({
    AbortSignal,
    addEventListener: (type: string, listener: (event: WorkerEvent) => void) => listeners.set(type, listener),
    importScripts,
    ...globals,
  });
  importScripts("notices_worker.js");
  return listeners;
}

/**
 * Lets the worker handle an event while the fake clock advances. Also lets real time pass, which the worker needs to sign
 * its requests.
 */
async function handleEventWithFakeTimers(
  listener: ((event: WorkerEvent) => void) | undefined,
  event: Omit<WorkerEvent, "waitUntil">,
) {
  let isDone = false;
  listener?.({
    ...event,
    waitUntil: (work) =>
      void work.finally(() => {
        isDone = true;
      }),
  });
  while (!isDone) {
    await new Promise((done) => setImmediate(done));
    await vi.advanceTimersByTimeAsync(100);
  }
}

beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }));
afterEach(() => void vi.useRealTimers());

test("repeats a failed report of the browser's next push address, signed with a key that it doesn't send", async () => {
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
  await handleEventWithFakeTimers(listeners.get("pushsubscriptionchange"), {});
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

const cloudTextWithSound = "cloud's text, with sound";
test.each([
  { host: "responds at once", responseMs: 0, expected: ["response", "host's text, with sound"] },
  { host: "is out of reach", expected: [cloudTextWithSound, "no response"] },
  {
    host: "responds late",
    responseMs: 5000,
    expected: [cloudTextWithSound, "response", "closed", "host's text, silent"],
  },
  {
    host: "responds after the user has closed the message",
    responseMs: 5000,
    isClosedByUser: true,
    expected: [cloudTextWithSound, "response"],
  },
  { host: "has signed this browser out", responseMs: 0, status: 401, expected: ["response"] },
  {
    host: "has signed this browser out, and responds late",
    responseMs: 5000,
    status: 401,
    expected: [cloudTextWithSound, "response", "closed"],
  },
])("shows a cloud message soon, and with one sound, if the host $host", async (example) => {
  const { responseMs, status = 200, isClosedByUser, expected } = example;
  const events: string[] = [];
  const shownNotification = { close: () => events.push("closed") };
  // Signs without a thread, whose time the fake clock would ignore.
  const signAtOnce = async () => new ArrayBuffer(1);
  const listeners = startWorker({
    TextEncoder,
    crypto: { subtle: { digest: signAtOnce, importKey: signAtOnce, sign: signAtOnce } },
    setTimeout,
    caches: { match: async () => ({ text: async () => "key" }) },
    origin: "https://localhost",
    registration: {
      scope: "https://localhost/cloud-push/",
      pushManager: { getSubscription: async () => null },
      getNotifications: async ({ tag = "" } = {}) => (tag === "1" && !isClosedByUser ? [shownNotification] : []),
      showNotification: async (title: string, { silent, icon }: NotificationOptions) => {
        expect(icon).toMatch(/^data:/);
        events.push(`${title}, ${silent ? "silent" : "with sound"}`);
      },
    },
    fetch: async () => {
      await new Promise((done) => setTimeout(done, responseMs ?? 10_000));
      events.push(responseMs === undefined ? "no response" : "response");
      if (responseMs === undefined) throw new Error("Nobody answers");
      return { ok: status === 200, status, json: async () => ({ title: "host's text", silent: false }) };
    },
  });
  const push = { fcmMessageId: "1", notification: { title: "cloud's text" } };
  await handleEventWithFakeTimers(listeners.get("push"), { data: { json: () => push } });
  expect(events).toEqual(expected);
});
