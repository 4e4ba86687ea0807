import { spawn } from "node:child_process";
import { pathToFileURL } from "node:url";
import type { WayIn } from "./ways_in.ts";

/** Has the desktop's own opener show the way's page in the player's browser. */
export function openInBrowser({ page }: WayIn) {
  if (!page) return;
  const url = pathToFileURL(page).href;
  const [command, ...args] =
    process.platform === "darwin"
      ? ["open", url]
      : process.platform === "win32"
        ? ["rundll32", "url.dll,FileProtocolHandler", url]
        : ["xdg-open", url];
  const opener = spawn(command!, args, { stdio: "ignore", detached: true });
  // Without a desktop the address is on the terminal.
  opener.on("error", () => undefined);
  opener.unref();
}
