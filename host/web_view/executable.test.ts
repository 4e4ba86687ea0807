import { spawnSync } from "node:child_process";
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { getChromiumDownloadTargetPath } from "./executable.ts";
import { launchChromium } from "./launcher.ts";

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kuvo-engine-"));
  vi.stubEnv("XDG_CACHE_HOME", folder);
  return () => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  };
});

test("says what to install on a computer for which no Chromium can be fetched", () => {
  const script = resolve(import.meta.dirname, "../../scripts/chromium.mjs");
  const otherPlatformImport = `data:text/javascript,Object.defineProperties(process,{platform:{value:"linux"},arch:{value:"arm64"}})`;
  const env = { XDG_CACHE_HOME: folder, PATH: "" };
  const { stdout, stderr, status } = spawnSync(process.execPath, ["--import", otherPlatformImport, script], {
    env,
    encoding: "utf8",
  });
  expect([stdout, stderr, status]).toEqual(["", expect.stringContaining("google.com/chrome"), 1]);
});

test("says what to install if the system doesn't let the fetched Chromium run", async () => {
  const path = getChromiumDownloadTargetPath();
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, "#!/bin/sh\nexit 127\n");
  chmodSync(path, 0o700);
  const start = launchChromium({
    executablePath: path,
    profileFolder: join(folder, "profile"),
    proxyPort: 9,
    userAgent: null,
  });
  await expect(start).rejects.toThrow(/code 127.*google\.com\/chrome/);
});
