import { enumField } from "../enum_values.ts";
import { bool, int, mapOf, memoryOnly, nullable, type RecordOf, real, record, text, withDefault } from "../record.ts";
import { typeValues } from "./item_type.ts";

/** How much of each body part a piece of armour covers, in percent. */
export const Coverage = record({
  "Full Body Coverage": withDefault(real, 0),
  "Heart Coverage": withDefault(real, 0),
  "Stomach Coverage": withDefault(real, 0),
  "Chest Coverage": withDefault(real, 0),
  "Arm Coverage": withDefault(real, 0),
  "Leg Coverage": withDefault(real, 0),
  "Groin Coverage": withDefault(real, 0),
  "Hand Coverage": withDefault(real, 0),
  "Foot Coverage": withDefault(real, 0),
  "Head Coverage": withDefault(real, 0),
  "Throat Coverage": withDefault(real, 0),
});
export type Coverage = RecordOf<typeof Coverage>;

/** An item of the game in general, such as "Xanax", not a single piece that somebody owns. */
export const Item = record({
  /** Unused, like the next two fields. `ItemsModel` has the items by id. */
  id: memoryOnly<string | null>(() => null),
  inventoryOwned: memoryOnly(() => 0),
  totalValue: memoryOnly(() => 0),
  name: nullable(text),
  description: nullable(text),
  effect: nullable(text),
  requirement: nullable(text),
  type: enumField(typeValues),
  weapon_type: nullable(text),
  buy_price: nullable(int),
  sell_price: nullable(int),
  market_value: nullable(int),
  circulation: nullable(int),
  image: nullable(text),
  coverage: nullable(Coverage),
  tradeable: nullable(bool),
});
export type Item = RecordOf<typeof Item>;

/** The game's response with all items by id. */
export const ItemsModel = record({ items: nullable(mapOf(Item)) });
export type ItemsModel = RecordOf<typeof ItemsModel>;
