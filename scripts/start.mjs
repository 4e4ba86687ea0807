// npm start: installs the packages and builds the client if necessary, then runs the host until it ends.
import {
  buildClient,
  fillHostCompileCache,
  getExitCodeExplainingKill,
  installPackages,
  listenForStopSignals,
  startHost,
} from "./set_up.mjs";

async function main() {
  const code = (await installPackages()) || (await buildClient());
  if (code !== 0) return code;
  await fillHostCompileCache();
  const host = startHost(process.argv.slice(2), "inherit");
  // Passes the signal on to the host and waits until the host has shut down.
  listenForStopSignals((signal) => host.kill(signal));
  return new Promise((done) => host.on("exit", (code, signal) => done(getExitCodeExplainingKill(code, signal))));
}

process.exitCode = await main();
