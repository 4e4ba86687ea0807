import { JsonObject } from "../../utils/exact_json.ts";
import { enumField } from "../enum_values.ts";
import { bool, int, type Kind, mapOf, maybe, or, type RecordOf, real, record, text } from "../record.ts";
import { typeValues } from "./item_type.ts";

const Coverage = record({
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

const fields = record({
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

/** One item of the catalogue. The first three are set by those who hold it and are never stored. */
export type Item = RecordOf<typeof fields> & { id: string | null; inventoryOwned: number; totalValue: number };

export const Item: Kind<Item> = {
  kind: fields.kind,
  read: (value) =>
    value instanceof JsonObject ? { ...fields.fromJson(value), id: null, inventoryOwned: 0, totalValue: 0 } : undefined,
  write: fields.write,
};

/** The game's items by id. */
export const ItemsModel = record({ items: maybe(mapOf(Item)) });
export type ItemsModel = RecordOf<typeof ItemsModel>;
