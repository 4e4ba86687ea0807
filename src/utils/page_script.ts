/**
 * Returns a function's source text as a script for a web page, with its arguments. The function may use only its
 * arguments and the globals of a web page, no other code of the app.
 */
export function createPageScript<A extends unknown[]>(script: (...args: A) => void, ...args: A): string {
  return `(${script})(${args.map((one) => JSON.stringify(one)).join(", ")});`;
}
