// The checks of `npm run check`, which `npm test` runs too, and the function by which both run their steps.
import { join } from "node:path";
import { listenForStopSignals, projectNodePath, projectRoot, runProgramAndGetExitCode } from "./set_up.mjs";

const interruptController = new AbortController();
listenForStopSignals(() => interruptController.abort());
/** Aborted when the user stops the run. */
export const interruptSignal = interruptController.signal;

export const getToolPath = (...path) => join(projectRoot, "node_modules", ...path);
export const runNode = (...args) => runProgramAndGetExitCode(projectNodePath, args, { signal: interruptSignal });
const runScript = (name) => runNode(join(projectRoot, "scripts", name));

async function checkTypes() {
  const codes = [];
  for (const part of ["page", "host", "test"]) {
    codes.push(
      await runNode(getToolPath("typescript", "bin", "tsc"), "-p", join(projectRoot, `tsconfig.${part}.json`)),
    );
  }
  return codes.find((code) => code !== 0) ?? 0;
}

/** Checks that don't run the app. Each returns an exit code. */
export const checkSteps = {
  types: checkTypes,
  lint: () => runNode(getToolPath("@biomejs", "biome", "bin", "biome"), "check", "--error-on-warnings"),
  imports: () => runScript("imports.mjs"),
  "page scripts": () => runScript("page_scripts.mjs"),
  "returned promises": () => runScript("returned_promises.mjs"),
  "unused code": () => runScript("unused.mjs"),
};

/**
 * Runs steps one after another and prints their durations. A failed step doesn't stop the others, so that one run shows
 * all faults. Returns the exit code of the first failed step, else 0.
 */
export async function runSteps(steps) {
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
    const seconds = ((performance.now() - startedAt) / 1000).toFixed(1);
    stepSummaries.push(`${name} ${seconds} s${code === 0 ? "" : " FAILED"}`);
    firstFailedCode ||= code;
    // Skips all other steps after a failed installation, because none of them works without the packages.
    if ((name === "install" && code !== 0) || interruptSignal.aborted) break;
  }
  process.stdout.write(`\n${stepSummaries.join("\n")}\n\n`);
  return firstFailedCode;
}
