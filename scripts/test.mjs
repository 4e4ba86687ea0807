// npm test: installs and builds everything, then runs all checks and tests. A failed step doesn't stop the others, so
// that one run shows all faults. The exit code is that of the first failed step.
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  buildClient,
  installPackages,
  listenForStopSignals,
  projectNodePath,
  projectRoot,
  runProgramAndGetExitCode,
} from "./set_up.mjs";

const getToolPath = (...path) => join(projectRoot, "node_modules", ...path);
const interruptController = new AbortController();
listenForStopSignals(() => interruptController.abort());
const runNode = (...args) => runProgramAndGetExitCode(projectNodePath, args, { signal: interruptController.signal });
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
  if (interruptController.signal.aborted) return code;
  const { numPassedTests, numFailedTests, numPendingTests } = JSON.parse(readFileSync(reportFile, "utf8"));
  testCounts.passed += numPassedTests;
  testCounts.failed += numFailedTests;
  testCounts.skipped += numPendingTests;
  return code;
}

async function checkTypes() {
  const codes = [];
  for (const part of ["page", "host", "test"]) {
    codes.push(
      await runNode(getToolPath("typescript", "bin", "tsc"), "-p", join(projectRoot, `tsconfig.${part}.json`)),
    );
  }
  return codes.find((code) => code !== 0) ?? 0;
}

const steps = {
  install: installPackages,
  Chromium: () => runNode(join(projectRoot, "scripts", "chromium.mjs"), "--for-tests"),
  types: checkTypes,
  lint: () => runNode(getToolPath("@biomejs", "biome", "bin", "biome"), "check", "--error-on-warnings"),
  imports: () => runNode(join(projectRoot, "scripts", "imports.mjs")),
  "page scripts": () => runNode(join(projectRoot, "scripts", "page_scripts.mjs")),
  "unused code": () => runNode(join(projectRoot, "scripts", "unused.mjs")),
  "unit tests": () => runVitest("unit"),
  build: buildClient,
  "browser tests": () => runVitest("browser", "--config", "vitest.e2e.ts"),
};

let firstFailedCode = 0;
/** Name, duration and failure of each finished step, as text. */
const stepSummaries = [];
for (const [name, step] of Object.entries(steps)) {
  process.stdout.write(`\n== ${name}\n`);
  const startedAt = performance.now();
  const code = await step().catch((error) => {
    process.stderr.write(`${error.message}\n`);
    return 1;
  });
  stepSummaries.push(`${name} ${((performance.now() - startedAt) / 1000).toFixed(1)} s${code === 0 ? "" : " FAILED"}`);
  firstFailedCode ||= code;
  // Skips all other steps after a failed installation, because none of them works without the packages.
  if ((name === "install" && code !== 0) || interruptController.signal.aborted) break;
}
// Waits after an abort, because Chromium still writes files for a moment.
if (interruptController.signal.aborted) await new Promise((done) => setTimeout(done, 3000));
rmSync(temporaryFolder, { recursive: true, force: true, maxRetries: 20 });
process.stdout.write(`\n${stepSummaries.join("\n")}\n\n`);
process.stdout.write(`${testCounts.passed} passed, ${testCounts.failed} failed, ${testCounts.skipped} skipped\n`);
process.exitCode = firstFailedCode;
