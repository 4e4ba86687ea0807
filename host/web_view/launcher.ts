import { type ChildProcess, spawn } from "node:child_process";
import { readlinkSync, rmSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { log } from "../../src/utils/log.ts";
import { makePrivateFolder } from "../files/atomic_files.ts";
import { getChromiumDownloadTargetPath, getInstallationAdvice } from "./executable.ts";
import { writePreferences } from "./preferences.ts";
import { ProtocolConnection } from "./protocol.ts";

/** Chromium's exit code if another process uses the same profile. */
const profileInUseExitCode = 21;
/** Maximum time to wait until another process no longer uses the profile. */
const maxProfileWaitMs = 10_000;

export interface LaunchOptions {
  executablePath: string;
  /** Path of the profile folder. */
  profileFolder: string;
  proxyPort: number;
  /**
   * Default user agent, for requests that no page's setting reaches, such as those of service workers. Null: Chromium's
   * own.
   */
  userAgent: string | null;
}

export interface LaunchedChromium {
  connection: ProtocolConnection;
  process: ChildProcess;
  /** Resolves when the process has exited, and with that has saved its data. */
  whenExited: Promise<void>;
}

/** Size in CSS pixels and pixel ratio of pages until the client first shows one: those of a phone. */
export const initialViewport = { width: 412, height: 780, ratio: 1.5 };

function buildArguments({ profileFolder, proxyPort, userAgent }: LaunchOptions): string[] {
  const isRoot = process.getuid?.() === 0;
  return [
    "--headless=new",
    "--remote-debugging-pipe",
    `--user-data-dir=${profileFolder}`,
    "--no-startup-window",
    // Keeps session cookies after a restart. Doesn't restore tabs.
    "--restore-last-session",
    "--no-first-run",
    "--no-default-browser-check",
    "--password-store=basic",
    "--use-mock-keychain",
    // BackForwardCache: pages from this cache would run no start scripts. IgnoreDuplicateNavs: a second attempt to load
    // a slow page would be ignored as a double tap. ShowHudDisplayForPausedPages: a page that opens a tab and asks a
    // question would say "Debugger paused in another tab". Chromium honours only one switch of this name.
    "--disable-features=BackForwardCache,IgnoreDuplicateNavs,ShowHudDisplayForPausedPages,WebUIOmniboxPopup,WebUIOmniboxAimPopup,OptimizationHints,MediaRouter,Translate,AutofillServerCommunication",
    "--disable-background-networking",
    "--disable-component-extensions-with-background-pages",
    "--disable-component-update",
    "--disable-default-apps",
    "--disable-domain-reliability",
    "--disable-extensions",
    "--disable-sync",
    "--gaia-url=http://127.0.0.1:1/",
    // Disables features that would open windows or dialogs that nobody sees, and the mark of automated browsers.
    "--disable-blink-features=AutomationControlled,DocumentPictureInPictureAPI,PaymentRequest,WebIdentityDigitalCredentials",
    // wideViewportQuirkEnabled, useWideViewport: make pages as wide as their view, whatever their viewport tag says.
    // Pointer and hover types: tell pages that there is a mouse, which the engine can't detect without a window. Touch
    // emulation overrides these types.
    "--blink-settings=minimumFontSize=8,wideViewportQuirkEnabled=true,useWideViewport=false,primaryPointerType=4,availablePointerTypes=4,primaryHoverType=2,availableHoverTypes=2",
    "--autoplay-policy=no-user-gesture-required",
    // Mutes the sound, which would come from the host's machine, perhaps far from the user.
    "--mute-audio",
    // Allows all popups, as the client decides on each new window.
    "--disable-popup-blocking",
    // Makes Chromium's own, invisible window tiny. Chromium draws this window in addition to our pictures, which would
    // take longer than the pictures themselves.
    "--window-size=100,10",
    `--screen-info={2400x2400 devicePixelRatio=${initialViewport.ratio}}`,
    `--proxy-server=socks5://127.0.0.1:${proxyPort}`,
    "--proxy-bypass-list=<-loopback>",
    "--webrtc-ip-handling-policy=disable_non_proxied_udp",
    ...(userAgent === null ? [] : [`--user-agent=${userAgent}`]),
    // Disables the sandbox if the host runs as root, as Chromium refuses to start as root with a sandbox.
    ...(isRoot ? ["--no-sandbox"] : []),
  ];
}

/**
 * Removes a profile lock that names another computer. A deleted container leaves such a lock behind, as each new
 * container has another name. Returns whether there was one.
 */
function removeLockOfOtherMachine(folder: string): boolean {
  try {
    const lockOwner = readlinkSync(join(folder, "SingletonLock"));
    if (lockOwner.slice(0, lockOwner.lastIndexOf("-")) === hostname()) return false;
  } catch {
    return false;
  }
  for (const name of ["SingletonLock", "SingletonCookie", "SingletonSocket"])
    rmSync(join(folder, name), { force: true });
  return true;
}

/** Starts Chromium once, without retries. Returns its exit code if it ends at once. */
async function launchOrGetExitCode(options: LaunchOptions): Promise<LaunchedChromium | number> {
  const chromiumProcess = spawn(options.executablePath, buildArguments(options), {
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
    // Keeps Ctrl-C in the host's terminal from killing Chromium, which the host ends itself.
    detached: process.platform !== "win32",
  });
  // Kills Chromium when the host exits, as a hanging Chromium would keep running.
  const killChromium = () => void chromiumProcess.kill("SIGKILL");
  process.once("exit", killChromium);
  const whenExited = new Promise<void>((done) => {
    chromiumProcess.once("exit", () => done());
    chromiumProcess.once("error", () => done());
  });
  void whenExited.then(() => process.off("exit", killChromium));
  const connection = new ProtocolConnection(chromiumProcess.stdio[3] as Writable, chromiumProcess.stdio[4] as Readable);
  try {
    await connection.browserSession.send("Browser.getVersion");
    return { connection, process: chromiumProcess, whenExited };
  } catch {
    await whenExited;
    return chromiumProcess.exitCode ?? -1;
  }
}

/**
 * Writes the preferences and starts Chromium. If a killed host has left a Chromium behind, waits up to ten seconds for
 * that one to exit.
 */
export async function launchChromium(options: LaunchOptions): Promise<LaunchedChromium> {
  makePrivateFolder(options.profileFolder);
  await writePreferences(options.profileFolder);
  const deadline = Date.now() + maxProfileWaitMs;
  for (;;) {
    const launchResult = await launchOrGetExitCode(options);
    if (typeof launchResult !== "number") return launchResult;
    if (launchResult !== profileInUseExitCode) {
      log(`Chromium ended at once with code ${launchResult}`, "browser");
      // Advises to install a browser if this is the Chromium that our script has downloaded. Some systems, such as
      // Ubuntu, allow no sandbox for programs in a home folder, or lack libraries that Chromium needs.
      const installationAdvice =
        options.executablePath === getChromiumDownloadTargetPath() ? `. ${getInstallationAdvice("")}` : "";
      const text = `The browser didn't start (code ${launchResult}): ${options.executablePath}${installationAdvice}`;
      throw new PlatformError("unsupported", text, launchResult);
    }
    if (removeLockOfOtherMachine(options.profileFolder)) continue;
    if (Date.now() > deadline) {
      throw new PlatformError("unsupported", "Another program uses the browser's folder; end it and try again");
    }
    await new Promise((done) => setTimeout(done, 200));
  }
}
