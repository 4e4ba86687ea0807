/** What is still known when the page has loaded anew, in the same tab of the player's browser. */
export function overReload<T>(key: string) {
  // Background work has no tab.
  const store = globalThis.sessionStorage as Storage | undefined;
  return {
    get(): T | null {
      const text = store?.getItem(key);
      return text ? JSON.parse(text) : null;
    },
    set: (value: T) => store?.setItem(key, JSON.stringify(value)),
  };
}
