/** The public members of a class, as a type that other classes can implement. */
export type PublicMembers<T> = Pick<T, keyof T>;

/**
 * Defines the public members of `parts` on `whole`, so that callers can use one object for all of them. Methods stay
 * bound to their own part.
 */
export function delegateMembers(whole: object, ...parts: readonly object[]) {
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
