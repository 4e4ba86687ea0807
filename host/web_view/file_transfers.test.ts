/*
 * Feeds browser events by hand into a `FileTransfers` that has a real `Page` but a fake browser
 * session, then checks the `webView` events that come out. Each test starts with a new platform
 * and an empty event list. `start` must finish before a test emits anything, as it registers the
 * listeners and empties the download folder.
 */
import { EventEmitter } from "node:events";
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { WebViewEvent } from "../../src/platform/web_views.ts";
import { getTemporaryFolder } from "../services/files.ts";
import { createTestPlatform, type TestPlatform } from "../testing.ts";
import type { Chromium } from "./chromium.ts";
import { FileTransfers } from "./file_transfers.ts";
import { Page } from "./page.ts";
import type { ProtocolSession } from "./protocol.ts";

let platform: TestPlatform;
let events: WebViewEvent[];
let browser: EventEmitter;
let page: Page;

beforeEach(async () => {
  platform = await createTestPlatform();
  onTestFinished(() => platform.end());
  // Makes the client count as open.
  platform.setRequestHandler("webView.navigate", () => true);
  events = [];
  platform.on("webView", (event) => void events.push(event));
  // Cancelling a download has no effect here, as `post` does nothing. Tests must emit the final
  // progress event themselves.
  browser = Object.assign(new EventEmitter(), { send: async () => ({}), post: () => undefined });
  page = new Page(platform.context, "frame", browser as unknown as ProtocolSession);
  page.viewId = "view";
  const chromium = {
    browserSession: browser,
    findPageOfFrame: () => page,
    whenEnded: new Promise(() => undefined),
  };
  await new FileTransfers(platform.context, chromium as unknown as Chromium).start(() => true);
});

const getUrl = (path: string) => `https://www.game.test/${path}`;
const beginDownload = (path: string) =>
  browser.emit("Browser.downloadWillBegin", {
    guid: path,
    frameId: "frame",
    url: getUrl(path),
    suggestedFilename: path,
  });

test("deletes a download without a tap if it is too large, even if it is complete at once", async () => {
  const savedPath = join(getTemporaryFolder(platform.context), "downloads", "large");
  writeFileSync(savedPath, "its end");
  beginDownload("large");
  // Over the 50,000,000 bytes allowed without a tap, but under the 500,000,000 allowed with one.
  // No progress event comes before completion, so only the final size check can refuse the file.
  const [receivedBytes, totalBytes] = [60_000_000, 60_000_000];
  browser.emit("Browser.downloadProgress", { guid: "large", receivedBytes, totalBytes, state: "completed" });
  // The file is deleted before the failure is emitted, so it must be gone once this event arrives.
  await vi.waitFor(() => expect(events.at(-1)).toMatchObject({ state: "failed", reason: "it is too large" }));
  expect(existsSync(savedPath)).toBe(false);
});

test("counts only the first file after a tap as tapped, however late it comes", () => {
  // Only the date is faked, so real timers keep running.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const isNextFileByTap = () => {
    vi.setSystemTime(Date.now() + 20_000);
    browser.emit("Fetch.requestPaused", {
      resourceType: "Document",
      request: { url: getUrl("table") },
      responseHeaders: [{ name: "Content-Type", value: "text/csv; charset=utf-8" }],
    });
    // The fragment must be ignored when looking up the type recorded for `table`.
    beginDownload("table#rows");
    const event = events.at(-1);
    return event?.is === "download" && event.mime === "text/csv" && event.byTap;
  };
  expect(isNextFileByTap()).toBe(false);
  // Two taps in a row still allow only one file.
  for (let tap = 0; tap < 2; tap++) page.userActions.recordInput();
  expect([isNextFileByTap(), isNextFileByTap()]).toEqual([true, false]);
  page.userActions.recordInput();
  expect(isNextFileByTap()).toBe(true);
});
