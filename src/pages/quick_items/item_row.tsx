import { mdiBagPersonal, mdiLightningBoltCircle, mdiMinusCircleOutline, mdiPencil } from "@mdi/js";
import type { ReactNode } from "react";
import type { QuickItem } from "../../models/items/quick_item.ts";
import {
  canBeEquipped,
  isRefill,
  quickItemKeyOf,
  quickItemNameOf,
} from "../../providers/quick_items/quick_item_lists.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { useSortableRow } from "../../widgets/common/sortable_list.tsx";
import { getItemIcon } from "../../widgets/items/item_icon.ts";

function iconOf(item: QuickItem) {
  if (item.isLoadout) return mdiBagPersonal;
  if (isRefill(item)) return mdiLightningBoltCircle;
  return getItemIcon(item.itemType);
}

/** What tells one piece from another of the same name. */
function bonusesOf(item: QuickItem): string {
  if (!canBeEquipped(item)) return "";
  const { damage, accuracy, defense } = item;
  return Object.entries({ DMG: damage, ACC: accuracy, DEF: defense })
    .flatMap(([name, value]) => (value === null ? [] : `${name} ${value.toFixed(1)}`))
    .join(" | ");
}

interface RowProps {
  item: QuickItem;
  name: string | null;
  /** At the right end. */
  children: ReactNode;
}

export function ItemRow({ item, name, children }: RowProps) {
  const color = item.isEnergyPoints ? "k-green" : item.isNervePoints ? "k-red" : "k-quiet";
  return (
    <div className={`qo-row k-opt ${item.isLoadout ? "qo-loadout" : ""}`}>
      <span>
        <Icon path={iconOf(item)} className={color} />
        <span>
          {name}
          {item.inventory !== null && item.isGrouped && <small className="k-quiet"> (inv: x{item.inventory})</small>}
          <small className="k-quiet" style={{ display: "block" }}>
            {bonusesOf(item) || item.description}
          </small>
        </span>
      </span>
      {children}
    </div>
  );
}

interface ActiveProps {
  item: QuickItem;
  onRemove(): void;
  onName(): void;
}

/** One of the player's own. It moves by a long press, by the mouse or from the keyboard. */
export function ActiveItemRow({ item, onRemove, onName }: ActiveProps) {
  const name = quickItemNameOf(item);
  const { row, handle } = useSortableRow(quickItemKeyOf(item), name);
  return (
    <div {...row}>
      <ItemRow item={item} name={name}>
        {item.isLoadout && <IconButton path={mdiPencil} label={`Name ${name}`} onTap={onName} />}
        <IconButton path={mdiMinusCircleOutline} label={`Remove ${name}`} className="k-red" onTap={onRemove} />
        {handle}
      </ItemRow>
    </div>
  );
}
