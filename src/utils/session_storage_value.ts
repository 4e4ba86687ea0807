/** Returns access to a JSON value in the browser's `sessionStorage`, where it survives a reload of the client. */
export const createSessionStorageValue = <T>(key: string) =>
  createBrowserStorageValue<T>(key, () => globalThis.sessionStorage);
/** Returns access to a JSON value in the browser's `localStorage`, where it also survives the end of the client. */
export const createLocalStorageValue = <T>(key: string) =>
  createBrowserStorageValue<T>(key, () => globalThis.localStorage);

/** `getStorage` returns undefined on the host, where background work has no browser storage. */
function createBrowserStorageValue<T>(key: string, getStorage: () => Storage | undefined) {
  const get = (): T | null => JSON.parse(getStorage()?.getItem(key) ?? "null");
  const set = (value: T | null) =>
    value === null ? getStorage()?.removeItem(key) : getStorage()?.setItem(key, JSON.stringify(value));
  /** Returns the value and removes it. */
  const take = () => {
    const storedValue = get();
    set(null);
    return storedValue;
  };
  return { get, set, take };
}

/**
 * Creates a list of ids of players or factions in the browser's `sessionStorage`. `keepUntilDone` stores ids while they
 * are being processed. After a reload during that time, the caller finds them in `getAll` and can process them again.
 */
export function createPendingIdsStore(key: string) {
  const storedIds = createSessionStorageValue<readonly string[]>(key);
  const getAll = () => storedIds.get() ?? [];
  async function keepUntilDone<T>(
    ids: readonly string[],
    work: () => Promise<T>,
    cancelSignal?: AbortSignal,
  ): Promise<T> {
    const getOtherIds = () => getAll().filter((id) => !ids.includes(id));
    const removeIds = () => storedIds.set(getOtherIds());
    storedIds.set([...getOtherIds(), ...ids]);
    cancelSignal?.addEventListener("abort", removeIds);
    return work().finally(removeIds);
  }
  return { getAll, keepUntilDone, clear: () => storedIds.set(null) };
}
