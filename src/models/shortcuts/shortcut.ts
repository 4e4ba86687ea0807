import { getColorFromJson } from "../../utils/stored_color.ts";
import { bool, type Field, maybe, or, type RecordOf, record, text } from "../record.ts";

const grey = 0xff9e9e9e;

const color: Field<number> = {
  read: (json, key) => getColorFromJson(json.get(key)),
  write: (value) => value,
  empty: () => grey,
};
/** Null: the colour of the text around it. */
const optionalColor: Field<number | null> = {
  read: (json, key) => (json.has(key) ? getColorFromJson(json.get(key)) : null),
  write: (value) => value,
  empty: () => null,
};
/** Entries of older versions lack some stock values: the current value counts there. */
const orElse = <T>(other: string, field: Field<T>): Field<T> => ({
  ...field,
  read: (json, key) => field.read(json, json.has(key) ? key : other),
});

/**
 * A named link to a page, with icon and colours (32-bit ARGB). What begins with "original" is what the app ships for it,
 * to return to. Two shortcuts with equal fields are still two.
 */
export const Shortcut = record({
  /** The player chose it. */
  active: or(bool, false),
  /** False while it fades out of the list to choose from. */
  activeAnimation: or(bool, true),
  name: or(text, ""),
  /** Stands on tiles and on the home-screen widget. */
  nickname: or(text, ""),
  /** May hold the places of the player's own ids: "##P##", "##F##", "##C##". */
  url: or(text, ""),
  originalName: or(text, ""),
  originalNickname: or(text, ""),
  originalUrl: or(text, ""),
  /** The name of a drawing. */
  iconUrl: or(text, ""),
  originalIconUrl: orElse("iconUrl", or(text, "")),
  color,
  originalColor: orElse("color", color),
  iconColor: optionalColor,
  /** Made by the player; null in a stored entry that doesn't say. */
  isCustom: maybe(bool),
  addPlayerId: or(bool, false),
  addFactionId: or(bool, false),
  addCompanyId: or(bool, false),
});
export type Shortcut = RecordOf<typeof Shortcut>;

/** What the player chooses for a shortcut. */
export type ShortcutLook = Pick<Shortcut, "name" | "url" | "iconUrl" | "color" | "iconColor">;

export const customShortcut = (look: ShortcutLook): Shortcut => ({
  ...Shortcut.empty(),
  ...look,
  nickname: look.name,
  isCustom: true,
});
