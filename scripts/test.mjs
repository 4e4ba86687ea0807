// npm test: installs and builds everything, then runs all checks and tests.
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildClient, installPackages, projectRoot } from "./set_up.mjs";
import { checkSteps, getToolPath, interruptSignal, runNode, runSteps } from "./steps.mjs";

const secondTryPassReporterPath = join(projectRoot, "scripts", "second_try_reporter.mjs");
/** Temporary folder of this test run. Deleted at its end, because some tests write files after their own clean-up. */
const temporaryFolder = mkdtempSync(join(tmpdir(), "kuvo-tests-"));
process.env.TMPDIR = temporaryFolder;
process.env.KUVO_PATIENT = "yes";
const testCounts = { passed: 0, failed: 0, skipped: 0 };

async function runVitest(name, ...args) {
  const reportFile = join(temporaryFolder, `${name}.json`);
  const outputArgs = [
    "--silent=passed-only",
    "--reporter=default",
    "--reporter=json",
    `--reporter=${secondTryPassReporterPath}`,
    `--outputFile.json=${reportFile}`,
  ];
  const code = await runNode(getToolPath("vitest", "vitest.mjs"), "run", ...args, ...outputArgs);
  if (interruptSignal.aborted) return code;
  const { numPassedTests, numFailedTests, numPendingTests } = JSON.parse(readFileSync(reportFile, "utf8"));
  testCounts.passed += numPassedTests;
  testCounts.failed += numFailedTests;
  testCounts.skipped += numPendingTests;
  return code;
}

const firstFailedCode = await runSteps({
  install: installPackages,
  Chromium: () => runNode(join(projectRoot, "scripts", "chromium.mjs"), "--for-tests"),
  ...checkSteps,
  "unit tests": () => runVitest("unit"),
  build: buildClient,
  "browser tests": () => runVitest("browser", "--config", "vitest.e2e.ts"),
});
// Waits after an abort, because Chromium still writes files for a moment.
if (interruptSignal.aborted) await new Promise((done) => setTimeout(done, 3000));
rmSync(temporaryFolder, { recursive: true, force: true, maxRetries: 20 });
process.stdout.write(`${testCounts.passed} passed, ${testCounts.failed} failed, ${testCounts.skipped} skipped\n`);
process.exitCode = firstFailedCode;
