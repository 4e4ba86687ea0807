import type { ShownNotification } from "../platform/notifications.ts";
import { counted } from "../utils/numbers.ts";

/** "2 hours late" */
export function latenessOf({ lateMs }: Pick<ShownNotification, "lateMs">): string {
  const minutes = Math.floor(lateMs / 60_000);
  if (minutes < 1) return "Late";
  return `${minutes < 60 ? counted(minutes, "minute") : counted(Math.floor(minutes / 60), "hour")} late`;
}

/** What it says where there is no tray with a mark for lateness: "about to land" isn't true any more hours later. */
export function toldBody(one: Pick<ShownNotification, "lateMs" | "body">): string {
  if (!one.lateMs) return one.body;
  return one.body.trim() ? `${latenessOf(one)}: ${one.body}` : latenessOf(one);
}
