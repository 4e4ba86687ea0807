import { spawnSync } from "node:child_process";
import { cpSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { expect, onTestFinished, test } from "vitest";

/** Runs the start script in a copy of the project without installed packages. */
function runFirstStart(nodeVersion: string, npmScript = "") {
  const folder = mkdtempSync(join(tmpdir(), "kuvo-fresh-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  cpSync(resolve(import.meta.dirname, "../scripts"), join(folder, "scripts"), { recursive: true });
  // Stands in for npm. An empty script installs no Node.js for the app, like npm with the setting "ignore-scripts".
  const npm = join(folder, "npm.js");
  writeFileSync(npm, npmScript);
  const fakeVersion = `data:text/javascript,Object.defineProperty(process.versions,"node",{value:"${nodeVersion}"})`;
  const { status, stderr } = spawnSync(
    process.execPath,
    ["--import", fakeVersion, join(folder, "scripts", "start.mjs")],
    {
      env: { npm_execpath: npm },
      encoding: "utf8",
    },
  );
  return [status, stderr];
}

test.each([
  ["20.18.1", /needs Node\.js 20\.19.*nodejs\.org\n$/],
  ["22.11.0", /needs Node\.js 20\.19.*nodejs\.org\n$/],
  ["20.19.0", /^The app's own Node\.js .*npm ci --ignore-scripts=false\n$/],
])("explains what to do if the first start can't install the app (Node.js %s)", (version, line) => {
  expect(runFirstStart(version)).toEqual([1, expect.stringMatching(line)]);
});

test("reports a lack of memory when the system kills the installation", () => {
  expect(runFirstStart("24.0.0", 'process.kill(process.pid, "SIGKILL")')).toEqual([
    1,
    expect.stringContaining("memory"),
  ]);
});
