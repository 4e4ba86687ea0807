/*
 * Runs the settings store against real files in a temporary folder and checks both what it returns
 * and what is on the disk. The setup gives each test a new folder and log list, which the helpers
 * read from shared variables. A second store on the same folder stands for a restart, as it must
 * load its values from the file. The raw text shows whether old lines are gone, and the inode
 * number whether the file was replaced or just appended to. Several tests damage or block the file
 * between calls.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { SettingValue } from "../../src/platform/stores.ts";
import { redirectLogTo } from "../../src/utils/log.ts";
import { storageProblemStream } from "../files/storage_state.ts";
import { createSettingsStore } from "./settings_file.ts";

let folder: string;
let settingsPath: string;
let loggedTexts: string[];
let removeLogListener: () => void;
/**
 * Returns a new store with nothing in memory at each call, so what it reads must have reached the
 * disk.
 */
const openSettings = () => createSettingsStore({ folder });
const formatLine = (key: string, value: unknown) => `${JSON.stringify({ key, store: "app_preferences", value })}\n`;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kuvo-settings-"));
  // Must match the path that the store builds from the folder, as the tests read and damage the
  // file directly.
  settingsPath = join(folder, "documents", "database", "zendra_kuvo_preferences.db");
  loggedTexts = [];
  removeLogListener = redirectLogTo(({ text }) => loggedTexts.push(text));
});
afterEach(() => {
  removeLogListener();
  rmSync(folder, { recursive: true, force: true });
});

test("restores every type of value after a restart, from a file that only its owner can read", async () => {
  // 9007199254740993 is 2^53 + 1, which a number would round to 9007199254740992. The store must
  // therefore take its digits from the text of the line. The color is above 2^31 but stays a
  // number.
  const values: [string, SettingValue][] = [
    ["kuvo_debugMessages", false],
    ["kuvo_highlightColor", 0xff009628],
    ["big", 9007199254740993n],
    ["kuvo_playerNotes", 'line\nbreak, "quotes", Łódź 🐉'],
    ["kuvo_targetsList", ["a", ""]],
  ];
  const first = openSettings();
  expect(await first.get("kuvo_theme")).toBeUndefined();
  // The first read has created the file with just its header. The line break at its end makes
  // split return two parts.
  expect(readFileSync(settingsPath, "utf8").split("\n")).toHaveLength(2);
  for (const [key, value] of values) await first.put(key, value);
  await first.put("gone", "secret");
  await first.remove("gone");
  expect(await openSettings().getAll()).toEqual(values);
  expect([statSync(settingsPath).mode & 0o777, statSync(dirname(settingsPath)).mode & 0o777]).toEqual([0o600, 0o700]);
});

test("applies calls in their order, even if nothing awaits them", async () => {
  const settings = openSettings();
  void settings.put("a", 1);
  // Splits the writes into two groups: the read resolves with 1 before the later changes are
  // applied to the same map.
  const earlierRead = settings.get("a");
  void settings.putAll([
    ["a", 2],
    ["b", 2],
  ]);
  void settings.remove("b");
  void settings.put("a", 3);
  expect([await earlierRead, await settings.getAll()]).toEqual([1, [["a", 3]]]);
  expect(await openSettings().getAll()).toEqual([["a", 3]]);
});

