/**
 * Returns the URL pattern by which a userscript probably runs on the page, or "Unknown". For display only:
 * `UserScriptsProvider` decides which scripts run.
 */
export const guessMatchingPatternForDisplay = (patterns: readonly string[], url: string): string =>
  patterns.find((pattern) => pattern === "*" || url.includes(pattern.replaceAll("*", ""))) ?? "Unknown";

export interface ChangedUserScriptCounts {
  /** Number of scripts that are new or have changed source code. */
  addedOrChangedScriptCount: number;
  removedScriptCount: number;
}

/** Compares two sets of userscripts. The maps contain the source code by script name. */
export function countChangedUserScripts(
  before: ReadonlyMap<string, string>,
  after: ReadonlyMap<string, string>,
): ChangedUserScriptCounts {
  return {
    addedOrChangedScriptCount: [...after].filter(([name, source]) => before.get(name) !== source).length,
    removedScriptCount: [...before.keys()].filter((name) => !after.has(name)).length,
  };
}
