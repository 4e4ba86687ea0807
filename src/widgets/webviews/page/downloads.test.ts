import { reaction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../../host/testing.ts";
import { provide, registerAndInitInstance } from "../../../config/registry.ts";
import type { WebViewEvent } from "../../../platform/web_views.ts";
import { SettingsProvider } from "../../../providers/settings_provider.ts";
import { ThemeProvider } from "../../../providers/theme_provider.ts";
import type { WebViewProvider } from "../../../providers/web_view/web_view_provider.ts";
import { takeSavedToasts } from "../../../services/reload_client.ts";
import { recordToasts, stubSessionStorage } from "../../../utils/testing.ts";
import type { ToastRequest } from "../../../utils/toasts.ts";
import { downloadImage, downloadsModule } from "./downloads.ts";
import type { FileDownload } from "./file_download.ts";
import type { WebViewFullState } from "./web_view_full_state.ts";

const filePath = "downloads/1/a.txt";
const loadHtml = vi.fn(async () => undefined);
const page = {
  currentUrl: "https://a.test/here.png",
  properties: { url: "" },
  controller: { view: { loadHtml } },
} as unknown as WebViewFullState;

let platform: TestPlatform;
let settings: SettingsProvider;
let toasts: ToastRequest[];
let closedToastCount: number;
let cancelDownload: (id: string) => Promise<void>;
let openedTabs: string[];

beforeEach(async () => {
  platform = await createTestPlatform();
  cancelDownload = vi.fn(async () => undefined);
  Object.assign(platform.webViews, { cancelDownload });
  settings = new SettingsProvider();
  provide("SettingsProvider", () => settings);
  provide("ThemeProvider", () => new ThemeProvider());
  openedTabs = [];
  const addTab = ({ url }: { url: string }) => openedTabs.push(url);
  registerAndInitInstance("WebViewProvider", {
    tabList: openedTabs,
    addTab,
    activateTab: vi.fn(),
  } as unknown as WebViewProvider);
  closedToastCount = 0;
  toasts = recordToasts(
    (toast) => toast,
    () => closedToastCount++,
  );
});
afterEach(() => {
  vi.useRealTimers();
  return platform.end();
});

const startDownload = (event: Partial<WebViewEvent>) => {
  const downloadEvent = {
    view: "v",
    is: "download",
    id: "1",
    url: "https://a.test/a.txt",
    name: "a.txt",
    mime: "",
    byTap: true,
  };
  return downloadsModule(page).onOtherEngineEvent?.({ ...downloadEvent, ...event } as WebViewEvent);
};
const emitProgress = (news: { received: number; total: number; state: "running" | "done" | "failed"; file?: string }) =>
  platform.context.emitToHostAndClient("webView", { viewId: "v", is: "downloadProgress", id: "1", ...news });
const getShownDownload = () =>
  (toasts[0]!.elementInsteadOfText as { props: { download: FileDownload } }).props.download;

test.each([
  ["is shared", true, "success"],
  ["is saved if the browser can't share files", true, "unavailable"],
  ["is saved if the user has chosen that", false, "success"],
] as const)("a file %s", async (_, shares, answer) => {
  settings.downloadActionShare = shares;
  const shareFile = vi.spyOn(platform.clientDevice, "shareFile").mockResolvedValue(answer);
  // Creates a file so large that the app fetches it from the host in several parts.
  const fileContent = Buffer.alloc(4_000_000, "0123456");
  await platform.files.write("temporary", filePath, fileContent);
  const download = startDownload({});
  emitProgress({ received: 1, total: 0, state: "running" });
  expect(getShownDownload().completedFraction).toBeNull();
  emitProgress({ received: 1e6, total: 4e6, state: "running" });
  const fractions = [getShownDownload().completedFraction];
  const stopReaction = reaction(
    () => getShownDownload().completedFraction,
    (part) => fractions.push(part),
  );
  emitProgress({ received: 4e6, total: 4e6, state: "done", file: filePath });
  await download;
  stopReaction();
  expect(fractions).toEqual([0.125, 0.5, 0.75, 1]);
  expect(closedToastCount).toBe(1);
  expect(shareFile).toHaveBeenCalledTimes(shares ? 1 : 0);
  const isSaved = !shares || answer === "unavailable";
  const savedFiles = platform.deviceCalls.savedFiles.map(({ name, content: bytes }) => [
    name,
    fileContent.equals(bytes as Uint8Array),
  ]);
  expect(savedFiles).toEqual(isSaved ? [["a.txt", true]] : []);
  expect(toasts.slice(1).map(({ text }) => text)).toEqual(isSaved ? ["Downloaded as a.txt"] : []);
  await expect.poll(() => platform.files.read("temporary", filePath)).toBeNull();
});

test("stops reading a file from the host when the download is cancelled", async () => {
  await platform.files.write("temporary", filePath, Buffer.alloc(9_000_000));
  const readPart = vi.spyOn(platform.files, "readPart").mockImplementationOnce(async (_folder, _name, _from, bytes) => {
    getShownDownload().cancel();
    return new Uint8Array(bytes);
  });
  const download = startDownload({});
  emitProgress({ received: 9e6, total: 9e6, state: "done", file: filePath });
  await download;
  await expect.poll(() => platform.files.read("temporary", filePath)).toBeNull();
  expect(readPart).toHaveBeenCalledOnce();
});

test("reports a cancelled or interrupted download and closes its progress toast", async () => {
  const cancelledDownload = startDownload({});
  getShownDownload().cancel();
  await cancelledDownload;
  expect(cancelDownload).toHaveBeenCalledWith("1");
  const brokenDownload = startDownload({});
  emitProgress({ received: 1, total: 2, state: "failed" });
  await brokenDownload;
  expect(toasts.map(({ text }) => text)).toEqual([
    "a.txt",
    "Could not complete download: cancelled",
    "a.txt",
    "Could not complete download: the connection broke",
  ]);
  expect(closedToastCount).toBe(2);
  expect(platform.deviceCalls.savedFiles).toEqual([]);
});

test("reports a download that was interrupted by a reload of the app, after the reload", async () => {
  stubSessionStorage();
  void startDownload({});
  emitProgress({ received: 1, total: 2, state: "running" });
  const interruptedText = "Could not complete download: the app was reloaded before a.txt had arrived";
  expect(takeSavedToasts().map(({ text }) => text)).toEqual([interruptedText]);
  await platform.files.write("temporary", filePath, new Uint8Array([1]));
  const download = startDownload({ id: "2" });
  platform.context.emitToHostAndClient("webView", {
    viewId: "v",
    is: "downloadProgress",
    id: "2",
    received: 1,
    total: 1,
    state: "done",
    file: filePath,
  });
  await download;
  expect(takeSavedToasts()).toEqual([]);
});

test("asks before downloads without a tap, one after the other, until the user doesn't take a file", async () => {
  await platform.files.write("temporary", filePath, new Uint8Array([1]));
  const firstDownload = startDownload({ byTap: false });
  emitProgress({ received: 1, total: 1, state: "done", file: filePath });
  for (const id of ["2", "3", "4"]) void startDownload({ id, name: `${id}.txt`, byTap: false });
  const getQuestions = () => toasts.flatMap(({ text, action }) => (action ? text.split(": ")[1] : []));
  expect(getQuestions()).toEqual(["a.txt"]);
  expect(platform.deviceCalls.savedFiles).toEqual([]);
  toasts[0]!.action!.run();
  await firstDownload;
  expect(platform.deviceCalls.sharedTextsAndFileNames).toEqual(["a.txt"]);
  expect(getQuestions()).toEqual(["a.txt", "2.txt"]);
  expect(cancelDownload).not.toHaveBeenCalled();
  toasts.findLast(({ action }) => action)!.onClosed!();
  await vi.waitFor(() => expect(vi.mocked(cancelDownload).mock.calls).toEqual([["2"], ["3"], ["4"]]));
  expect(getQuestions()).toEqual(["a.txt", "2.txt"]);
});

test("shares an image with its exact type, as phones refuse unknown types", async () => {
  const shareFile = vi.spyOn(platform.clientDevice, "shareFile");
  const [headers, body] = [{ "content-type": "image/png" }, new Uint8Array([1])];
  vi.spyOn(platform.http, "request").mockResolvedValue({
    status: 200,
    reason: "",
    headers,
    setCookieHeaders: [],
    body,
  });
  await downloadImage(page, "https://a.test/map.png");
  expect(shareFile).toHaveBeenCalledWith("map.png", body, "image/png", "map.png");
});

test("downloads an image that only its web page can read at once, but no other file with it", async () => {
  const imageEvent = { url: "data:image/png;base64,AA==", mime: "image/png", byTap: false };
  await downloadImage({ runScript: async () => undefined } as unknown as WebViewFullState, imageEvent.url);
  void startDownload({ ...imageEvent, name: "image.png" });
  void startDownload({ ...imageEvent, name: "other.exe" });
  expect(toasts[0]?.text).toBe("image.png");
  expect(toasts.map(({ text }) => text)).not.toContain("other.exe");
});

test("opens an image in a new tab, or here if the tab went to its address", async () => {
  await startDownload({ url: "https://a.test/there.png", mime: "image/png" });
  expect(openedTabs).toEqual(["https://a.test/there.png"]);
  expect(loadHtml).not.toHaveBeenCalled();
  await startDownload({ url: page.currentUrl, mime: "image/png" });
  expect(loadHtml).toHaveBeenCalledWith(expect.stringContaining(`src="${page.currentUrl}"`), page.currentUrl);
  // Uses an address that only this web page can read, so no other tab could show the image.
  const download = startDownload({ url: "blob:https://a.test/1", mime: "image/png", name: "map.png" });
  expect(toasts.at(-1)?.text).toBe("map.png");
  getShownDownload().cancel();
  await download;
  expect(openedTabs).toHaveLength(1);
});
