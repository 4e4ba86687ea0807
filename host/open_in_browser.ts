import { spawn } from "node:child_process";

/** Opens the address with the desktop's own opener. It goes as an argument, never through a shell. */
export function openInBrowser(url: string) {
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
