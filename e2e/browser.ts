import { execFileSync } from "node:child_process";
import { type Browser, type BrowserContext, type BrowserContextOptions, chromium } from "playwright-core";
import type { TestProject } from "vitest/node";
import { maxWaitMs } from "./timeouts.ts";

declare module "vitest" {
  interface ProvidedContext {
    /** WebSocket address of the browser that all test files share. */
    sharedBrowserAddress: string;
  }
}

/** Returns the path of an installed Chromium. Prefers the headless shell, which starts fastest. */
export function findChromium(): string {
  for (const name of ["chromium-headless-shell", "chromium", "google-chrome", "chromium-browser"]) {
    try {
      return execFileSync("which", [name], { encoding: "utf8" }).trim();
    } catch {
      // Tries the next name.
    }
  }
  throw new Error("No Chromium found: run npm test, which installs it where it may");
}

/** Opens a new browser profile, as on another device. */
export async function createContext(browser: Browser, options?: BrowserContextOptions): Promise<BrowserContext> {
  const context = await browser.newContext(options);
  // Lets a hanging step fail and name itself before the whole test runs out of time.
  context.setDefaultTimeout(maxWaitMs);
  return context;
}

export default async function startSharedBrowser(project: TestProject) {
  const server = await chromium.launchServer({ executablePath: findChromium(), timeout: maxWaitMs });
  project.provide("sharedBrowserAddress", server.wsEndpoint());
  return () => server.close();
}
