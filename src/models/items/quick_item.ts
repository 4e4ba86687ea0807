import type { JsonObject } from "../../utils/exact_json.ts";
import { enumField } from "../enum_values.ts";
import { bool, int, maybe, or, type RecordOf, real, record, text, tolerant } from "../record.ts";
import { typeValues } from "./item_type.ts";

const fields = record({
  active: maybe(bool),
  visible: maybe(bool),
  number: maybe(int),
  name: maybe(text),
  description: maybe(text),
  inventory: maybe(int),
  isLoadout: or(bool, false),
  loadoutNumber: maybe(int),
  loadoutName: maybe(text),
  isEnergyPoints: or(bool, false),
  isNervePoints: or(bool, false),
  itemType: enumField(typeValues),
  instanceId: maybe(text),
  armoryId: maybe(text),
  damage: tolerant(real),
  accuracy: tolerant(real),
  defense: tolerant(real),
  isGrouped: maybe(bool),
});

/** One button of the browser's quick items: an item, a loadout or a faction refill. */
export type QuickItem = RecordOf<typeof fields>;

export const QuickItem = {
  toJson: fields.toJson,
  fromJson(json: JsonObject): QuickItem {
    const item = fields.fromJson(json);
    if (item.loadoutNumber === -1) item.loadoutNumber = null;
    if (item.loadoutName === "") item.loadoutName = null;
    return item;
  },
  /** A new one, before its maker fills in what it needs. */
  create: (values: Partial<QuickItem> = {}): QuickItem => ({
    ...fields.empty(),
    active: false,
    visible: true,
    number: 0,
    name: "",
    description: "",
    inventory: 0,
    loadoutNumber: -1,
    loadoutName: "",
    ...values,
  }),
};
