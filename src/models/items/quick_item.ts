import type { JsonObject } from "../../utils/exact_json.ts";
import { enumField } from "../enum_values.ts";
import { bool, int, nullable, nullIfInvalid, type RecordOf, real, record, text, withDefault } from "../record.ts";
import { type ItemType, typeValues } from "./item_type.ts";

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

export const weaponAndArmorTypes: readonly ItemType[] = ["PRIMARY", "SECONDARY", "MELEE", "DEFENSIVE"];

/**
 * Whether the item is a weapon or armour. The game gives each piece its own id, and quick items never show a quantity
 * for it.
 */
export const isWeaponOrArmor = ({ itemType }: QuickItem): boolean =>
  itemType !== null && weaponAndArmorTypes.includes(itemType);

export const isFactionRefill = ({ isEnergyPoints, isNervePoints }: QuickItem): boolean =>
  isEnergyPoints || isNervePoints;

/** Returns a key that identifies the entry. A list never contains two entries with the same key. */
export function getQuickItemKey(item: QuickItem): string {
  if (item.isLoadout) return `loadout ${item.loadoutNumber}`;
  if (isFactionRefill(item)) return item.isEnergyPoints ? "energy" : "nerve";
  return isWeaponOrArmor(item) ? `${item.number} ${item.instanceId ?? ""}` : `${item.number}`;
}
