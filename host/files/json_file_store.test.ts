/*
 * Runs the file stores against real files in a fresh temporary folder and checks what ends up on
 * the disk, in memory and in the log. A restart of the host is imitated by creating another store
 * with a new context for the same folder. Contents that couldn't be written belong to the module
 * atomic_files.ts, not to a context, so they outlive such a restart. A test that causes a write
 * error therefore ends with waitUntilFilesWritten, which leaves nothing waiting for the next test.
 */
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { open } from "node:fs/promises";
import { constants, tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { redirectLogTo } from "../../src/utils/log.ts";
import type { HostContext } from "../context.ts";
import { createKeyValueStore } from "../services/key_value_file.ts";
import { getPrivateFileSecretStore } from "../services/secure_store.ts";
import { createSettingsStore } from "../services/settings_file.ts";
import { replaceFileOrRetryLater, waitUntilFilesWritten } from "./atomic_files.ts";
import { storageProblemStream } from "./storage_state.ts";

let folder: string;
// Stores of a new context read their files again, like after a restart of the host.
const createContext = () => ({ folder }) as HostContext;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kuvo-small-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test("keeps the newest of several writes, and overwrites the temporary file of a killed process", async () => {
  const path = join(folder, "file");
  writeFileSync(`${path}.being-written`, "half of a secr");
  // The first content is 500,000 bytes long, so it would probably finish last if the writes ran
  // side by side. The queue of this path runs them in call order.
  await Promise.all([
    replaceFileOrRetryLater(path, "long ".repeat(100_000)),
    replaceFileOrRetryLater(path, "middle"),
    replaceFileOrRetryLater(path, "new"),
  ]);
  expect(readFileSync(path, "utf8")).toBe("new");
  expect(readdirSync(folder)).toEqual(["file"]);
  expect(statSync(path).mode & 0o777).toBe(0o600);
});

test("keeps the two key/value stores separate, and distinguishes missing from empty values after a restart", async () => {
  const values = createKeyValueStore(createContext(), "key_value");
  const inbox = createKeyValueStore(createContext(), "inbox");
  // Not awaited: the check below relies on one store applying its changes in call order, so that
  // "" replaces "old" before "on" is set.
  void values.set("trip", "old");
  void values.set("trip", "");
  await Promise.all([inbox.appendToList("alerts", "one"), inbox.appendToList("alerts", "two"), values.set("on", true)]);

  const restartedStore = createKeyValueStore(createContext(), "key_value");
  expect([
    await restartedStore.get("trip"),
    await restartedStore.get("on"),
    await restartedStore.get("alerts"),
  ]).toEqual(["", true, undefined]);
  expect(await createKeyValueStore(createContext(), "inbox").take("alerts")).toEqual(["one", "two"]);
  // The older store still has its own list in memory, whatever another store took from the file:
  // contexts share files, not loaded values.
  expect(await inbox.take("alerts")).toEqual(["one", "two"]);
  expect(await createKeyValueStore(createContext(), "inbox").get("alerts")).toBeUndefined();
});

test("sets a damaged file of secrets aside, without quoting it in the log", async () => {
  const loggedTexts: string[] = [];
  const removeLogListener = redirectLogTo(({ text }) => loggedTexts.push(text));
  const path = join(folder, "host", "secrets.json");
  mkdirSync(join(folder, "host"));
  // Without quotes around the value, JSON.parse throws, and its error message can quote the text.
  writeFileSync(path, '{"password":hunter22}');
  const secretStore = getPrivateFileSecretStore(createContext());
  expect(await secretStore.get("password")).toBeNull();
  await secretStore.set("password", "new one");
  removeLogListener();
  expect(loggedTexts.join()).toContain("put aside");
  // Looks for the beginning of the password only, so that a quotation that was cut short is found
  // too.
  expect(loggedTexts.join()).not.toContain("hunter");
  expect(readFileSync(`${path}.damaged`, "utf8")).toContain("hunter22");
  expect(await getPrivateFileSecretStore(createContext()).get("password")).toBe("new one");
});

test.skipIf(!existsSync("/dev/full"))(
  "returns changes that a full disk refuses, and writes them when there is room",
  async () => {
    // Makes the next write of this file fail for lack of room.
    const failNextWrite = (path: string) => symlinkSync("/dev/full", `${path}.being-written`);
    const secrets = join(folder, "host", "secrets.json");
    const settingsPath = join(folder, "documents", "database", "zendra_kuvo_preferences.db");
    const secretStore = getPrivateFileSecretStore(createContext());
    await secretStore.set("password", "old");
    await createSettingsStore(createContext()).put("theme", "light");
    // Damages the end of the file, so that the next change rewrites the whole file.
    appendFileSync(settingsPath, "{");
    const settings = createSettingsStore(createContext());

    // Opening the temporary file follows the link to /dev/full, where writing fails with ENOSPC.
    // The cleanup after the error removes the link, so each failure must be prepared anew.
    failNextWrite(secrets);
    await secretStore.set("password", "new");
    failNextWrite(settingsPath);
    await settings.putAll([
      ["theme", "dark"],
      ["size", 9],
    ]);
    failNextWrite(settingsPath);
    await settings.put("clock", "24");
    expect(storageProblemStream.value.writeErrorCause).toBe("full");
    expect(readFileSync(secrets, "utf8") + readFileSync(settingsPath, "utf8")).not.toMatch(/new|dark|24/);
    // The files still have the old values, but reads return the unwritten contents first, even to
    // stores that were created after the failure.
    expect([
      await getPrivateFileSecretStore(createContext()).get("password"),
      await createSettingsStore(createContext()).get("theme"),
    ]).toEqual(["new", "dark"]);

    // Tries again at once instead of waiting for the timer of 3 seconds. The links are gone by
    // now, so these writes succeed.
    await waitUntilFilesWritten();
    expect(storageProblemStream.value.writeErrorCause).toBeNull();
    expect(readFileSync(secrets, "utf8") + readFileSync(settingsPath, "utf8")).toMatch(/new.+dark.+24/s);
  },
);

test.each([
  ["EDQUOT", "full"],
  ["ESTALE", "away"],
] as const)("retries what a quota or a network drive refuses (%s)", async (name, trouble) => {
  const path = join(folder, "file");
  const file = await open(path, "w");
  await file.close();
  // Node.js reports these errors without a name.
  const errno = -constants.errno[name];
  // The cause must be found by number. On Linux, EDQUOT is 122: errno -122 is negated, matches
  // that entry and gives "full".
  const writeError = Object.assign(new Error("write"), { errno, code: `Unknown system error ${errno}` });
  // The class of file handles isn't exported, so the file was opened just to reach its prototype.
  // Only the first write fails, and the retry uses the real method.
  const writeSpy = vi.spyOn(Object.getPrototypeOf(file), "writeFile").mockRejectedValueOnce(writeError);
  onTestFinished(() => writeSpy.mockRestore());
  await replaceFileOrRetryLater(path, "new");
  expect(storageProblemStream.value.writeErrorCause).toBe(trouble);
  await waitUntilFilesWritten();
  expect([storageProblemStream.value.writeErrorCause, readFileSync(path, "utf8")]).toEqual([null, "new"]);
});
