// npm start: installs and builds what is missing, then runs the host until it ends.
import { build, codeOf, install, startHost, translateHost } from "./set_up.mjs";

const parent = process.ppid;

async function main() {
  const code = (await install()) || (await build());
  if (code !== 0) return code;
  await translateHost();
  const host = startHost(process.argv.slice(2), "inherit");
  // This script only waits for the host, which ends in good order.
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => host.kill(signal));
  // npm runs this through a shell, which a SIGTERM ends without reaching us.
  if (process.env.npm_lifecycle_event) setInterval(() => process.ppid !== parent && host.kill(), 300).unref();
  return new Promise((done) => host.on("exit", (code, signal) => done(codeOf(code, signal))));
}

process.exitCode = await main();
