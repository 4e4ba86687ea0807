/**
 * Returns the rule by which a userscript probably matches the URL. For display only: `UserScriptsProvider` decides
 * which scripts run.
 */
export const findMatchingUrlPattern = (matches: readonly string[], url: string): string =>
  matches.find((pattern) => pattern === "*" || url.includes(pattern.replaceAll("*", ""))) ?? "Unknown";

export interface ScriptChanges {
  /** Number of new scripts and scripts with changed source code. */
  changedCount: number;
  removedCount: number;
}

/** Compares two sets of userscripts. The maps contain the source code by script name. */
export function compareScripts(before: ReadonlyMap<string, string>, after: ReadonlyMap<string, string>): ScriptChanges {
  return {
    changedCount: [...after].filter(([name, source]) => before.get(name) !== source).length,
    removedCount: [...before.keys()].filter((name) => !after.has(name)).length,
  };
}
