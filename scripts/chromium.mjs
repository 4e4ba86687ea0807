// Installs Chromium for the in-app browser if this computer has none: Debian's package where that is allowed, otherwise
// one from npm, which needs no special rights. With --for-tests, also installs the headless shell for tests and, on
// Debian, two programs without which some tests are skipped: Firefox, and `certutil`, which adds certificates that
// Chromium trusts.
import { execFileSync, spawnSync } from "node:child_process";
import { mkdirSync, renameSync, rmSync } from "node:fs";
import { dirname } from "node:path";
import { findChromium, getChromiumDownloadTargetPath, getInstallationAdvice } from "../host/web_view/executable.ts";
import { npmCommandAndArgs } from "./set_up.mjs";

const npmPackageName = "@sparticuz/chromium";
const npmPackageVersion = "147.0.0";
/** Whether the Chromium from npm runs on this computer. */
const canRunNpmChromium = process.platform === "linux" && process.arch === "x64";
const headlessShellDebianPackage = "chromium-headless-shell";
const maxAptLockWaitMs = 10 * 60_000;

const hasProgram = (program) => spawnSync("which", [program]).status === 0;
const hasLibrary = (name) => spawnSync("ldconfig", ["-p"], { encoding: "utf8" }).stdout?.includes(name) ?? false;

/** Runs apt-get and waits while another process uses it, such as a second start or the tests. */
async function runApt(...args) {
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive", LC_ALL: "C" };
  for (const deadline = Date.now() + maxAptLockWaitMs; ; await new Promise((next) => setTimeout(next, 1000))) {
    const { status, stderr } = spawnSync("apt-get", args, {
      stdio: ["ignore", "ignore", "pipe"],
      encoding: "utf8",
      env,
    });
    if (/Could not get lock/.test(stderr) && Date.now() < deadline) continue;
    process.stderr.write(stderr);
    return status === 0;
  }
}

/** Installs Debian packages. Returns false if that isn't allowed or has failed. */
async function installDebianPackages(packages) {
  if (process.getuid?.() !== 0 || !hasProgram("apt-get")) return false;
  return (await runApt("update", "-qq")) && runApt("install", "-y", "-qq", "--no-install-recommends", ...packages);
}

function installNpmChromium() {
  const targetFolder = dirname(getChromiumDownloadTargetPath());
  const folder = `${targetFolder}.${process.pid}`;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  try {
    const [command, ...args] = npmCommandAndArgs;
    const installArguments = [
      "install",
      "--prefix",
      folder,
      "--no-package-lock",
      `${npmPackageName}@${npmPackageVersion}`,
    ];
    execFileSync(command, [...args, ...installArguments], { cwd: folder, stdio: ["ignore", "ignore", "pipe"] });
    // The package unpacks Chromium into the temporary folder. A private folder is used instead, as other accounts could
    // place a program of their own in a shared one.
    const unpackCode = `import("${npmPackageName}").then((all) => all.default.executablePath())`;
    execFileSync(process.execPath, ["-e", unpackCode], { cwd: folder, env: { ...process.env, TMPDIR: folder } });
    rmSync(`${folder}/node_modules`, { recursive: true });
    rmSync(targetFolder, { recursive: true, force: true });
    renameSync(folder, targetFolder);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

const shouldInstallTestPrograms = process.argv.includes("--for-tests");
const missingChromiumPrograms = [
  ...(findChromium("") ? [] : ["chromium"]),
  ...(shouldInstallTestPrograms && !hasProgram(headlessShellDebianPackage) ? [headlessShellDebianPackage] : []),
];
if (
  missingChromiumPrograms.length > 0 &&
  !(await installDebianPackages(missingChromiumPrograms)) &&
  !findChromium("")
) {
  try {
    if (canRunNpmChromium) {
      process.stdout.write("Fetching a Chromium for the app's browser (70 MB). The rest of the app works meanwhile.\n");
      installNpmChromium();
    }
  } catch {
    process.stderr.write("No Chromium could be fetched.\n");
  }
  if (!findChromium("")) {
    process.stderr.write(`${getInstallationAdvice("")}\n`);
    process.exitCode = 1;
  }
}
if (shouldInstallTestPrograms) {
  const testPrograms = [
    ...(hasProgram("firefox") || hasProgram("firefox-esr") ? [] : ["firefox-esr"]),
    // Firefox needs this library to show notifications.
    ...(hasLibrary("libnotify.so.4") ? [] : ["libnotify4"]),
    ...(hasProgram("certutil") ? [] : ["libnss3-tools"]),
  ];
  if (testPrograms.length > 0) await installDebianPackages(testPrograms);
}
