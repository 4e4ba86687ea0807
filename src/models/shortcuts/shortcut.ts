import { getColorFromJson } from "../../utils/stored_color.ts";
import { bool, type Field, nullable, type RecordOf, record, text, withDefault } from "../record.ts";

const greyColor = 0xff9e9e9e;

const colorField: Field<number> = {
  readField: (json, key) => getColorFromJson(json.get(key)),
  convertFieldToJson: (value) => value,
  createValueForEmptyRecord: () => greyColor,
};
/** A colour, or null for the colour of the surrounding text. */
const optionalColorField: Field<number | null> = {
  readField: (json, key) => (json.hasValue(key) ? getColorFromJson(json.get(key)) : null),
  convertFieldToJson: (value) => value,
  createValueForEmptyRecord: () => null,
};
/** Returns a field that is read from another key if its own is missing, as in shortcuts stored by older versions. */
const createFieldWithFallbackKey = <T>(fallbackKey: string, field: Field<T>): Field<T> => ({
  ...field,
  readField: (json, key) => field.readField(json, json.hasValue(key) ? key : fallbackKey),
});

/**
 * A shortcut to a web page, with its icon and colours (32-bit ARGB). Fields that begin with "original" hold the app's
 * default values, for resetting the shortcut. Two shortcuts may have equal fields.
 */
export const Shortcut = record({
  /** Whether the user has added the shortcut to their own. The others are only offered. */
  active: withDefault(bool, false),
  /** Unused. Stored shortcuts contain it. */
  activeAnimation: withDefault(bool, true),
  name: withDefault(text, ""),
  /** Short name for tiles and the home screen widget. */
  nickname: withDefault(text, ""),
  /** The address. "##P##", "##F##" and "##C##" are replaced by the ids of the user, their faction and their company. */
  url: withDefault(text, ""),
  originalName: withDefault(text, ""),
  originalNickname: withDefault(text, ""),
  originalUrl: withDefault(text, ""),
  /** Path of the icon's image. */
  iconUrl: withDefault(text, ""),
  originalIconUrl: createFieldWithFallbackKey("iconUrl", withDefault(text, "")),
  color: colorField,
  originalColor: createFieldWithFallbackKey("color", colorField),
  iconColor: optionalColorField,
  /** Whether the user created the shortcut; null if the stored entry lacks this value. */
  isCustom: nullable(bool),
  /** Whether the address contains "##P##". The next two fields say the same about "##F##" and "##C##". */
  addPlayerId: withDefault(bool, false),
  addFactionId: withDefault(bool, false),
  addCompanyId: withDefault(bool, false),
});
export type Shortcut = RecordOf<typeof Shortcut>;

/** The properties of a shortcut that the user can edit. */
export type EditableShortcutFields = Pick<Shortcut, "name" | "url" | "iconUrl" | "color" | "iconColor">;

export const createCustomShortcut = (properties: EditableShortcutFields): Shortcut => ({
  ...Shortcut.createEmptyRecord(),
  ...properties,
  nickname: properties.name,
  isCustom: true,
});
