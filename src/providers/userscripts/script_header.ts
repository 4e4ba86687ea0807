/** What a script says of itself in the comment block at its top. */
export interface ScriptHeader {
  name: string | null;
  version: string | null;
  /** ["*"] when it names none. */
  matches: string[];
  /** Where it runs, too, in the older way to write it. */
  includes: string[];
  /** Where it must not run, whatever else matches. */
  excludes: string[];
  grants: string[];
  requires: string[];
  injectionTime: string;
  downloadURL: string | null;
  /** The whole text. */
  source: string;
}

const block = /((?:^|\n)\s*\/\/\x20==UserScript==)([\s\S]*?\n)\s*\/\/\x20==\/UserScript==|$/;
const row = /^(?:^|\n)\s*\/\/\x20(@\S+)(.*)$/gm;

export function parseHeader(source: string): ScriptHeader {
  const header = block.exec(source)?.[0];
  if (!header) throw new Error("No header found in userscript.");
  const keys = ["@match", "@include", "@exclude", "@grant", "@require"];
  const lists: Record<string, string[]> = Object.fromEntries(keys.map((key) => [key, []]));
  const values = new Map<string, string>();
  for (const [, name, text] of header.matchAll(row)) {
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

/** The same for scripts that may have none. */
export function tryParseHeader(source: string): ScriptHeader | undefined {
  try {
    return parseHeader(source);
  } catch {
    return undefined;
  }
}
