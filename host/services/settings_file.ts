import { join } from "node:path";
import type { SettingsStore, SettingValue } from "../../src/platform/stores.ts";
import { secretSettingKeys } from "../../src/services/prefs_table.ts";
import { errorText, log } from "../../src/utils/log.ts";
import type { HostContext } from "../context.ts";
import {
  appendToFile,
  makePrivateFolder,
  readFileBytesIfExists,
  replaceFileOrRetryLater,
  replaceFileOrThrow,
} from "../files/atomic_files.ts";
import { reportCopyOfDamagedFile } from "../files/storage_state.ts";

/** Store name in each line of the file. Lines of other stores are ignored. */
const settingsStoreName = "app_preferences";
/**
 * Maximum number of characters that are added before the file is rewritten. Long lists are stored as a whole each time,
 * so a few outdated lines can take up hundreds of megabytes.
 */
const maxAppendedLength = 16_000_000;
const fileHeader = `${JSON.stringify({ version: 1, storeVersion: 1 })}\n`;
const logAboutSettingsFile = (text: string) => log(text, "PrefsDB");

/** A changed setting. Undefined: the key is removed. */
type SettingChange = [key: string, value: SettingValue | undefined];
type SettingValues = Map<string, unknown>;

function formatLine([key, value]: readonly [string, unknown]): string {
  if (value === undefined) return `${JSON.stringify({ key, store: settingsStoreName, deleted: true })}\n`;
  // Formats 64-bit integers separately, as JSON.stringify doesn't support them.
  const text = typeof value === "bigint" ? String(value) : JSON.stringify(value);
  return `{"key":${JSON.stringify(key)},"store":"${settingsStoreName}","value":${text}}\n`;
}

/** All lines of a batch but the last carry `more`; an incomplete batch is ignored. */
const formatChangeBatchAsLines = (changes: SettingChange[]): string[] =>
  changes.map((change, index) =>
    index < changes.length - 1 ? `{"more":true,${formatLine(change).slice(1)}` : formatLine(change),
  );

const canBeStored = (value: unknown): value is SettingValue =>
  typeof value === "boolean" ||
  typeof value === "string" ||
  typeof value === "bigint" ||
  (typeof value === "number" && Number.isFinite(value)) ||
  (Array.isArray(value) && value.every((text) => typeof text === "string"));

/**
 * Applies the changes. Returns true if a former value was secret or has been deleted, and must therefore disappear from
 * the file.
 */
function applyChangesReportingOldSecret(values: SettingValues, changes: Iterable<readonly [string, unknown]>): boolean {
  let hasOldSecret = false;
  for (const [key, value] of changes) {
    const formerValue = values.get(key);
    const isSecret = value === undefined || (secretSettingKeys.has(key) && value !== formerValue);
    hasOldSecret ||=
      isSecret && (typeof formerValue === "string" || Array.isArray(formerValue)) && formerValue.length > 0;
    if (value === undefined) values.delete(key);
    else values.set(key, value);
  }
  return hasOldSecret;
}

/**
 * Returns the change in this line, or undefined for the header. Integers above 2^53 become a bigint, to keep all
 * digits.
 */
function parseLine(line: string): { change: [string, unknown]; more: boolean } | undefined {
  const { key, store, value, deleted, more } = JSON.parse(line) as Record<string, unknown>;
  if (typeof key !== "string" || store !== settingsStoreName) return undefined;
  const digits = Number.isInteger(value) && !Number.isSafeInteger(value) && /"value":(-?\d+)\}$/.exec(line)?.[1];
  return { change: [key, deleted ? undefined : digits ? BigInt(digits) : value], more: more === true };
}

/** A call that waits until all earlier calls are done. */
interface QueuedReadOrWrite {
  /** Empty: the call only reads. */
  changes: SettingChange[];
  resolve(values: SettingValues): void;
  reject(error: unknown): void;
}

/**
 * The settings database: a file with one JSON object per line, of which the last one for a key counts. Calls take
 * effect in order. Consecutive writes are stored together. The values in memory always match the file.
 */
class AppSettingsFile implements SettingsStore {
  private readonly _folder: string;
  private readonly _path: string;
  private _values: SettingValues | undefined;
  private _lineCount = 0;
  /** Number of characters added since the file was rewritten, or its whole length if an earlier run wrote it. */
  private _appendedLength = 0;
  /** Whether the end of the file may be damaged. The next write then replaces the file. */
  private _mayFileEndBeDamaged = false;
  /** Whether an outdated line contains a secret or deleted value. */
  private _hasOldSecret = false;
  private _queuedReadAndWriteCalls: QueuedReadOrWrite[] = [];
  private _isQueueRunning = false;

  constructor(folder: string) {
    this._folder = join(folder, "documents", "database");
    this._path = join(this._folder, "zendra_kuvo_preferences.db");
  }

  get(key: string) {
    return this._enqueueReadOrWrite([], (values) => values.get(key));
  }
  getAll(): Promise<[string, unknown][]> {
    return this._enqueueReadOrWrite([], (values) => [...values]);
  }
  put(key: string, value: SettingValue) {
    return this.putAll([[key, value]]);
  }
  remove(key: string) {
    return this._enqueueReadOrWrite([[key, undefined]], () => undefined);
  }
  async putAll(entries: [string, SettingValue][]) {
    for (const [key, value] of entries) {
      if (typeof key !== "string") throw new Error("A key must be a text");
      if (!canBeStored(value)) throw new Error("The value is of a kind that can't be stored");
    }
    await this._enqueueReadOrWrite(entries, () => undefined);
  }

