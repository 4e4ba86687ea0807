import {
  epochMilliseconds,
  nullable,
  type RecordOf,
  record,
  required,
  text,
  type ValueType,
  withDefault,
} from "../../models/record.ts";
import { clock } from "../../utils/clock.ts";
import { isPlayerId } from "../../utils/player_id.ts";

const playerIdTextType: ValueType<string> = {
  ...text,
  typeName: "a player's id",
  readValueOrUndefined: (value) => (typeof value === "string" && isPlayerId(value) ? value : undefined),
};

/** Stored colour code of a note without a colour. */
export const noColorCode = "z";
/** Reads the empty text in older records as "no colour". */
const colorType: ValueType<string> = {
  ...text,
  readValueOrUndefined: (value) => (value === "" ? noColorCode : text.readValueOrUndefined(value)),
};

/** The user's note on a player. Records are immutable: every change creates a new one. */
export const PlayerNote = record({
  playerId: required(playerIdTextType),
  note: required(text),
  color: withDefault(colorType, noColorCode),
  playerName: nullable(text),
  createdAt: withDefault(epochMilliseconds, () => clock.date()),
  updatedAt: withDefault(epochMilliseconds, () => clock.date()),
});
export type PlayerNote = Readonly<RecordOf<typeof PlayerNote>>;

/** CSS colours by the stored colour code of a note. `fill` is for dots and edges, `text` for readable text. */
export const cssColorsByNoteColor = {
  red: { fill: "#F44336", text: "var(--red)" },
  orange: { fill: "#FB8C00", text: "var(--orange)" },
  green: { fill: "#4CAF50", text: "var(--green)" },
} as const;
export type NoteColorCode = keyof typeof cssColorsByNoteColor;

/** Returns the CSS colours for a stored colour code, or undefined for "no colour" and unknown codes. */
export const getNoteCssColors = (code: string) =>
  Object.hasOwn(cssColorsByNoteColor, code) ? cssColorsByNoteColor[code as NoteColorCode] : undefined;

export const getPlayerDisplayName = ({ playerName, playerId }: PlayerNote): string =>
  playerName?.trim() ? playerName : `Player ${playerId}`;
