import * as mdi from "@mdi/js";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { getGameUrl } from "../../services/open_link.ts";
import { areUrlsEquivalent } from "./game_address.ts";
import { TabDetails } from "./tab_details.ts";
import { getDeveloperOrSupportPageColor, getTabIcon } from "./tab_icon.ts";

let platform: TestPlatform;
beforeAll(async () => {
  platform = await createTestPlatform({
    changeConfig: (config) => ({ ...config, client: { ...config.client, developerIds: [665, 8] } }),
  });
  const allShortcuts = [
    { originalName: "New", url: "", iconUrl: "new.png" },
    // A shortcut that the user has renamed.
    { originalName: "Home", name: "Start", url: getGameUrl(""), iconUrl: "home.png" },
    { originalName: "Rules", url: getGameUrl("rules.php"), iconUrl: "rules.png" },
  ];
  registerAndInitInstance("ShortcutsProvider", { allShortcuts } as never);
});
afterAll(() => platform.end());

const createTab = (url: string) =>
  new TabDetails({
    tabUid: "",
    windowId: null,
    url,
    chatRemovalActive: false,
    allowDownloads: true,
    key: "",
    chainingPayload: null,
  });

test.each([
  ["page.php?sid=attack&user2ID=7", { svgPathData: mdi.mdiPistol }],
  ["page.php?sid=attack&user2ID=6650", { svgPathData: mdi.mdiPistol }],
  ["profiles.php?XID=665", { svgPathData: mdi.mdiAccount, color: "var(--pink)" }],
  ["index.php", { svgPathData: mdi.mdiHome }],
  ["", { svgPathData: mdi.mdiHome }],
  ["rules.php?a=1", { svgPathData: mdi.mdiAlphaKCircle, shortcutIconUrl: "rules.png" }],
  ["index.php?x=1", { svgPathData: mdi.mdiAlphaKCircle }],
  ["https://example.com/", { svgPathData: mdi.mdiEarth }],
  ["https://example.com/?from=zendra.localhost", { svgPathData: mdi.mdiEarth }],
])("chooses the icon of a tab by its URL: %s", (url, icon) => {
  expect(getTabIcon(createTab(url.startsWith("https:") ? url : getGameUrl(url)))).toEqual(icon);
});

test("shows icons for chaining tabs, community sites and missing tabs", () => {
  const chainingTab = Object.assign(createTab(getGameUrl("gym.php")), { webView: { chainingPayload: {} } as never });
  expect(getTabIcon(chainingTab)).toEqual({
    svgPathData: mdi.mdiLinkVariant,
    color: "var(--red)",
  });
  expect(getTabIcon(createTab(`${platform.config.serviceUrls.ovik}/player/1`))).toMatchObject({
    svgPathData: mdi.mdiChartBellCurve,
  });
  expect(getTabIcon(undefined)).toEqual({ svgPathData: mdi.mdiAlertCircle });
});

test("highlights the pages of the app's developers and the app's forum thread", () => {
  const thread = platform.config.serviceUrls.support_thread!;
  const highlightedUrls = [getGameUrl("page.php?sid=getInAttack&user2ID=8"), thread, `${thread}&b=0`];
  const otherUrls = [getGameUrl("gym.php"), getGameUrl("profiles.php?XID=80"), `${thread}0`];
  expect(highlightedUrls.map(getDeveloperOrSupportPageColor)).toEqual(highlightedUrls.map(() => "var(--pink)"));
  expect(otherUrls.map(getDeveloperOrSupportPageColor)).toEqual(otherUrls.map(() => undefined));
});

test.each([
  ["", "index.php", true],
  ["?a=1", "index.php?a=1", true],
  ["", "index.php?a=1", false],
  ["loader.php?sid=attack&user2ID=5", "page.php?sid=getInAttack&user2ID=5", true],
  ["loader.php?sid=attack&user2ID=5", "page.php?sid=getInAttack&user2ID=6", false],
  ["loader.php?sid=attack&user2ID=x", "page.php?sid=attack&user2ID=x", false],
  ["gym.php", "gym.php#", false],
  ["", "https://example.com/", false],
  ["loader.php?sid=attack&user2ID=5", "https://example.com/loader.php?sid=attack&user2ID=5", false],
])("compares the pages of '%s' and '%s': %s", (one, other, isSamePage) => {
  const [a, b] = [one, other].map((url) => (url.startsWith("https:") ? url : getGameUrl(url))) as [string, string];
  expect([areUrlsEquivalent(a, b), areUrlsEquivalent(b, a)]).toEqual([isSamePage, isSamePage]);
});
