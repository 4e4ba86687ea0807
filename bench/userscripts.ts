import { chromium } from "playwright-core";
import { findChromium } from "../e2e/browser.ts";
import { Player } from "../e2e/player.ts";
import { getMedian } from "./start.ts";

export const benchmarkTitle = "Userscripts";

const scriptCount = 40;
const bytesPerScript = 100_000;
const loadCount = 12;

const createScript = (name: string, time: "start" | "end", source: string, matches = ["*"]) => ({
  ...{ enabled: true, name, version: "1.0.0", edited: true },
  ...{ source, time, matches },
});

/** Creates a script like most large ones: many functions that a web page never calls. */
function createLargeSource(n: number): string {
  let text = `window.ran = (window.ran ?? 0) + 1;\n`;
  for (let i = 0; text.length < bytesPerScript; i++) {
    text += `function part${n}_${i}(list) { return list.filter((one) => one.id > ${i}).map(({ id, name }) => \`\${id}: \${name}\`); }\n`;
  }
  return text;
}

/** Runs last and adds the number of scripts that have run to the page's heading, which the app's title bar shows. */
const countReportingUserscript = createScript(
  "zz",
  "end",
  `document.querySelector("h4").append(" ran " + (window.ran ?? 0));`,
  ["www.zendra.localhost:*/city.php", "www.zendra.localhost:*/gym.php"],
);

/** Returns the median ms from a tap on a link until the web page is loaded and all scripts have run. */
async function measureMedianLoadMs(scripts: number): Promise<number> {
  const browser = await chromium.launch({ executablePath: findChromium() });
  const plainScripts = Array.from({ length: scripts }, (_, n) =>
    createScript(`s${n}`, n % 2 ? "end" : "start", createLargeSource(n)),
  );
  const settings = { kuvo_userScriptsList: JSON.stringify([...plainScripts, countReportingUserscript]) };
  const player = await Player.start({ browserOrWebSocketUrl: browser, settings });
  const times: number[] = [];
  for (let i = 0; i < loadCount; i++) {
    const title = i % 2 ? "Gym" : "City";
    const linkPosition = await player.getWebElementPointInApp(`nav a:text-is("${title}")`);
    const start = Date.now();
    await player.tapPointRetryingIfRejected(linkPosition);
    const loadedAt = await player.page.waitForFunction(
      (wanted) => document.querySelector(".k-web .k-title")?.textContent === wanted && Date.now(),
      `${title} ran ${scripts}`,
    );
    times.push(Number(await loadedAt.jsonValue()) - start);
    await player.page.waitForTimeout(500);
  }
  await player.end();
  await browser.close();
  return getMedian(times);
}

export async function runBenchmarkAndGetResults() {
  const [timeWithoutScripts, timeWithScripts] = [await measureMedianLoadMs(0), await measureMedianLoadMs(scriptCount)];
  const value = `${timeWithoutScripts.toFixed(0)} / ${timeWithScripts.toFixed(0)} ms`;
  return [
    {
      what: `A page load without and with ${scriptCount} scripts of ${bytesPerScript / 1000} kB`,
      value,
      aim: "300 ms more",
    },
  ];
}
