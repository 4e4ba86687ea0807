import { EventEmitter } from "node:events";
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { WebViewEvent } from "../../src/platform/web_views.ts";
import { createTestPlatform } from "../testing.ts";
import type { Chromium } from "./chromium.ts";
import { FileTransfers } from "./file_transfers.ts";

test("deletes a download without a tap if it is too large, even if it is complete at once", async () => {
  const platform = await createTestPlatform();
  onTestFinished(() => platform.end());
  // Makes the client count as open.
  platform.setRequestHandler("webView.navigate", () => true);
  const events: WebViewEvent[] = [];
  platform.on("webView", (event) => void events.push(event));
  const browser = Object.assign(new EventEmitter(), { send: async () => ({}), post: () => undefined });
  const page = {
    viewId: "view",
    stopStalledNavigationTimer: () => undefined,
    consumeDownloadPermission: () => false,
    automaticDownloadRateLimiter: { tryAcquire: () => true },
  };
  const chromium = {
    browserSession: browser,
    findPageOfFrame: () => page,
    whenEnded: new Promise(() => undefined),
  };
  await new FileTransfers(platform.context, chromium as unknown as Chromium).start(() => true);

  const savedPath = join(platform.context.folder, "temporary", "downloads", "large");
  writeFileSync(savedPath, "its end");
  const downloadEvent = {
    guid: "large",
    frameId: "frame",
    url: "https://www.game.test/large",
    suggestedFilename: "large",
  };
  browser.emit("Browser.downloadWillBegin", downloadEvent);
  const [receivedBytes, totalBytes] = [60_000_000, 60_000_000];
  browser.emit("Browser.downloadProgress", { guid: "large", receivedBytes, totalBytes, state: "completed" });
  await vi.waitFor(() => expect(events.at(-1)).toMatchObject({ state: "failed", reason: "it is too large" }));
  expect(existsSync(savedPath)).toBe(false);
});
