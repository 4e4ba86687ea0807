import type { Shortcut } from "../../models/shortcuts/shortcut.ts";

const reactKeyByShortcut = new WeakMap<Shortcut, string>();
let lastKeyNumber = 0;

/**
 * Returns an id for use as a React key. Shortcuts have no id of their own, and two of them may be equal in all fields.
 */
export function getShortcutReactKey(shortcut: Shortcut): string {
  const id = reactKeyByShortcut.get(shortcut) ?? `shortcut${++lastKeyNumber}`;
  reactKeyByShortcut.set(shortcut, id);
  return id;
}
