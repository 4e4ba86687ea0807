/*
 * Checks that a failed worker registration neither breaks the token request nor blocks a later
 * attempt. Browser globals are stubbed, and the host is a plain object with a fixed token.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { CloudPush } from "./background.ts";
import { BrowserCloudPush } from "./browser_cloud_push.ts";

afterEach(() => vi.unstubAllGlobals());

test("retries a failed push registration when the token is requested again", async () => {
  const registerWorker = vi.fn(() => Promise.reject(new Error("offline")));
  vi.stubGlobal("Notification", { permission: "granted" });
  vi.stubGlobal("navigator", { serviceWorker: { register: registerWorker } });
  const host: CloudPush = {
    getUserPushToken: async () => "another browser's",
    storeBrowserTokenInHost: async () => {},
    deleteTokensOfAllBrowsers: async () => {},
  };
  const push = new BrowserCloudPush(host, { projectId: "p", apiKey: "k", appId: "a", messagingSenderId: "1" });
  expect(await push.getUserPushToken()).toBe("another browser's");
  // Must follow the first awaited call: its failure has cleared the remembered promise by then,
  // whereas simultaneous calls would share one attempt.
  await push.getUserPushToken();
  expect(registerWorker).toHaveBeenCalledTimes(2);
});
