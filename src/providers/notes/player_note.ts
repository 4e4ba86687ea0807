import { type Kind, maybe, milliseconds, needed, or, type RecordOf, record, text } from "../../models/record.ts";
import { clock } from "../../utils/clock.ts";
import { isPlayerId } from "../../utils/player_id.ts";

const playerId: Kind<string> = {
  ...text,
  kind: "a player's id",
  read: (value) => (typeof value === "string" && isPlayerId(value) ? value : undefined),
};

/** What stands for "no colour". */
export const noColor = "z";
/** Older records have an empty text for it. */
const color: Kind<string> = { ...text, read: (value) => (value === "" ? noColor : text.read(value)) };
const now = () => clock.date();

/** What the player wrote about somebody. Never changed: a change is a new one. */
export const PlayerNote = record({
  playerId: needed(playerId),
  note: needed(text),
  color: or(color, noColor),
  playerName: maybe(text),
  createdAt: or(milliseconds, now),
  updatedAt: or(milliseconds, now),
});
export type PlayerNote = Readonly<RecordOf<typeof PlayerNote>>;

/** The colours that a note can be marked with, as dots and edges show them, and as text that is to be read. */
export const noteColors = {
  red: { fill: "#F44336", text: "var(--red)" },
  orange: { fill: "#FB8C00", text: "var(--orange)" },
  green: { fill: "#4CAF50", text: "var(--green)" },
} as const;
export type NoteColor = keyof typeof noteColors;

/** Undefined: no colour, or none that the app knows. */
export const noteColorOf = (code: string) =>
  Object.hasOwn(noteColors, code) ? noteColors[code as NoteColor] : undefined;

export const shownName = ({ playerName, playerId }: PlayerNote): string =>
  playerName?.trim() ? playerName : `Player ${playerId}`;
