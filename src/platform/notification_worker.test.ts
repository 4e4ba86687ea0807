import { readFileSync } from "node:fs";
import { join } from "node:path";
import { runInNewContext } from "node:vm";
import { expect, onTestFinished, test, vi } from "vitest";

interface WorkerEvent {
  waitUntil(work: Promise<unknown>): void;
}

test("repeats a failed report of the browser's next push address", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const listeners = new Map<string, (event: WorkerEvent) => void>();
  const requests: string[] = [];
  runInNewContext(readFileSync(join(import.meta.dirname, "../../public/notices_worker.js"), "utf8"), {
    AbortSignal,
    setTimeout,
    addEventListener: (type: string, listener: (event: WorkerEvent) => void) => listeners.set(type, listener),
    caches: { match: async () => ({ arrayBuffer: async () => new ArrayBuffer(1), text: async () => "key" }) },
    registration: { scope: "https://localhost/", pushManager: { subscribe: async () => ({ endpoint: "next" }) } },
    fetch: async (path: string, { body }: { body: string }) => {
      requests.push(`${path} ${body}`);
      if (requests.length === 1) throw new Error("Nobody answers");
      return { ok: true, status: 200 };
    },
  });
  const workerTask = new Promise<unknown>((done) => {
    listeners.get("pushsubscriptionchange")?.({ waitUntil: done });
  });
  await vi.advanceTimersByTimeAsync(300_000);
  await workerTask;
  const expectedRequest = '/push/renewed {"endpoint":"next"}';
  expect(requests).toEqual([expectedRequest, expectedRequest]);
});
