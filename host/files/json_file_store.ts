import { readFileBytesIfExists, replaceFileOrRetryLater } from "./atomic_files.ts";
import { reportCopyOfDamagedFile } from "./storage_state.ts";

/**
 * A small map that is stored in one JSON file. Changes apply at once in memory and in call order. Those made while the
 * file is being written are stored together by the next write. A change resolves when it is stored.
 */
export class JsonFileStore<T> {
  private readonly _path: string;
  private _valuesPromise: Promise<Map<string, T>> | undefined;
  private _lastWrite: Promise<unknown> = Promise.resolve();
  private _nextWrite: Promise<void> | undefined;

  constructor(path: string) {
    this._path = path;
  }

  async readValues(): Promise<ReadonlyMap<string, T>> {
    return this._getOrLoadValues();
  }

  async updateValues<R>(edit: (values: Map<string, T>) => R): Promise<R> {
    const values = await this._getOrLoadValues();
    const result = edit(values);
    await this._save(values);
    return result;
  }

  private _getOrLoadValues() {
    this._valuesPromise ??= (async () => {
      const bytes = await readFileBytesIfExists(this._path);
      if (!bytes) return new Map<string, T>();
      try {
        return new Map(Object.entries(JSON.parse(Buffer.from(bytes).toString("utf8")) as Record<string, T>));
      } catch {
        // Keeps the damaged file for repair, so that the app can start. The error isn't logged, as it would quote the
        // content.
        await replaceFileOrRetryLater(`${this._path}.damaged`, bytes);
        reportCopyOfDamagedFile(`${this._path}.damaged`);
        return new Map<string, T>();
      }
    })();
    this._valuesPromise.catch(() => {
      this._valuesPromise = undefined;
    });
    return this._valuesPromise;
  }

  private _save(values: Map<string, T>): Promise<void> {
    this._nextWrite ??= this._lastWrite.then(() => {
      this._nextWrite = undefined;
      return replaceFileOrRetryLater(this._path, JSON.stringify(Object.fromEntries(values)));
    });
    this._lastWrite = this._nextWrite.catch(() => undefined);
    return this._nextWrite;
  }
}
