import { type Field, nullable, type RecordOf, record, text } from "../record.ts";

const knownStatusIconNumbers = [
  3, 4, 12, 13, 15, 16, 17, 18, 20, 29, 30, 31, 32, 33, 37, 39, 40, 41, 42, 43, 44, 45, 46, 47, 48, 49, 50, 51, 52, 53,
  57, 58, 59, 60, 61, 63, 64, 65, 66, 67, 68, 75, 76, 78, 79, 80, 81, 83, 84, 85, 86,
] as const;

export type IconKey = `icon${(typeof knownStatusIconNumbers)[number]}`;

/** The texts of the user's status icons; null for icons that the user doesn't have at present. */
export const ZendraIcons = record(
  Object.fromEntries(knownStatusIconNumbers.map((number) => [`icon${number}`, nullable(text)])) as Record<
    IconKey,
    Field<string | null>
  >,
);
export type ZendraIcons = RecordOf<typeof ZendraIcons>;
