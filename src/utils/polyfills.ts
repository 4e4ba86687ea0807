/**
 * Adds a standard function that older browsers lack, e.g. on iPhones without updates. The app wouldn't start without
 * these functions.
 */
function addMissingFunction(target: object, name: string, implementation: (...parameters: never[]) => unknown) {
  if (!(name in target))
    Object.defineProperty(target, name, { value: implementation, configurable: true, writable: true });
}

addMissingFunction(Promise, "withResolvers", () => {
  let resolve: unknown;
  let reject: unknown;
  const newPromise = new Promise((done, fail) => {
    resolve = done;
    reject = fail;
  });
  return { promise: newPromise, resolve, reject };
});

addMissingFunction(URL, "canParse", (text: string, base?: string) => {
  try {
    return new URL(text, base) !== null;
  } catch {
    return false;
  }
});
addMissingFunction(URL, "parse", (text: string, base?: string) =>
  URL.canParse(text, base) ? new URL(text, base) : null,
);

addMissingFunction(Map, "groupBy", <K, T>(items: Iterable<T>, keyOf: (item: T) => K) => {
  const itemsByKey = new Map<K, T[]>();
  for (const item of items) {
    const key = keyOf(item);
    itemsByKey.set(key, [...(itemsByKey.get(key) ?? []), item]);
  }
  return itemsByKey;
});
addMissingFunction(Set.prototype, "symmetricDifference", function <T>(this: Set<T>, others: Set<T>) {
  return new Set([...this, ...others].filter((one) => !this.has(one) || !others.has(one)));
});

addMissingFunction(AbortSignal, "any", (signals: readonly AbortSignal[]) => {
  const controller = new AbortController();
  for (const signal of signals) {
    const abortAny = () => controller.abort(signal.reason);
    if (signal.aborted) abortAny();
    else signal.addEventListener("abort", abortAny, { once: true });
  }
  return controller.signal;
});

addMissingFunction(
  Element.prototype,
  "checkVisibility",
  function (this: Element, options: CheckVisibilityOptions = {}) {
    if (this.getClientRects().length === 0) return false;
    return !options.visibilityProperty || getComputedStyle(this).visibility === "visible";
  },
);
