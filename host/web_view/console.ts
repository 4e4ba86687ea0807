import type { PageEvent } from "./page.ts";
import type { EventOf, Session } from "./protocol.ts";

type Value = EventOf<"Runtime.consoleAPICalled">["args"][number];
type Level = Extract<PageEvent, { is: "console" }>["level"];

const mostLetters = 10_000;
/** Maximum number of lines and of characters that wait to be sent. The oldest lines are dropped first. */
const mostWaiting = 5000;
const mostWaitingLetters = 2_000_000;
const gatherMs = 30;
/** Pause after each sent line, so that a page which logs without end doesn't keep the client busy. */
const restMs = 0.25;
/** Number of logged objects after which they are released. Until then they stay in the page's memory. */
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

/** Sends everything that a page writes to its console to the client. */
export function readConsole(session: Session, tell: (news: PageEvent) => void) {
  let objects = 0;
  let waiting: { level: Level; text: string }[] = [];
  let letters = 0;
  let isTimed = false;
  const send = () => {
    const lines = waiting;
    waiting = [];
    letters = 0;
    for (const line of lines) tell({ is: "console", ...line });
    isTimed = lines.length > 0;
    if (isTimed) setTimeout(send, Math.max(gatherMs, lines.length * restMs));
  };
  const write = (level: Level, whole: string) => {
    const text = whole.slice(0, mostLetters);
    waiting.push({ level, text });
    letters += text.length;
    while (waiting.length > mostWaiting || letters > mostWaitingLetters) letters -= waiting.shift()!.text.length;
    if (isTimed) return;
    isTimed = true;
    setTimeout(send, gatherMs);
  };
  const letGo = (values: readonly (Value | undefined)[]) => {
    objects += values.filter((value) => value?.objectId).length;
    if (objects < mostObjects) return;
    objects = 0;
    session.post("Runtime.releaseObjectGroup", { objectGroup: "console" });
  };
  session.on("Runtime.consoleAPICalled", ({ type, args }) => {
    write(levels[type] ?? "log", args.map(textOf).join(" "));
    letGo(args);
  });
  session.on("Runtime.exceptionThrown", ({ exceptionDetails: { exception, text } }) => {
    write("error", exception?.description ?? text);
    letGo([exception]);
  });
  session.on("Log.entryAdded", ({ entry: { level, text, url } }) => {
    // Skips the engine's advice for web developers.
    if (level === "verbose") return;
    write(level === "warning" ? "warn" : level === "error" ? "error" : "log", url ? `${text} (${url})` : text);
  });
}