test("keeps all completed writes when the process is killed", async () => {
  // Each round writes 1,000 keys at once and reports its number when all writes have resolved.
  const writerScript = `
    import { writeSync } from "node:fs";
    import { createSettingsStore } from ${JSON.stringify(new URL("./settings_file.ts", import.meta.url).href)};
    const settings = createSettingsStore({ folder: ${JSON.stringify(folder)} });
    for (let round = 1; ; round++) {
      const text = "x".repeat(200);
      await Promise.all(Array.from({ length: 1000 }, (_, i) => settings.put("key" + i, round + text)));
      writeSync(1, "round " + round + "\\n");
    }`;
  // Standard output is a pipe, to count the rounds, while errors of the writer appear in the
  // test's own output.
  const writerProcess = spawn(process.execPath, ["--input-type=module", "-e", writerScript], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  let writerOutput = "";
  writerProcess.stdout.on("data", (part) => {
    writerOutput += part;
    // Checks the collected output, as a part can end within a line. More rounds may be reported
    // before the process ends.
    if (writerOutput.includes("round 5")) writerProcess.kill("SIGKILL");
  });
  // Waits for "close" rather than "exit", as output can still arrive after the exit.
  await once(writerProcess, "close");
  // "round 4\nround 5" split at spaces ends with "5".
  const completedRounds = Number(writerOutput.trim().split(" ").at(-1));
  expect(completedRounds).toBeGreaterThanOrEqual(5);

  const settings = openSettings();
  const rounds = (await settings.getAll()).map(([, value]) => Number.parseInt(String(value), 10));
  expect(rounds).toHaveLength(1000);
  // Some keys may already have the value of the next, interrupted round, but none may be older
  // than the last reported one.
  expect(Math.min(...rounds)).toBeGreaterThanOrEqual(completedRounds);
  await settings.put("after", true);
  expect(await openSettings().get("after")).toBe(true);
});

const fileHeader = '{"version":1,"storeVersion":1}\n';
// `dropped` counts the unreadable lines, and `isDamaged` tells whether a copy of the file is
// expected. A cut last line after others needs no copy, but a file with a single unreadable line
// does.
test.each([
  { what: "nothing in it", text: "", kept: [], dropped: 0 },
  {
    what: "a last line cut short",
    text: `${fileHeader}${formatLine("a", 1)}{"key":"b","sto`,
    kept: [["a", 1]],
    dropped: 1,
  },
  {
    what: "a last line without its end",
    text: `${fileHeader}${formatLine("a", 1).trim()}`,
    kept: [["a", 1]],
    dropped: 0,
  },
  {
    what: "damage in its midst",
    text: `${fileHeader}${formatLine("a", 1)}\u0000\u0000\n${formatLine("b", 2)}`,
    kept: [
      ["a", 1],
      ["b", 2],
    ],
    dropped: 1,
    isDamaged: true,
  },
  { what: "only zero bytes, as after a power cut", text: "\0".repeat(300), kept: [], dropped: 1, isDamaged: true },
])("opens a file with $what, and stores later changes", async ({ text, kept, dropped, isDamaged = false }) => {
  mkdirSync(dirname(settingsPath), { recursive: true });
  writeFileSync(settingsPath, text);
  const settings = openSettings();
  expect(await settings.getAll()).toEqual(kept);
  // Works for 0 and 1 only, as the store logs one message with the total, and none if nothing was
  // dropped.
  expect(
    loggedTexts.filter((line) => line === `Dropped ${dropped} unreadable line(s) of the settings file`),
  ).toHaveLength(dropped);
  expect(storageProblemStream.value.damagedFiles.includes(`${settingsPath}.damaged`)).toBe(isDamaged);
  await settings.put("new", "value");
  expect(await openSettings().getAll()).toEqual([...kept, ["new", "value"]]);
});

test("reads the settings of a running host without touching its file", async () => {
  const host = openSettings();
  for (let i = 0; i < 5; i++) await host.put("a", i);
  // Imitates a host that is still writing its next line. A read must leave this to the host, even
  // though the end looks damaged.
  appendFileSync(settingsPath, '{"key":"b","sto');
  const { ino } = statSync(settingsPath);
  expect(await openSettings().get("a")).toBe(4);
  expect(statSync(settingsPath).ino).toBe(ino);
});

test("stores several values together or not at all", async () => {
  const settings = openSettings();
  await settings.put("a", 1);
  const unstorableEntries = [
    ["a", 2],
    ["b", { not: "storable" }],
  ] as unknown as [string, SettingValue][];
  // All entries are checked before any is queued, so the valid first one isn't stored either.
  await expect(settings.putAll(unstorableEntries)).rejects.toThrow();
  expect(await settings.getAll()).toEqual([["a", 1]]);
});

test("appends several values without rewriting the file, and ignores an incomplete batch", async () => {
  const settings = openSettings();
  await settings.put("a", 1);
  const { ino } = statSync(settingsPath);
  await settings.putAll([
    ["a", 2],
    ["b", 2],
  ]);
  expect(statSync(settingsPath).ino).toBe(ino);
  expect(await openSettings().getAll()).toEqual([
    ["a", 2],
    ["b", 2],
  ]);
  // Drops the empty part after the last line break and the line of "b". The line of "a" with
  // `more` then lacks the end of its batch.
  const lines = readFileSync(settingsPath, "utf8").split("\n");
  writeFileSync(settingsPath, `${lines.slice(0, -2).join("\n")}\n`);
  const reopenedSettings = openSettings();
  expect(await reopenedSettings.getAll()).toEqual([["a", 1]]);
  // This write must replace the file. An appended line would complete the old batch and bring back
  // 2 for "a".
  await reopenedSettings.put("c", 3);
  expect(await openSettings().getAll()).toEqual([
    ["a", 1],
    ["c", 3],
  ]);
});

test("removes outdated values from the file", async () => {
  const settings = openSettings();
  for (let i = 0; i < 100; i++) await settings.put("sessionCookie", `secret ${i}`);
  // A rewrite is due at the sixth outdated line at the latest: with the header and the current
  // value that makes 8 lines, and 6 * 5 is above 8.
  expect(readFileSync(settingsPath, "utf8").split("\n").length).toBeLessThan(12);
});

const storedProfile = (key: string) => ["kuvo_ownDetails", JSON.stringify({ userApiKey: key })] as const;
const otherLines = Array.from({ length: 99 }, (_, n): [string, SettingValue] => [`setting ${n}`, n]);

test("removes a replaced or deleted secret from the disk at once", async () => {
  const settings = openSettings();
  await settings.putAll([
    ...otherLines,
    [...storedProfile("SecretOne")],
    ["kuvo_webViewSessionCookie", "SecretCookie"],
  ]);
  // The order matters: the first change stores SecretTwo, which the last one removes.
  const changes = [
    () => settings.put(...storedProfile("SecretTwo")),
    () => settings.put("kuvo_webViewSessionCookie", ""),
    () => settings.remove("kuvo_ownDetails"),
  ];
  for (const [index, secret] of ["SecretOne", "SecretCookie", "SecretTwo"].entries()) {
    expect(readFileSync(settingsPath, "utf8")).toContain(secret);
    await changes[index]!();
    // A write resolves before the file is rewritten. This read waits in the queue until that is
    // done.
    await settings.getAll();
    expect(readFileSync(settingsPath, "utf8")).not.toContain(secret);
  }
  expect(await openSettings().getAll()).toEqual([...otherLines, ["kuvo_webViewSessionCookie", ""]]);
});

test.skipIf(!existsSync("/dev/full"))("removes a secret from a full disk with the next successful write", async () => {
  const settings = openSettings();
  await settings.putAll([...otherLines, [...storedProfile("SecretOne")]]);
  // Writes through this link fail as on a full disk, while appending to the settings file itself
  // still works. The deletion is thus stored, but the old line stays.
  symlinkSync("/dev/full", `${settingsPath}.being-written`);
  await settings.remove("kuvo_ownDetails");
  await settings.getAll();
  expect(readFileSync(settingsPath, "utf8")).toContain("SecretOne");
  // Loading replays the deletion and so notes again that an old secret is in the file, which makes
  // the next write rewrite it.
  const reopenedSettings = openSettings();
  expect(await reopenedSettings.getAll()).toEqual(otherLines);
  await reopenedSettings.put("a", 1);
  await reopenedSettings.getAll();
  expect(readFileSync(settingsPath, "utf8")).not.toContain("SecretOne");
  expect(await openSettings().getAll()).toEqual([...otherLines, ["a", 1]]);
});

test("limits the size of the file when a long list is stored often", async () => {
  const settings = openSettings();
  await settings.putAll(Array.from({ length: 300 }, (_, n): [string, SettingValue] => [`setting ${n}`, n]));
  // Twelve lists would take 36 million characters. The sixth exceeds the limit of 16 million, and
  // the rewrite leaves about 3 million, so six more reach about 21 million at most.
  for (let i = 0; i < 12; i++) await settings.put("kuvo_targetsList", [`${i}`, "x".repeat(3_000_000)]);
  expect(statSync(settingsPath).size).toBeLessThan(24_000_000);
  expect(((await openSettings().get("kuvo_targetsList")) as string[])[0]).toBe("11");
});

test("rejects reads and writes while the file can't be used, and recovers afterwards", async () => {
  // A folder in place of the file makes loading fail. As no values are kept then, each later call
  // tries to load again.
  mkdirSync(settingsPath, { recursive: true });
  const settings = openSettings();
  await expect(settings.get("a")).rejects.toThrow();
  await expect(settings.put("a", 1)).rejects.toThrow();
  rmSync(settingsPath, { recursive: true });
  await settings.put("a", 2);
  expect(await openSettings().get("a")).toBe(2);
});

test("keeps the former value after a failed write", async () => {
  const settings = openSettings();
  await settings.put("a", 1);
  const fileContent = readFileSync(settingsPath);
  rmSync(settingsPath);
  mkdirSync(settingsPath);
  // Both appending and replacing fail here. The replacement uses a copy of the values, so those in
  // memory keep 1.
  await expect(settings.put("a", 2)).rejects.toThrow();
  expect(await settings.get("a")).toBe(1);
  rmSync(settingsPath, { recursive: true });
  writeFileSync(settingsPath, fileContent);
  // The failed append left the end of the file in doubt, so this write replaces the whole file
  // from memory.
  await settings.put("b", 2);
  expect(await openSettings().getAll()).toEqual([
    ["a", 1],
    ["b", 2],
  ]);
});
