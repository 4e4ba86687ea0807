import type { PageEvent } from "./page_events.ts";
import type { EventParams, ProtocolSession } from "./protocol.ts";

type ConsoleValue = EventParams<"Runtime.consoleAPICalled">["args"][number];
type ConsoleLevel = Extract<PageEvent, { is: "console" }>["level"];

const maxLineLength = 10_000;
/** Maximum number of lines and of characters that wait to be sent. The oldest lines are dropped first. */
const maxWaitingLines = 5000;
const maxWaitingCharacters = 2_000_000;
const batchDelayMs = 30;
/** Pause after each sent line, so that a page which logs without end doesn't keep the client busy. */
const pausePerLineMs = 0.25;
/** Maximum number of logged objects that stay in the page's memory until they are released together. */
const maxUnreleasedObjects = 100;

const consoleLevelByChromiumType: Record<string, ConsoleLevel> = {
  error: "error",
  assert: "error",
  warning: "warn",
  debug: "debug",
  info: "info",
};

function formatValue({ type, value, description, preview }: ConsoleValue): string {
  if (type === "string") return value as string;
  if (!preview?.properties || (preview.subtype && preview.subtype !== "array")) return description ?? String(value);
  const previewParts = preview.properties.map(({ name, value: part, type: kind }) => {
    const text = kind === "string" ? JSON.stringify(part) : (part ?? kind);
    return preview.subtype === "array" ? text : `${name}: ${text}`;
  });
  const previewText = previewParts.join(", ") + (preview.overflow ? ", …" : "");
  return preview.subtype === "array" ? `[${previewText}]` : `{${previewText}}`;
}

/** Sends everything that a page writes to its console to the client. */
export function forwardConsole(session: ProtocolSession, emitPageEvent: (event: PageEvent) => void) {
  let unreleasedObjectCount = 0;
  let waitingLines: { level: ConsoleLevel; text: string }[] = [];
  let waitingCharacterCount = 0;
  let isSendScheduled = false;
  const sendLines = () => {
    const lines = waitingLines;
    waitingLines = [];
    waitingCharacterCount = 0;
    for (const line of lines) emitPageEvent({ is: "console", ...line });
    isSendScheduled = lines.length > 0;
    if (isSendScheduled) setTimeout(sendLines, Math.max(batchDelayMs, lines.length * pausePerLineMs));
  };
  const queueLine = (level: ConsoleLevel, fullText: string) => {
    const text = fullText.slice(0, maxLineLength);
    waitingLines.push({ level, text });
    waitingCharacterCount += text.length;
    while (waitingLines.length > maxWaitingLines || waitingCharacterCount > maxWaitingCharacters)
      waitingCharacterCount -= waitingLines.shift()!.text.length;
    if (isSendScheduled) return;
    isSendScheduled = true;
    setTimeout(sendLines, batchDelayMs);
  };
  const releaseObjects = (values: readonly (ConsoleValue | undefined)[]) => {
    unreleasedObjectCount += values.filter((value) => value?.objectId).length;
    if (unreleasedObjectCount < maxUnreleasedObjects) return;
    unreleasedObjectCount = 0;
    session.post("Runtime.releaseObjectGroup", { objectGroup: "console" });
  };
  session.on("Runtime.consoleAPICalled", ({ type, args }) => {
    queueLine(consoleLevelByChromiumType[type] ?? "log", args.map(formatValue).join(" "));
    releaseObjects(args);
  });
  session.on("Runtime.exceptionThrown", ({ exceptionDetails: { exception, text } }) => {
    queueLine("error", exception?.description ?? text);
    releaseObjects([exception]);
  });
  session.on("Log.entryAdded", ({ entry: { level, text, url } }) => {
    // Skips the engine's advice for web developers.
    if (level === "verbose") return;
    queueLine(level === "warning" ? "warn" : level === "error" ? "error" : "log", url ? `${text} (${url})` : text);
  });
}
