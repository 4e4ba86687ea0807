import type { Shortcut } from "../../models/shortcuts/shortcut.ts";

const ids = new WeakMap<Shortcut, string>();
let lastId = 0;

/** Shortcuts may be equal in everything, so lists tell them apart by this. */
export function idOf(shortcut: Shortcut): string {
  const id = ids.get(shortcut) ?? `shortcut${++lastId}`;
  ids.set(shortcut, id);
  return id;
}
