import {
  asText,
  type Field,
  int,
  type Kind,
  mapOrNone,
  maybe,
  notStored,
  type RecordOf,
  real,
  record,
} from "../record.ts";
import { attackSides } from "./attack_sides.ts";

/** 1 when it is missing or no number; the game sends some as texts. */
const factor: Field<number> = {
  read(json, key) {
    const value = json.get(key) ?? null;
    const number = typeof value === "string" && value.trim() ? Number(value) : real.read(value);
    return number !== undefined && Number.isFinite(number) ? number : 1;
  },
  write: real.write,
  empty: () => 1,
};

const Modifiers = record({
  fair_fight: factor,
  war: factor,
  retaliation: factor,
  group_attack: factor,
  overseas: factor,
  chain_bonus: factor,
  warlord_bonus: factor,
});

const numberOrText: Kind<number | string> = {
  kind: "a number or a text",
  read: (value) => (typeof value === "string" ? value : real.read(value)),
  write: (value) => (typeof value === "string" ? value : Number.isInteger(value) ? value : real.write(value)),
};

/** One of the player's recent attacks, as the game gives it. */
export const Attack = record({
  code: maybe(asText),
  ...attackSides,
  respect_gain: maybe(numberOrText),
  chain: maybe(int),
  modifiers: maybe(Modifiers),
  /** What the attacks page works out: the other party, the outcome, and the outcomes of the series this attack heads. */
  targetName: notStored(() => ""),
  targetId: notStored(() => ""),
  attackInitiated: notStored(() => false),
  attackWon: notStored(() => false),
  /** -1: no estimate. */
  targetLevel: notStored(() => -1),
  /** True: good for the player. */
  seriesResults: notStored((): boolean[] => []),
});
export type Attack = RecordOf<typeof Attack>;

export const AttackModel = record({ attacks: maybe(mapOrNone(Attack)) });
export type AttackModel = RecordOf<typeof AttackModel>;
