import { spawnSync } from "node:child_process";
import { cpSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { expect, onTestFinished, test } from "vitest";

/** The first start of a copy that has no packages yet. */
function startFresh(nodeVersion: string, npmDoes = "") {
  const folder = mkdtempSync(join(tmpdir(), "kuvo-fresh-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  cpSync(resolve(import.meta.dirname, "../scripts"), join(folder, "scripts"), { recursive: true });
  // One that obeys "ignore-scripts" and so brings no Node.js.
  const npm = join(folder, "npm.js");
  writeFileSync(npm, npmDoes);
  const older = `data:text/javascript,Object.defineProperty(process.versions,"node",{value:"${nodeVersion}"})`;
  const { status, stderr } = spawnSync(process.execPath, ["--import", older, join(folder, "scripts", "start.mjs")], {
    env: { npm_execpath: npm },
    encoding: "utf8",
  });
  return [status, stderr];
}

test.each([
  ["20.18.1", /needs Node\.js 20\.19.*nodejs\.org\n$/],
  ["22.11.0", /needs Node\.js 20\.19.*nodejs\.org\n$/],
  ["20.19.0", /^The app's own Node\.js .*npm ci --ignore-scripts=false\n$/],
])("a first start that can't install the app says what to do (Node.js %s)", (version, line) => {
  expect(startFresh(version)).toEqual([1, expect.stringMatching(line)]);
});

test("a start that the system ends for want of memory says so", () => {
  expect(startFresh("24.0.0", 'process.kill(process.pid, "SIGKILL")')).toEqual([1, expect.stringContaining("memory")]);
});
