/** The public members of a class, as a type that other classes can implement. */
export type PublicMembers<T> = Pick<T, keyof T>;

/**
 * Defines the public members of `parts` on `target`, so that callers can use one object for all of them. Methods stay
 * bound to their own part.
 */
export function delegateMembers(target: object, ...parts: readonly object[]) {
  for (const part of parts) {
    for (let prototype = part; prototype !== Object.prototype; prototype = Object.getPrototypeOf(prototype)) {
      for (const [name, { value }] of Object.entries(Object.getOwnPropertyDescriptors(prototype))) {
        if (name in target || name.startsWith("_")) continue;
        const member =
          typeof value === "function"
            ? { value: value.bind(part), writable: true }
            : { get: () => Reflect.get(part, name), set: (next: unknown) => Reflect.set(part, name, next) };
        Object.defineProperty(target, name, { ...member, configurable: true });
      }
    }
  }
}
