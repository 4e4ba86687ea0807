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
