import { Allowance } from "../../src/utils/allowance.ts";
import type { PageNews } from "./page.ts";
import type { EventOf, Session } from "./protocol.ts";

type Value = EventOf<"Runtime.consoleAPICalled">["args"][number];
type Level = Extract<PageNews, { is: "console" }>["level"];

const mostLetters = 10_000;
/** Written objects stay in the page's memory until they are let go. */
const mostObjects = 100;

const levels: Record<string, Level> = {
  error: "error",
  assert: "error",
  warning: "warn",
  debug: "debug",
  info: "info",
};

function textOf({ type, value, description, preview }: Value): string {
  if (type === "string") return value as string;
  if (!preview?.properties || (preview.subtype && preview.subtype !== "array")) return description ?? String(value);
  const parts = preview.properties.map(({ name, value: part, type: kind }) => {
    const text = kind === "string" ? JSON.stringify(part) : (part ?? kind);
    return preview.subtype === "array" ? text : `${name}: ${text}`;
  });
  const list = parts.join(", ") + (preview.overflow ? ", …" : "");
  return preview.subtype === "array" ? `[${list}]` : `{${list}}`;
}

/** Everything that a page's console would show. */
export function readConsole(session: Session, tell: (news: PageNews) => void) {
  // What a page writes beyond that nobody could read.
  const lines = new Allowance(200, 100);
  let objects = 0;
  const write = (level: Level, text: string) => {
    if (lines.take()) tell({ is: "console", level, text: text.slice(0, mostLetters) });
  };
  session.on("Runtime.consoleAPICalled", ({ type, args }) => {
    write(levels[type] ?? "log", args.map(textOf).join(" "));
    objects += args.filter(({ objectId }) => objectId).length;
    if (objects < mostObjects) return;
    objects = 0;
    session.post("Runtime.releaseObjectGroup", { objectGroup: "console" });
  });
  session.on("Runtime.exceptionThrown", ({ exceptionDetails: { exception, text } }) => {
    write("error", exception?.description ?? text);
  });
  session.on("Log.entryAdded", ({ entry: { level, text, url } }) => {
    write(level === "warning" ? "warn" : level === "error" ? "error" : "log", url ? `${text} (${url})` : text);
  });
}
