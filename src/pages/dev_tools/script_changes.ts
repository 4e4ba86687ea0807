/** The rule by which a script seems to be here; the store alone decides whether it is. */
export const matchRuleOf = (matches: readonly string[], url: string): string =>
  matches.find((pattern) => pattern === "*" || url.includes(pattern.replaceAll("*", ""))) ?? "Unknown";

export interface ScriptChanges {
  /** New ones, and those with another source. */
  changed: number;
  removed: number;
}

/** Of the sources of a page's scripts, by their names. */
export function changesBetween(before: ReadonlyMap<string, string>, after: ReadonlyMap<string, string>): ScriptChanges {
  return {
    changed: [...after].filter(([name, source]) => before.get(name) !== source).length,
    removed: [...before.keys()].filter((name) => !after.has(name)).length,
  };
}
