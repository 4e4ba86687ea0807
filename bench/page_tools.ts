import { readdirSync, readFileSync } from "node:fs";
import { chromium } from "playwright-core";
import { desktopSize } from "../e2e/app.ts";
import { findChromium } from "../e2e/browser.ts";
import { Player } from "../e2e/player.ts";
import { getMedian } from "./start.ts";

export const benchmarkTitle = "Tools on the game's pages";

const loadsPerPage = 5;
const settleMs = 1500;
const measuredGamePagePathsAndTitles = [
  ["shops.php?step=candy", "Sweet Shop"],
  ["gym.php", "Gym"],
  ["travelagency.php", "Travel Agency"],
] as const;

/** Settings that switch off the tools in the game's web pages. */
const disabledToolSettings = Object.fromEntries(
  [
    "kuvo_browserCenterEditingTextField",
    "kuvo_chatRemovalEnabled",
    "kuvo_cityShopsBuyMaxEnabled",
    "kuvo_extraPlayerInformation",
    "kuvo_foreignStocksBuyMaxEnabled",
    "kuvo_highlightChat",
    "kuvo_preventBasketKeyboard",
    "kuvo_tradeCalculatorActive",
    "kuvo_travelBoosterCooldownWarning",
    "kuvo_travelDrugCooldownWarning",
    "kuvo_travelEnergyExcessWarning",
    "kuvo_travelLifeExcessWarning",
    "kuvo_travelNerveExcessWarning",
    "kuvo_travelWalletMoneyWarning",
    "kuvo_vaultShareEnabled",
    "kuvo_warnAboutChains",
    "kuvo_warnAboutExcessEnergy",
  ].map((key) => [key, false]),
);

/** Returns the ms of processor time that the game's web pages have used so far. A busy page doesn't respond to taps. */
function getWebPageCpuMs(folder: string): number {
  let nanoseconds = 0;
  for (const id of readdirSync("/proc").filter((entry) => /^\d+$/.test(entry))) {
    try {
      const command = readFileSync(`/proc/${id}/cmdline`, "utf8");
      if (!command.includes("type=renderer") || !command.includes(folder)) continue;
      nanoseconds += Number(readFileSync(`/proc/${id}/task/${id}/schedstat`, "utf8").split(" ")[0]);
    } catch {
      // Skips processes that have ended meanwhile.
    }
  }
  return nanoseconds / 1e6;
}

/** Starts the app with these settings. Returns a function that measures a page load, and one that ends the app. */
async function startAppWithPageLoadMeasurer(settings: Record<string, boolean> = {}) {
  const browser = await chromium.launch({ executablePath: findChromium() });
  const player = await Player.start({ browserOrWebSocketUrl: browser, size: desktopSize, settings });
  const { page, app } = player;
  await player.enterLocalGameKey();
  await player.getButton("Browser").first().click();
  const session = await app.context.newCDPSession(page);
  await session.send("Performance.enable", { timeDomain: "threadTicks" });
  const getAppCpuMs = async () => {
    const { metrics } = await session.send("Performance.getMetrics");
    return metrics.find((one) => one.name === "TaskDuration")!.value * 1000;
  };
  /**
   * Opens a web page. Returns the ms of processor time until it is at rest, for the app itself and for the web page.
   */
  const measureLoad = async (path: string, title: string) => {
    await player.openGamePath("index.php");
    await player.waitForTitle("Home");
    await page.waitForTimeout(settleMs);
    const [appMsBefore, webPageMsBefore] = [await getAppCpuMs(), getWebPageCpuMs(app.dataFolder)];
    await player.openGamePath(path);
    await player.waitForTitle(title);
    await page.waitForTimeout(settleMs);
    return {
      appMs: (await getAppCpuMs()) - appMsBefore,
      webPageMs: getWebPageCpuMs(app.dataFolder) - webPageMsBefore,
    };
  };
  const end = async () => {
    await player.end();
    await browser.close();
  };
  return { measureLoad, end };
}

/** Returns the mean processor time in ms that loading one of the game's pages takes with these settings. */
async function measureMeanLoadCpuMs(settings: Record<string, boolean>): Promise<number> {
  const { measureLoad, end } = await startAppWithPageLoadMeasurer(settings);
  const medianTimes: number[] = [];
  for (const [path, title] of measuredGamePagePathsAndTitles) {
    const loadTimes: number[] = [];
    for (let n = 0; n < loadsPerPage; n++) {
      const { appMs, webPageMs } = await measureLoad(path, title);
      loadTimes.push(appMs + webPageMs);
    }
    medianTimes.push(getMedian(loadTimes));
  }
  await end();
  return medianTimes.reduce((sum, cost) => sum + cost, 0) / medianTimes.length;
}

export async function runBenchmarkAndGetResults() {
  const [timeWithTools, timeWithoutTools] = [
    await measureMeanLoadCpuMs({}),
    await measureMeanLoadCpuMs(disabledToolSettings),
  ];
  const { measureLoad, end } = await startAppWithPageLoadMeasurer();
  const measureArchive = async (cards: number) => {
    const loadTimes: number[] = [];
    for (let n = 0; n < loadsPerPage; n++)
      loadTimes.push((await measureLoad(`archive.php?cards=${cards}`, "Archive")).appMs);
    return getMedian(loadTimes);
  };
  const [workWithRequests, workWithoutRequests] = [await measureArchive(500), await measureArchive(0)];
  await end();
  return [
    {
      what: "All tools on, a page's load costs more than with all off by",
      value: `${(timeWithTools - timeWithoutTools).toFixed(0)} ms`,
      aim: "50 ms",
    },
    { what: "The app's own work for a page with 500 requests", value: `${workWithRequests.toFixed(0)} ms`, aim: "" },
    { what: "The same for one without", value: `${workWithoutRequests.toFixed(0)} ms`, aim: "the same" },
  ];
}