  private _enqueueReadOrWrite<R>(changes: SettingChange[], getResult: (values: SettingValues) => R): Promise<R> {
    return new Promise((resolve, reject) => {
      this._queuedReadAndWriteCalls.push({ changes, resolve: (values) => resolve(getResult(values)), reject });
      if (this._isQueueRunning) return;
      this._isQueueRunning = true;
      queueMicrotask(() => void this._runQueuedReadsAndWrites());
    });
  }

  private async _runQueuedReadsAndWrites() {
    while (this._queuedReadAndWriteCalls.length > 0) {
      const isReadCall = this._queuedReadAndWriteCalls[0]?.changes.length === 0;
      const endIndex = this._queuedReadAndWriteCalls.findIndex(({ changes }) => (changes.length === 0) !== isReadCall);
      const calls = this._queuedReadAndWriteCalls.splice(
        0,
        endIndex < 0 ? this._queuedReadAndWriteCalls.length : endIndex,
      );
      try {
        this._values ??= await this._loadValues();
        if (!isReadCall) await this._writeChanges(this._values, calls);
        for (const call of calls) call.resolve(this._values);
        if (!isReadCall) await this._compactFileIfNeeded(this._values);
      } catch (error) {
        for (const call of calls) call.reject(error);
      }
    }
    this._isQueueRunning = false;
  }

  private async _loadValues(): Promise<SettingValues> {
    try {
      makePrivateFolder(this._folder);
      const bytes = await readFileBytesIfExists(this._path);
      const lines = Buffer.from(bytes ?? [])
        .toString("utf8")
        .split("\n");
      const values: SettingValues = new Map();
      /** Changes of a batch whose last line hasn't been read yet. */
      const incompleteBatch: [string, unknown][] = [];
      const unreadableLines = lines.filter((line) => {
        try {
          const parsedLine = line && parseLine(line);
          if (!parsedLine) return false;
          incompleteBatch.push(parsedLine.change);
          if (!parsedLine.more && applyChangesReportingOldSecret(values, incompleteBatch.splice(0)))
            this._hasOldSecret = true;
          return false;
        } catch {
          return true;
        }
      });
      // Copies a damaged file for repair, unless only the last line is unreadable: that one was being written when the
      // process ended. A file with a single line is copied too, as a power cut may leave nothing but zero bytes.
      if (unreadableLines.length > 0)
        logAboutSettingsFile(`Dropped ${unreadableLines.length} unreadable line(s) of the settings file`);
      if (unreadableLines.some((line) => line !== lines.at(-1) || lines.length === 1)) {
        await replaceFileOrRetryLater(`${this._path}.damaged`, bytes!);
        reportCopyOfDamagedFile(`${this._path}.damaged`);
      }
      this._lineCount = lines.length - 1;
      this._appendedLength = bytes?.length ?? 0;
      this._mayFileEndBeDamaged =
        unreadableLines.length > 0 || incompleteBatch.length > 0 || lines.at(-1) !== "" || lines.length === 1;
      // Doesn't rewrite an existing file on opening. A command-line tool may open the file while the host is running,
      // and the host would then append its next line to the replaced file.
      if (!bytes) await this._compactFileIfNeeded(values);
      logAboutSettingsFile(`Preferences database initialized at ${this._path}`);
      return values;
    } catch (error) {
      logAboutSettingsFile(`CRITICAL: Failed to initialize preferences database: ${errorText(error)}`);
      throw error;
    }
  }

  private async _writeChanges(values: SettingValues, calls: QueuedReadOrWrite[]) {
    const changes = calls.flatMap((work) => work.changes);
    // Appends to the file if possible. That needs hardly any disk space, and deletions take effect at once.
    if (!this._mayFileEndBeDamaged && (await this._appendChanges(calls))) {
      if (applyChangesReportingOldSecret(values, changes)) this._hasOldSecret = true;
      return;
    }
    const newValues = new Map(values);
    applyChangesReportingOldSecret(newValues, changes);
    await this._rewriteFile(newValues, replaceFileOrRetryLater);
    applyChangesReportingOldSecret(values, changes);
  }

  /** Appends the changes. Returns false on failure, when a part may have been written. */
  private async _appendChanges(calls: QueuedReadOrWrite[]): Promise<boolean> {
    try {
      const lines = calls.flatMap(({ changes }) => formatChangeBatchAsLines(changes));
      const text = lines.join("");
      await appendToFile(this._path, text);
      this._lineCount += lines.length;
      this._appendedLength += text.length;
      return true;
    } catch {
      this._mayFileEndBeDamaged = true;
      return false;
    }
  }

  /**
   * Rewrites the file if it contains too many outdated lines or an old secret. On a full disk, the file stays as it is
   * until the next write.
   */
  private async _compactFileIfNeeded(values: SettingValues) {
    const outdatedLineCount = this._lineCount - 1 - values.size;
    const hasGrownTooMuch = outdatedLineCount > 0 && this._appendedLength > maxAppendedLength;
    const isRewriteNeeded = this._mayFileEndBeDamaged || this._hasOldSecret || hasGrownTooMuch;
    if (!isRewriteNeeded && (outdatedLineCount <= 5 || outdatedLineCount * 5 <= this._lineCount)) return;
    try {
      await this._rewriteFile(values, replaceFileOrThrow);
    } catch (error) {
      logAboutSettingsFile(`The settings file can't be rewritten: ${errorText(error)}`);
    }
  }

  private async _rewriteFile(values: SettingValues, write: typeof replaceFileOrRetryLater) {
    await write(this._path, fileHeader + [...values].map(formatLine).join(""));
    this._lineCount = values.size + 1;
    this._appendedLength = 0;
    this._mayFileEndBeDamaged = false;
    this._hasOldSecret = false;
  }
}

export const createSettingsStore = ({ folder }: Pick<HostContext, "folder">): SettingsStore =>
  new AppSettingsFile(folder);
