/** What is still known when the page has loaded anew, in the same tab of the player's browser. */
export function overReload<T>(key: string) {
  // Background work has no tab.
  const store = () => globalThis.sessionStorage as Storage | undefined;
  const get = (): T | null => JSON.parse(store()?.getItem(key) ?? "null");
  const set = (value: T | null) =>
    value === null ? store()?.removeItem(key) : store()?.setItem(key, JSON.stringify(value));
  /** Read once. */
  const take = () => {
    const value = get();
    set(null);
    return value;
  };
  return { get, set, take };
}
