import { chromium } from "playwright-core";
import { desktopSize, startApp } from "../e2e/app.ts";
import { findChromium } from "../e2e/browser.ts";
import { waitUntilNextTapAccepted } from "../e2e/fingers.ts";
import { TargetModel } from "../src/models/chaining/target_model.ts";
import { createBackupText } from "../src/services/backup/backup_format.ts";
import { encodeUserScriptList } from "../src/services/encoded_scripts.ts";
import { writeJson } from "../src/utils/exact_json.ts";
import { getMedian } from "./start.ts";

export const benchmarkTitle = "Backup of 900 targets, 3,000 spies and 40 large scripts";

const encryptionKey = "umbrella-42";
const measurementCount = 5;

function createLargeBackupText(): string {
  const createTexts = (count: number, createRecord: (n: number) => object) =>
    Array.from({ length: count }, (_, n) => JSON.stringify(createRecord(n)));
  const emptyTarget = TargetModel.toJson(TargetModel.createEmptyRecord());
  const source = '  const name = document.querySelector("#player > .name")?.textContent ?? "–";\n'.repeat(2000);
  const scripts = createTexts(40, (n) => ({ name: `Script ${n}`, enabled: true, source, matches: ["*"] }));
  const settings = new Map<string, unknown>([
    ["kuvo_targetsList", Array.from({ length: 900 }, (_, n) => writeJson({ ...emptyTarget, player_id: n + 1 }))],
    [
      "kuvo_ovikSpies",
      createTexts(3000, (n) => ({ target_id: String(n), target_name: `Velvet Otter ${n}`, total: n })),
    ],
    ["kuvo_userScriptsList", encodeUserScriptList(`[${scripts}]`)],
  ]);
  return createBackupText(settings, encryptionKey, "private", 0);
}

/** Returns the median ms from the confirmed key until the client says what is in the backup. */
export async function runBenchmarkAndGetResults() {
  const backupText = createLargeBackupText();
  const browser = await chromium.launch({ executablePath: findChromium() });
  const app = await startApp({ browserOrWebSocketUrl: browser, size: desktopSize });
  const { page } = app;
  const clickButton = (name: string) => page.getByRole("button", { name, exact: true }).last().click();
  const times: number[] = [];
  for (let n = 0; n < measurementCount; n++) {
    const [chooser] = await Promise.all([page.waitForEvent("filechooser"), clickButton("Restore")]);
    await chooser.setFiles({ name: "large.kuvo", mimeType: "", buffer: Buffer.from(backupText) });
    await page.getByRole("textbox", { name: "Decryption key" }).fill(encryptionKey);
    const start = performance.now();
    await clickButton("OK");
    await page.getByText(/^Identified \d+ saved preferences/).waitFor();
    times.push(performance.now() - start);
    await waitUntilNextTapAccepted(page);
    await clickButton("Cancel");
  }
  await app.end();
  await browser.close();
  const size = `${(backupText.length / 1_000_000).toFixed(1)} MB`;
  return [{ what: `Reading its ${size}`, value: `${getMedian(times).toFixed(0)} ms`, aim: "under 500 ms" }];
}
