/*
 * Pins down how addresses are prepared before loading, with http rewritten to https except for
 * configured servers and other schemes refused, and which device details reach the user agent.
 */
import { expect, test } from "vitest";
import { createHostConfigFromFile } from "../configuration.ts";
import { createPlainHttpCheck, toHttpsUnlessConfiguredAsHttp } from "./requests.ts";
import { buildMobileUserAgent } from "./user_agent.ts";
import { checkAndNormalizeUrl } from "./view.ts";

test.each([
  ["http://www.game.test/a?b=http://x", "https://www.game.test/a?b=http://x"],
  ["HTTP://Other.test", "https://other.test/"],
  ["https://other.test/", "https://other.test/"],
  // The local game has no certificate.
  ["http://www.zendra.localhost:9/x", "http://www.zendra.localhost:9/x"],
  ["http://plain.test:81/x", "http://plain.test:81/x"],
  ["http://plain.test/x", "https://plain.test/x"],
])("%s is loaded as %s", (url, loadedUrl) => {
  const config = createHostConfigFromFile(undefined, { port: 9, firstPlayerApiKey: "" });
  config.client.serviceUrls.ovik = "http://plain.test:81/base";
  expect(toHttpsUnlessConfiguredAsHttp(url, createPlainHttpCheck(config))).toBe(loadedUrl);
});

test("opens only web addresses", () => {
  expect(checkAndNormalizeUrl("https://a.test/ä b")).toBe("https://a.test/%C3%A4%20b");
  expect(checkAndNormalizeUrl("about:blank")).toBe("about:blank");
  // `about:srcdoc` is refused although it shares its scheme with the accepted `about:blank`.
  const refusedUrls = [
    "file:///etc/hostname",
    "javascript:1",
    "chrome://version",
    "data:text/html,x",
    "about:srcdoc",
    "x",
    "",
  ];
  for (const url of refusedUrls) expect(() => checkAndNormalizeUrl(url)).toThrow("Only http and https");
});

test("sends the user agent of an ordinary phone's browser", () => {
  const device = { brand: "Kuvo", model: "K1", buildId: "B", apiLevel: 34 };
  // Brand and build id stay out, and only the major version survives: 156.0.8078.159 becomes
  // 156.0.0.0.
  expect(buildMobileUserAgent("156.0.8078.159", device)).toBe(
    "Mozilla/5.0 (Linux; Android 14; K1) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/156.0.0.0 Mobile Safari/537.36",
  );
});
