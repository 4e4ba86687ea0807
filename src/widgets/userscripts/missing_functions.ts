import { createGmFunctions } from "../webviews/page_scripts/gm_functions.ts";

/** Names of all functions that the app offers to userscripts, such as "GM_getValue" and "GM.getValue". */
const offeredFunctionNames = (() => {
  const functions = createGmFunctions(() => {
    throw new Error("Only the names are used");
  }, "");
  return new Set([...Object.keys(functions), ...Object.keys(functions.GM).map((name) => `GM.${name}`)]);
})();

const commentOrStringPattern = /\/\*[\s\S]*?\*\/|\/\/.*|"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'/g;
/** Matches the name of a function with what shows how the script uses the name. */
const functionNamePattern = /(\btypeof[\s(]+|\b(?:function|var|let|const)\s+|\.)?\b(GM[_.]\w+)(\s*\()?/g;

/**
 * Returns the names of the functions that a userscript uses, but that the app doesn't offer. Leaves out functions that
 * the script defines itself or whose presence it checks.
 */
export function findMissingFunctions(source: string): string[] {
  const usedNames = new Set<string>();
  const checkedOrDefinedNames = new Set<string>();
  for (const [, prefix, name = "", call] of source
    .replace(commentOrStringPattern, "''")
    .matchAll(functionNamePattern)) {
    if (offeredFunctionNames.has(name)) continue;
    // A missing "GM_..." stops the script wherever it is read, a missing "GM...." only where it is called.
    const isUse = prefix === undefined && (call !== undefined || name.startsWith("GM_"));
    (isUse ? usedNames : checkedOrDefinedNames).add(name);
  }
  return [...usedNames].filter((name) => !checkedOrDefinedNames.has(name));
}
