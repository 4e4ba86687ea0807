// npm test: installs and builds everything, then runs all checks and tests. A failed step doesn't stop the others, so
// that one run shows all faults. The exit code is that of the first failed step.
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildClient, installPackages, onStop, ownNode, root, run } from "./set_up.mjs";

const getToolPath = (...path) => join(root, "node_modules", ...path);
const abortController = new AbortController();
onStop(() => abortController.abort());
const node = (...args) => run(ownNode, args, { signal: abortController.signal });
const secondTryReporter = join(root, "scripts", "second_try_reporter.mjs");
/** Temporary folder of this run, which is deleted at its end: tests may write files after their own clean-up. */
const temporary = mkdtempSync(join(tmpdir(), "kuvo-tests-"));
process.env.TMPDIR = temporary;
process.env.KUVO_PATIENT = "yes";
const tests = { passed: 0, failed: 0, skipped: 0 };

async function vitest(name, ...args) {
  const report = join(temporary, `${name}.json`);
  const output = [
    "--silent=passed-only",
    "--reporter=default",
    "--reporter=json",
    `--reporter=${secondTryReporter}`,
    `--outputFile.json=${report}`,
  ];
  const code = await node(getToolPath("vitest", "vitest.mjs"), "run", ...args, ...output);
  if (abortController.signal.aborted) return code;
  const { numPassedTests, numFailedTests, numPendingTests } = JSON.parse(readFileSync(report, "utf8"));
  tests.passed += numPassedTests;
  tests.failed += numFailedTests;
  tests.skipped += numPendingTests;
  return code;
}

async function checkTypes() {
  const codes = [];
  for (const part of ["page", "host", "test"]) {
    codes.push(await node(getToolPath("typescript", "bin", "tsc"), "-p", join(root, `tsconfig.${part}.json`)));
  }
  return codes.find((code) => code !== 0) ?? 0;
}

const steps = {
  install: installPackages,
  Chromium: () => node(join(root, "scripts", "chromium.mjs"), "--for-tests"),
  types: checkTypes,
  lint: () => node(getToolPath("@biomejs", "biome", "bin", "biome"), "check", "--error-on-warnings"),
  imports: () => node(join(root, "scripts", "imports.mjs")),
  "page scripts": () => node(join(root, "scripts", "page_scripts.mjs")),
  "unused code": () => node(join(root, "scripts", "unused.mjs")),
  "unit tests": () => vitest("unit"),
  build: buildClient,
  "browser tests": () => vitest("browser", "--config", "vitest.e2e.ts"),
};

let firstFailedCode = 0;
const times = [];
for (const [name, step] of Object.entries(steps)) {
  process.stdout.write(`\n== ${name}\n`);
  const started = performance.now();
  const code = await step().catch((error) => {
    process.stderr.write(`${error.message}\n`);
    return 1;
  });
  times.push(`${name} ${((performance.now() - started) / 1000).toFixed(1)} s${code === 0 ? "" : " FAILED"}`);
  firstFailedCode ||= code;
  // Without the packages, no other step works.
  if ((name === "install" && code !== 0) || abortController.signal.aborted) break;
}
// After an abort, Chromium processes still write files for a moment.
if (abortController.signal.aborted) await new Promise((done) => setTimeout(done, 3000));
rmSync(temporary, { recursive: true, force: true, maxRetries: 20 });
process.stdout.write(`\n${times.join("\n")}\n\n`);
process.stdout.write(`${tests.passed} passed, ${tests.failed} failed, ${tests.skipped} skipped\n`);
process.exitCode = firstFailedCode;
