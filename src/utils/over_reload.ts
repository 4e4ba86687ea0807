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

/** Players or factions for whom something is under way: should the page end before it is done, the next one goes on. */
export function idsOverReload(key: string) {
  const kept = overReload<readonly string[]>(key);
  const left = () => kept.get() ?? [];
  async function until<T>(ids: readonly string[], work: () => Promise<T>, cancelled?: AbortSignal): Promise<T> {
    const others = () => left().filter((id) => !ids.includes(id));
    const forget = () => kept.set(others());
    kept.set([...others(), ...ids]);
    cancelled?.addEventListener("abort", forget);
    return work().finally(forget);
  }
  return { left, until, forget: () => kept.set(null) };
}
