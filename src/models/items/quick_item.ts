import type { JsonObject } from "../../utils/exact_json.ts";
import { enumField } from "../enum_values.ts";
import { bool, int, nullable, nullIfInvalid, type RecordOf, real, record, text, withDefault } from "../record.ts";
import { typeValues } from "./item_type.ts";

const quickItemRecord = record({
  active: nullable(bool),
  visible: nullable(bool),
  /** The item's id. */
  number: nullable(int),
  name: nullable(text),
  description: nullable(text),
  /** How many pieces of this item the user owns. */
  inventory: nullable(int),
  isLoadout: withDefault(bool, false),
  loadoutNumber: nullable(int),
  loadoutName: nullable(text),
  isEnergyPoints: withDefault(bool, false),
  isNervePoints: withDefault(bool, false),
  itemType: enumField(typeValues),
  instanceId: nullable(text),
  armoryId: nullable(text),
  damage: nullIfInvalid(real),
  accuracy: nullIfInvalid(real),
  defense: nullIfInvalid(real),
  isGrouped: nullable(bool),
});

/** A button in the browser's bar of quick items: an item, a loadout, or a refill from the faction. */
export type QuickItem = RecordOf<typeof quickItemRecord>;

export const QuickItem = {
  toJson: quickItemRecord.toJson,
  fromJson(json: JsonObject): QuickItem {
    const item = quickItemRecord.fromJson(json);
    if (item.loadoutNumber === -1) item.loadoutNumber = null;
    if (item.loadoutName === "") item.loadoutName = null;
    return item;
  },
  /** Creates a quick item with placeholder values for all missing fields. */
  create: (values: Partial<QuickItem> = {}): QuickItem => ({
    ...quickItemRecord.createEmptyRecord(),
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
