import { type ChildProcess, spawn } from "node:child_process";
import { readlinkSync, rmSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { log } from "../../src/utils/log.ts";
import { makePrivateFolder } from "../files/atomic.ts";
import { fetchedChromium, howToInstall } from "./executable.ts";
import { setPreferences } from "./preferences.ts";
import { ProtocolLine } from "./protocol.ts";

/** Chromium's exit code for "another one uses this profile". */
const profileInUse = 21;
const patienceMs = 10_000;

export interface LaunchOptions {
  path: string;
  /** The profile. */
  folder: string;
  proxyPort: number;
  /** For what no page's own setting reaches, such as service workers. Null: Chromium's own. */
  agent: string | null;
}

export interface Launched {
  line: ProtocolLine;
  process: ChildProcess;
  /** Resolves when the process is gone, and with it all that it had to save. */
  exited: Promise<void>;
}

/** The box that pages are laid out for until one is shown: a phone's. */
export const firstSize = { width: 412, height: 780, ratio: 1.5 };

function argumentsOf({ folder, proxyPort, agent }: LaunchOptions): string[] {
  const isRoot = process.getuid?.() === 0;
  return [
    "--headless=new",
    "--remote-debugging-pipe",
    `--user-data-dir=${folder}`,
    "--no-startup-window",
    // Keeps the cookies that end with a session; tabs are not opened by it.
    "--restore-last-session",
    "--no-first-run",
    "--no-default-browser-check",
    "--password-store=basic",
    "--use-mock-keychain",
    // Only one of these switches counts. Pages that come back from a memory cache would run no start scripts. Who reloads a
    // page that doesn't come would be taken for somebody who tapped twice.
    "--disable-features=BackForwardCache,IgnoreDuplicateNavs,WebUIOmniboxPopup,WebUIOmniboxAimPopup,OptimizationHints,MediaRouter,Translate,AutofillServerCommunication",
    "--disable-background-networking",
    "--disable-component-extensions-with-background-pages",
    "--disable-component-update",
    "--disable-default-apps",
    "--disable-domain-reliability",
    "--disable-extensions",
    "--disable-sync",
    "--gaia-url=http://127.0.0.1:1/",
    // All but the first would open a window of their own or a question that nobody sees.
    "--disable-blink-features=AutomationControlled,DocumentPictureInPictureAPI,PaymentRequest,WebIdentityDigitalCredentials",
    // The last two: pages are as wide as their view, whatever they ask for.
    "--blink-settings=minimumFontSize=8,wideViewportQuirkEnabled=true,useWideViewport=false",
    "--autoplay-policy=no-user-gesture-required",
    // The player sits elsewhere; nothing may sound from the host's machine.
    "--mute-audio",
    // The app is asked for each window anyway.
    "--disable-popup-blocking",
    // The whole window is drawn, seen or not, and a page in it takes longer than its picture: there is no room for one.
    "--window-size=100,10",
    `--screen-info={2400x2400 devicePixelRatio=${firstSize.ratio}}`,
    `--proxy-server=socks5://127.0.0.1:${proxyPort}`,
    "--proxy-bypass-list=<-loopback>",
    "--webrtc-ip-handling-policy=disable_non_proxied_udp",
    ...(agent === null ? [] : [`--user-agent=${agent}`]),
    // Chromium refuses to run as root with its sandbox.
    ...(isRoot ? ["--no-sandbox"] : []),
  ];
}

/** A lock that another computer's name is in was left by a container that is gone: each new one has its own name. */
function removeForeignLock(folder: string): boolean {
  try {
    const owner = readlinkSync(join(folder, "SingletonLock"));
    if (owner.slice(0, owner.lastIndexOf("-")) === hostname()) return false;
  } catch {
    return false;
  }
  for (const name of ["SingletonLock", "SingletonCookie", "SingletonSocket"])
    rmSync(join(folder, name), { force: true });
  return true;
}

async function tryOnce(options: LaunchOptions): Promise<Launched | number> {
  const child = spawn(options.path, argumentsOf(options), {
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
    // Ctrl-C in the host's terminal is for the host: it ends Chromium in its own time.
    detached: process.platform !== "win32",
  });
  // One that hangs would outlive the host.
  const kill = () => void child.kill("SIGKILL");
  process.once("exit", kill);
  const exited = new Promise<void>((done) => {
    child.once("exit", () => done());
    child.once("error", () => done());
  });
  void exited.then(() => process.off("exit", kill));
  const line = new ProtocolLine(child.stdio[3] as Writable, child.stdio[4] as Readable);
  try {
    await line.browser.send("Browser.getVersion");
    return { line, process: child, exited };
  } catch {
    await exited;
    return child.exitCode ?? -1;
  }
}

/** Starts Chromium. One that a killed host left behind ends by itself, a moment later than the host. */
export async function launch(options: LaunchOptions): Promise<Launched> {
  makePrivateFolder(options.folder);
  await setPreferences(options.folder);
  const until = Date.now() + patienceMs;
  for (;;) {
    const result = await tryOnce(options);
    if (typeof result !== "number") return result;
    if (result !== profileInUse) {
      log(`Chromium ended at once with code ${result}`, "browser");
      // Some systems, such as Ubuntu, let no program from a home folder shut its pages in, or lack what it is made of.
      const advice = options.path === fetchedChromium() ? `. ${howToInstall("")}` : "";
      const text = `The browser didn't start (code ${result}): ${options.path}${advice}`;
      throw new PlatformError("unsupported", text, result);
    }
    if (removeForeignLock(options.folder)) continue;
    if (Date.now() > until) {
      throw new PlatformError("unsupported", "Another program uses the browser's folder; end it and try again");
    }
    await new Promise((done) => setTimeout(done, 200));
  }
}
