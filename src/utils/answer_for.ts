/** What others see of a class. */
export type Members<T> = Pick<T, keyof T>;

/** Gives an object the members of its parts, so that nobody needs to know which of them does what. */
export function answerFor(whole: object, ...parts: readonly object[]) {
  for (const part of parts) {
    for (let level = part; level !== Object.prototype; level = Object.getPrototypeOf(level)) {
      for (const [name, { value }] of Object.entries(Object.getOwnPropertyDescriptors(level))) {
        if (name in whole || name.startsWith("_")) continue;
        const member =
          typeof value === "function"
            ? { value: value.bind(part), writable: true }
            : { get: () => Reflect.get(part, name), set: (next: unknown) => Reflect.set(part, name, next) };
        Object.defineProperty(whole, name, { ...member, configurable: true });
      }
    }
  }
}
