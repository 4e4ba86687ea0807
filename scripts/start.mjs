// npm start: installs the packages and builds the client if necessary, then runs the host until it ends.
import { build, codeOf, install, startHost, translateHost, whenStopped } from "./set_up.mjs";

async function main() {
  const code = (await install()) || (await build());
  if (code !== 0) return code;
  await translateHost();
  const host = startHost(process.argv.slice(2), "inherit");
  // Passes the signal on to the host and waits until the host has shut down.
  whenStopped((signal) => host.kill(signal));
  return new Promise((done) => host.on("exit", (code, signal) => done(codeOf(code, signal))));
}

process.exitCode = await main();
