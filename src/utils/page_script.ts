/**
 * A function as a script for a web page. Its own text is taken, so that it is typed, checked and tested like all other
 * code and needs no build of its own; so it may use nothing from outside itself but what a page has, and its arguments.
 */
export function pageScript<A extends unknown[]>(script: (...args: A) => void, ...args: A): string {
  return `(${script})(${args.map((one) => JSON.stringify(one)).join(", ")});`;
}
