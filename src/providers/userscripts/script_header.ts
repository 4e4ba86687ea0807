/** The metadata in the comment block at the top of a userscript. */
export interface ScriptHeader {
  name: string | null;
  version: string | null;
  /** Patterns of web pages on which the script runs; ["*"] if the header has none. */
  matches: string[];
  /** Further patterns of web pages on which the script runs, in the older "@include" syntax. */
  includes: string[];
  /** Patterns of web pages on which the script must not run, even if other patterns match. */
  excludes: string[];
  grants: string[];
  requires: string[];
  /** Value of "@run-at", e.g. "document-start" or "document-end". */
  injectionTime: string;
  downloadURL: string | null;
  /** The source code of the script, including the header. */
  source: string;
}

const headerRegex = /((?:^|\n)\s*\/\/\x20==UserScript==)([\s\S]*?\n)\s*\/\/\x20==\/UserScript==|$/;
const headerRowRegex = /^(?:^|\n)\s*\/\/\x20(@\S+)(.*)$/gm;

export function parseHeader(source: string): ScriptHeader {
  const header = headerRegex.exec(source)?.[0];
  if (!header) throw new Error("No header found in userscript.");
  const keys = ["@match", "@include", "@exclude", "@grant", "@require"];
  const lists: Record<string, string[]> = Object.fromEntries(keys.map((key) => [key, []]));
  const values = new Map<string, string>();
  for (const [, name, text] of header.matchAll(headerRowRegex)) {
    const key = name!.toLowerCase();
    const value = text!.trim();
    if (Object.hasOwn(lists, key)) lists[key]!.push(value);
    else values.set(key, value);
  }
  return {
    name: values.get("@name") ?? null,
    version: values.get("@version") ?? null,
    matches: lists["@match"]!.length > 0 ? lists["@match"]! : ["*"],
    includes: lists["@include"]!.filter((pattern) => pattern !== ""),
    excludes: lists["@exclude"]!.filter((pattern) => pattern !== ""),
    grants: lists["@grant"]!,
    requires: lists["@require"]!,
    injectionTime: values.get("@run-at") ?? "document-end",
    downloadURL: values.get("@downloadurl") ?? null,
    source,
  };
}

/** Parses the header of a script. Returns undefined if there is none. */
export function tryParseHeader(source: string): ScriptHeader | undefined {
  try {
    return parseHeader(source);
  } catch {
    return undefined;
  }
}
