// npm run bench: measures the app's performance and prints the results beside the aims. Missing an aim isn't an error.
// Each file in bench/ exports its `benchmarkTitle` and `runBenchmarkAndGetResults`. Arguments choose files by a
// part of their name: npm run bench start
import { readdirSync } from "node:fs";
import { cpus } from "node:os";
import { join } from "node:path";
import {
  buildClient,
  fillHostCompileCache,
  installPackages,
  projectNodePath,
  projectRoot,
  runProgramAndGetExitCode,
} from "./set_up.mjs";

/** Argument with which this script starts itself again in the project's own Node.js. */
const restartedInProjectNodeArgument = "--in-own-node";

/** Runs the chosen measurements. They get all arguments, as some have options. */
async function runBenchmarksAndExit(nameParts) {
  const rows = [["", "measured", "aim"]];
  const files = readdirSync(join(projectRoot, "bench")).filter((file) => file.endsWith(".ts") && !file.startsWith("_"));
  for (const file of files.sort()) {
    if (nameParts.length > 0 && !nameParts.some((part) => file.includes(part))) continue;
    const benchmark = await import(join(projectRoot, "bench", file));
    process.stderr.write(`${benchmark.benchmarkTitle}...\n`);
    rows.push([benchmark.benchmarkTitle, "", ""]);
    try {
      for (const { what, value, aim } of await benchmark.runBenchmarkAndGetResults(nameParts))
        rows.push([`  ${what}`, value, aim]);
    } catch (error) {
      rows.push([`  not measured: ${error.message.split("\n")[0]}`, "", ""]);
    }
  }
  const widths = [0, 1].map((column) => Math.max(...rows.map((row) => row[column].length)));
  process.stdout.write(`\n${cpus()[0]?.model.trim()}, ${cpus().length} cores, Node.js ${process.version}\n\n`);
  for (const [what, value, aim] of rows) {
    process.stdout.write(`${what.padEnd(widths[0])}  ${value.padStart(widths[1])}  ${aim}`.trimEnd().concat("\n"));
  }
  // A measurement may have left a server or a timer running.
  process.exit(0);
}

const args = process.argv.slice(2);
if (args[0] === restartedInProjectNodeArgument) await runBenchmarksAndExit(args.slice(1));
else {
  const code = (await installPackages()) || (await buildClient());
  if (code === 0) await fillHostCompileCache();
  process.exitCode =
    code ||
    (await runProgramAndGetExitCode(projectNodePath, [
      join(projectRoot, "scripts", "bench.mjs"),
      restartedInProjectNodeArgument,
      ...args,
    ]));
}
