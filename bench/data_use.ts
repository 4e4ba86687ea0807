import { readdirSync, readFileSync } from "node:fs";
import { chromium, type Page } from "playwright-core";
import { phoneSize } from "../e2e/app.ts";
import { findChromium } from "../e2e/browser.ts";
import { Fingers } from "../e2e/fingers.ts";
import { Player } from "../e2e/player.ts";
import { createSlowConnection } from "../e2e/slow_connection.ts";

export const benchmarkTitle = "Data and processor time an hour, on a phone (host, engine and page)";

/** Time to wait until the client has loaded everything that it needs later. */
const settleMs = 10_000;
const measurementMs = 20_000;
const measurementsPerHour = 3_600_000 / measurementMs;
/** Unit of the processor times in /proc, which is the same on all common Linux systems. */
const clockTicksPerMinute = 100 * 60;

/** Returns the processor time that these processes and all that they have started have used, in minutes. */
function getProcessorMinutes(rootPids: readonly number[]): number {
  const processes = readdirSync("/proc")
    .filter((entry) => /^\d+$/.test(entry))
    .flatMap((pid) => {
      try {
        const fields = readFileSync(`/proc/${pid}/stat`, "utf8")
          .replace(/^.*\) /s, "")
          .split(" ");
        return { pid: Number(pid), parentPid: Number(fields[1]), ticks: Number(fields[11]) + Number(fields[12]) };
      } catch {
        return []; // The process has ended meanwhile.
      }
    });
  const countedPids = new Set(rootPids);
  for (let countBefore = 0; countBefore < countedPids.size; ) {
    countBefore = countedPids.size;
    for (const { pid, parentPid } of processes) if (countedPids.has(parentPid)) countedPids.add(pid);
  }
  return processes.reduce((sum, { pid, ticks }) => sum + (countedPids.has(pid) ? ticks : 0), 0) / clockTicksPerMinute;
}

export async function runBenchmarkAndGetResults() {
  const playerBrowser = await chromium.launch({ executablePath: findChromium() });
  const player = await Player.start({ browserOrWebSocketUrl: playerBrowser });
  const connection = await createSlowConnection(Number(new URL(player.app.url).port), {
    roundTripMs: 0,
    megabits: 1000,
  });
  const phoneBrowserServer = await chromium.launchServer({
    executablePath: findChromium(),
    args: [`--host-resolver-rules=MAP localhost 127.0.0.1:${connection.port}`],
  });
  const measure = async (page: Page, what: string, aim: string, use = () => page.waitForTimeout(measurementMs)) => {
    await page.waitForTimeout(settleMs);
    const pids = [player.app.getHostPid(), phoneBrowserServer.process().pid!];
    const [bytesBefore, minutesBefore] = [connection.receivedByteCount, getProcessorMinutes(pids)];
    await use();
    const megabytes = ((connection.receivedByteCount - bytesBefore) * measurementsPerHour) / 1e6;
    const minutes = (getProcessorMinutes(pids) - minutesBefore) * measurementsPerHour;
    return { what, value: `${megabytes.toFixed(1)} MB, ${minutes.toFixed(1)} min`, aim };
  };
  try {
    // Without a key, the dashboard requests nothing.
    await player.enterLocalGameKey();
    await player.getButton("Browser").first().click();
    await player.openGamePath("wiki");
    await player.waitForTitle("Visitor Center");
    const fieldPoint = await player.getWebElementPointInApp("input[name=search]", "wiki");
    const phoneBrowser = await chromium.connect(phoneBrowserServer.wsEndpoint());
    const page = await phoneBrowser.newPage({
      viewport: phoneSize,
      isMobile: true,
      hasTouch: true,
      deviceScaleFactor: 2,
    });
    await player.page.close();
    await page.goto(await player.app.createSignInUrl());
    await page.getByRole("button", { name: "Browser", exact: true }).waitFor();
    const results = [await measure(page, "Dashboard", "0.5 MB, 2 min")];
    await page.getByRole("button", { name: "Browser", exact: true }).click();
    await page.locator(".k-title").getByText("Visitor Center").waitFor();
    results.push(await measure(page, "A still web page", "1 MB, 1 min"));
    const fingers = await Fingers.create(page);
    await fingers.tap(fieldPoint);
    results.push(await measure(page, "The same with the cursor in a field", "1 MB, 2 min"));
    return results;
  } finally {
    await phoneBrowserServer.close();
    connection.close();
    await player.end();
    await playerBrowser.close();
  }
}
