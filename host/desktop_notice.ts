import { spawn } from "node:child_process";

/** After this long a tap no longer reaches us; the notice stays where the desktop keeps it. */
const longestMs = 600_000;

/** Runs the desktop's own command; its exit code (null: it isn't there) and what it wrote. */
function notify(options: string[], title: string, body: string, signal: AbortSignal) {
  return new Promise<{ code: number | null; output: string }>((done) => {
    let output = "";
    // Titles may begin with a dash.
    const args = ["--app-name=Zendra Kuvo", ...options, "--", title, body];
    const child = spawn("notify-send", args, { signal, timeout: longestMs, stdio: ["ignore", "pipe", "ignore"] });
    child.stdout.on("data", (part) => {
      output += part;
    });
    child.on("error", () => done({ code: null, output: "" }));
    child.on("close", (code) => done({ code, output }));
  });
}

/** Shows the text through the desktop's notification service, when there is one. True: the player tapped it. */
export async function noticeOnDesktop(title: string, body: string, signal: AbortSignal): Promise<boolean> {
  // The service reads the body as markup and refuses an empty title.
  const safe = body.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
  const shown = await notify(["--action=open=Open"], title || "Zendra Kuvo", safe, signal);
  if (shown.code === 0) return shown.output.trim() === "open";
  // Older versions know no actions.
  if (shown.code !== null && !signal.aborted) await notify([], title || "Zendra Kuvo", safe, signal);
  return false;
}
