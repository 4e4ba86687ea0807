// npm start: installs and builds what is missing, then runs the host until it ends.
import { spawn } from "node:child_process";
import { join } from "node:path";
import { build, install, ownNode, root } from "./set_up.mjs";

async function main() {
  const code = (await install()) || (await build());
  if (code !== 0) return code;
  const host = spawn(ownNode, [join(root, "host", "main.ts"), ...process.argv.slice(2)], { stdio: "inherit" });
  // Ctrl+C reaches the host by itself; this script only waits for it.
  process.on("SIGINT", () => undefined);
  for (const signal of ["SIGTERM", "SIGHUP"]) process.on(signal, () => host.kill(signal));
  return new Promise((done) => host.on("exit", (ended) => done(ended ?? 1)));
}

process.exitCode = await main();
