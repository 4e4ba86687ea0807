// npm start: installs and builds what is missing, then runs the host until it ends.
import { spawn } from "node:child_process";
import { join } from "node:path";
import { build, hostEnvironment, install, ownNode, root } from "./set_up.mjs";

async function main() {
  const code = (await install()) || (await build());
  if (code !== 0) return code;
  const args = [join(root, "host", "main.ts"), ...process.argv.slice(2)];
  const host = spawn(ownNode, args, { stdio: "inherit", env: hostEnvironment });
  // This script only waits for the host, which ends in good order.
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => host.kill(signal));
  return new Promise((done) => host.on("exit", (ended) => done(ended ?? 1)));
}

process.exitCode = await main();
