import { type FileHandle, open } from "node:fs/promises";
import { join } from "node:path";
import type { SettingsStore, SettingValue } from "../../src/platform/stores.ts";
import { errorText, log } from "../../src/utils/log.ts";
import type { HostContext } from "../context.ts";
import { makePrivateFolder, privateFile, readIfThere, replaceFile } from "../files/atomic.ts";

const storeName = "app_preferences";
const header = `${JSON.stringify({ version: 1, storeVersion: 1 })}\n`;
const logName = "PrefsDB";

interface Line {
  key?: unknown;
  store?: unknown;
  value?: unknown;
  deleted?: boolean;
}

function toLine(key: string, value: SettingValue | undefined): string {
  if (value === undefined) return `${JSON.stringify({ key, store: storeName, deleted: true })}\n`;
  // JSON.stringify knows no 64-bit integers.
  const text = typeof value === "bigint" ? String(value) : JSON.stringify(value);
  return `{"key":${JSON.stringify(key)},"store":"${storeName}","value":${text}}\n`;
}

const canBeStored = (value: unknown): value is SettingValue =>
  typeof value === "boolean" ||
  typeof value === "string" ||
  typeof value === "bigint" ||
  (typeof value === "number" && Number.isFinite(value)) ||
  (Array.isArray(value) && value.every((text) => typeof text === "string"));

/** One line's content; integers above 2^53 keep all their digits. */
function parseLine(line: string): Line {
  const parsed = JSON.parse(line) as Line;
  const big = typeof parsed.value === "number" && /"value":(-?\d{16,})\}$/.exec(line);
  if (big && !Number.isSafeInteger(parsed.value)) parsed.value = BigInt(big[1]!);
  return parsed;
}

interface Waiting {
  lines: string[];
  /** All of its lines or none must reach the disk, also when the process dies meanwhile. */
  whole: boolean;
  done(): void;
  fail(error: unknown): void;
}

/**
 * The settings database: one file, one JSON object a line, the last line of a key counts. Writes are appended in call
 * order; those that arrive together go to disk together.
 */
class SettingsFile implements SettingsStore {
  private readonly _folder: string;
  private readonly _path: string;
  private _opened: Promise<FileHandle> | undefined;
  private _values = new Map<string, unknown>();
  private _lines = 0;
  private _waiting: Waiting[] = [];
  private _flushing = false;

  constructor(folder: string) {
    this._folder = join(folder, "documents", "database");
    this._path = join(this._folder, "zendra_kuvo_preferences.db");
  }

  async get(key: string) {
    await this._open();
    return this._values.get(key);
  }

  async all(): Promise<[string, unknown][]> {
    await this._open();
    return [...this._values];
  }

  put(key: string, value: SettingValue) {
    return this.putAll([[key, value]]);
  }

  async remove(key: string) {
    await this._open();
    if (!this._values.delete(key)) return;
    await this._append([toLine(key, undefined)], false);
  }

  async putAll(entries: [string, SettingValue][]) {
    const lines = entries.map(([key, value]) => {
      if (typeof key !== "string") throw new Error("A key must be a text");
      if (!canBeStored(value)) throw new Error("The value is of a kind that can't be stored");
      return toLine(key, value);
    });
    await this._open();
    for (const [key, value] of entries) this._values.set(key, value);
    await this._append(lines, lines.length > 1);
  }

  private _open(): Promise<FileHandle> {
    if (!this._opened) {
      this._opened = this._read();
      this._opened.catch((error) => {
        log(`CRITICAL: Failed to initialize preferences database: ${errorText(error)}`, logName);
        this._opened = undefined;
      });
    }
    return this._opened;
  }

  private async _read(): Promise<FileHandle> {
    makePrivateFolder(this._folder);
    const bytes = await readIfThere(this._path);
    const values = new Map<string, unknown>();
    let lines = 0;
    let damaged = 0;
    const text = bytes ? Buffer.from(bytes).toString("utf8") : "";
    for (const line of text.split("\n")) {
      if (line === "") continue;
      lines++;
      try {
        const { key, store, value, deleted } = parseLine(line);
        if (typeof key !== "string" || store !== storeName) continue;
        if (deleted) values.delete(key);
        else values.set(key, value);
      } catch {
        damaged++;
      }
    }
    this._values = values;
    this._lines = lines;
    if (damaged > 0) log(`${damaged} unreadable line(s) in the settings file were dropped`, logName);
    // A line cut short by a crash must not swallow the next one.
    if (!bytes || damaged > 0) await this._rewrite(bytes && damaged > 0 ? text : undefined);
    log(`Preferences database initialized at ${this._path}`, logName);
    return open(this._path, "a", privateFile);
  }

  private async _rewrite(before?: string) {
    if (before !== undefined) await replaceFile(`${this._path}.damaged`, before);
    const current = [...this._values].map(([key, value]) => toLine(key, value as SettingValue));
    await replaceFile(this._path, header + current.join(""));
    this._lines = current.length + 1;
  }

  private _append(lines: string[], whole: boolean): Promise<void> {
    return new Promise((done, fail) => {
      this._waiting.push({ lines, whole, done, fail });
      if (this._flushing) return;
      this._flushing = true;
      queueMicrotask(() => void this._flush());
    });
  }

  private async _flush() {
    while (this._waiting.length > 0) {
      const batch = this._waiting;
      this._waiting = [];
      try {
        const file = await this._open();
        if (batch.some((one) => one.whole)) {
          await this._compact(file);
        } else {
          const lines = batch.flatMap((one) => one.lines);
          await file.appendFile(lines.join(""));
          this._lines += lines.length;
          const obsolete = this._lines - 1 - this._values.size;
          if (obsolete > 5 && obsolete > this._lines / 5) await this._compact(file);
        }
        for (const one of batch) one.done();
      } catch (error) {
        // What is in memory may not be on disk: the next operation reads the file anew.
        this._opened = undefined;
        for (const one of batch) one.fail(error);
      }
    }
    this._flushing = false;
  }

  private async _compact(file: FileHandle) {
    await this._rewrite();
    await file.close();
    this._opened = open(this._path, "a", privateFile);
    await this._opened;
  }
}

export const createSettings = (context: HostContext): SettingsStore => new SettingsFile(context.folder);
