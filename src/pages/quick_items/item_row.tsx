/*
 * Renders the rows of the quick item lists. `ItemRow` draws the icon, name and details and leaves
 * the right end to its caller, who passes the buttons as children. `ActiveItemRow` wraps it for
 * selected items, adding drag support and the buttons to rename and remove.
 */
import { mdiBagPersonal, mdiLightningBoltCircle, mdiMinusCircleOutline, mdiPencil } from "@mdi/js";
import type { ReactNode } from "react";
import { getQuickItemKey, isFactionRefill, type QuickItem } from "../../models/items/quick_item.ts";
import { canBeEquipped, getQuickItemName } from "../../providers/quick_items/quick_item_lists.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { useSortableRow } from "../../widgets/common/sortable_list.tsx";
import { getItemTypeIcon } from "../../widgets/items/item_icon.ts";

/**
 * Loadouts and faction refills are recognised first, so the item type decides the icon just for
 * the remaining items.
 */
function getQuickItemIconSvgPathData(item: QuickItem) {
  if (item.isLoadout) return mdiBagPersonal;
  if (isFactionRefill(item)) return mdiLightningBoltCircle;
  return getItemTypeIcon(item.itemType);
}

/**
 * Formats the values that distinguish equipment with the same name: "DMG 50.1 | ACC 60.0". Returns "" for other items.
 */
function formatEquipmentStats(item: QuickItem): string {
  if (!canBeEquipped(item)) return "";
  const { damage, accuracy, defense } = item;
  // A null stat is left out, but 0 is kept and shown as "0.0". With damage 50.12, accuracy 60 and
  // no defense, the result is "DMG 50.1 | ACC 60.0".
  return Object.entries({ DMG: damage, ACC: accuracy, DEF: defense })
    .flatMap(([name, value]) => (value === null ? [] : `${name} ${value.toFixed(1)}`))
    .join(" | ");
}

interface ItemRowProps {
  item: QuickItem;
  name: string | null;
  /** Buttons at the right end of the row. */
  children: ReactNode;
}

/**
 * The name is passed in because callers differ: active rows use `getQuickItemName`, available rows
 * the item's own `name`. The description appears when the stats text is empty.
 */
export function ItemRow({ item, name, children }: ItemRowProps) {
  const color = item.isEnergyPoints ? "k-green" : item.isNervePoints ? "k-red" : "k-quiet";
  return (
    <div className={`qo-row k-opt ${item.isLoadout ? "qo-loadout" : ""}`}>
      <span>
        <Icon path={getQuickItemIconSvgPathData(item)} className={color} />
        <span>
          {name}
          {item.inventory !== null && item.isGrouped && <small className="k-quiet"> (inv: x{item.inventory})</small>}
          <small className="k-quiet" style={{ display: "block" }}>
            {formatEquipmentStats(item) || item.description}
          </small>
        </span>
      </span>
      {children}
    </div>
  );
}

interface ActiveItemRowProps {
  item: QuickItem;
  onRemove(): void;
  onRenameTap(): void;
}

/** Row of a selected quick item. It can be moved by long press, mouse or keyboard. */
export function ActiveItemRow({ item, onRemove, onRenameTap }: ActiveItemRowProps) {
  const name = getQuickItemName(item);
  // This key has to equal the item's entry in the `ids` of the surrounding `SortableList`, which
  // are also made with `getQuickItemKey`.
  const { row, handle } = useSortableRow(getQuickItemKey(item), name);
  return (
    <div {...row}>
      <ItemRow item={item} name={name}>
        {item.isLoadout && <IconButton icon={mdiPencil} label={`Name ${name}`} onTap={onRenameTap} />}
        <IconButton icon={mdiMinusCircleOutline} label={`Remove ${name}`} className="k-red" onTap={onRemove} />
        {handle}
      </ItemRow>
    </div>
  );
}
