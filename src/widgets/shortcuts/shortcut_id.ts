import type { Shortcut } from "../../models/shortcuts/shortcut.ts";

const idByShortcut = new WeakMap<Shortcut, string>();
let lastShortcutId = 0;

/**
 * Returns an id for use as a React key. Shortcuts have no id of their own, and two of them may be equal in all fields.
 */
export function getShortcutId(shortcut: Shortcut): string {
  const id = idByShortcut.get(shortcut) ?? `shortcut${++lastShortcutId}`;
  idByShortcut.set(shortcut, id);
  return id;
}
