import { spawn } from "node:child_process";
import { pathToFileURL } from "node:url";
import type { SignInLink } from "./sign_in_links.ts";

/** Opens the sign-in link's redirect file in the default browser. */
export function openSignInLink({ redirectFilePath }: SignInLink) {
  if (!redirectFilePath) return;
  const url = pathToFileURL(redirectFilePath).href;
  const [command, ...args] =
    process.platform === "darwin"
      ? ["open", url]
      : process.platform === "win32"
        ? ["rundll32", "url.dll,FileProtocolHandler", url]
        : ["xdg-open", url];
  const openerProcess = spawn(command!, args, { stdio: "ignore", detached: true });
  // Ignored: without a desktop, the user opens the address that the terminal shows.
  openerProcess.on("error", () => undefined);
  openerProcess.unref();
}
