import { enumField } from "../enum_values.ts";
import { bool, int, mapOf, maybe, notStored, or, type RecordOf, real, record, text } from "../record.ts";
import { typeValues } from "./item_type.ts";

/** How much of each part of the body a piece of armour covers, in percent. */
export const Coverage = record({
  "Full Body Coverage": or(real, 0),
  "Heart Coverage": or(real, 0),
  "Stomach Coverage": or(real, 0),
  "Chest Coverage": or(real, 0),
  "Arm Coverage": or(real, 0),
  "Leg Coverage": or(real, 0),
  "Groin Coverage": or(real, 0),
  "Hand Coverage": or(real, 0),
  "Foot Coverage": or(real, 0),
  "Head Coverage": or(real, 0),
  "Throat Coverage": or(real, 0),
});
export type Coverage = RecordOf<typeof Coverage>;

/** One item of the catalogue. The first three are for those who hold it: its id, how many the player has, their value. */
export const Item = record({
  id: notStored<string | null>(() => null),
  inventoryOwned: notStored(() => 0),
  totalValue: notStored(() => 0),
  name: maybe(text),
  description: maybe(text),
  effect: maybe(text),
  requirement: maybe(text),
  type: enumField(typeValues),
  weapon_type: maybe(text),
  buy_price: maybe(int),
  sell_price: maybe(int),
  market_value: maybe(int),
  circulation: maybe(int),
  image: maybe(text),
  coverage: maybe(Coverage),
  tradeable: maybe(bool),
});
export type Item = RecordOf<typeof Item>;

/** The game's items by id. */
export const ItemsModel = record({ items: maybe(mapOf(Item)) });
export type ItemsModel = RecordOf<typeof ItemsModel>;
