/**
 * Adds a standard function that older browsers lack, e.g. on iPhones without updates. The app wouldn't start without
 * these functions.
 */
function add(to: object, name: string, make: (...parameters: never[]) => unknown) {
  if (!(name in to)) Object.defineProperty(to, name, { value: make, configurable: true, writable: true });
}

add(Promise, "withResolvers", () => {
  let resolve: unknown;
  let reject: unknown;
  const newPromise = new Promise((done, fail) => {
    resolve = done;
    reject = fail;
  });
  return { promise: newPromise, resolve, reject };
});

add(URL, "canParse", (text: string, base?: string) => {
  try {
    return new URL(text, base) !== null;
  } catch {
    return false;
  }
});
add(URL, "parse", (text: string, base?: string) => (URL.canParse(text, base) ? new URL(text, base) : null));

add(Map, "groupBy", <K, T>(items: Iterable<T>, keyOf: (item: T) => K) => {
  const itemsByKey = new Map<K, T[]>();
  for (const item of items) {
    const key = keyOf(item);
    itemsByKey.set(key, [...(itemsByKey.get(key) ?? []), item]);
  }
  return itemsByKey;
});
add(Set.prototype, "symmetricDifference", function <T>(this: Set<T>, others: Set<T>) {
  return new Set([...this, ...others].filter((one) => !this.has(one) || !others.has(one)));
});

add(AbortSignal, "any", (signals: readonly AbortSignal[]) => {
  const controller = new AbortController();
  for (const signal of signals) {
    const abortAny = () => controller.abort(signal.reason);
    if (signal.aborted) abortAny();
    else signal.addEventListener("abort", abortAny, { once: true });
  }
  return controller.signal;
});

add(Element.prototype, "checkVisibility", function (this: Element, options: CheckVisibilityOptions = {}) {
  if (this.getClientRects().length === 0) return false;
  return !options.visibilityProperty || getComputedStyle(this).visibility === "visible";
});
