import { mdiFlagVariant, mdiLightningBoltCircle } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { isFactionRefill, type QuickItem } from "../../../../models/items/quick_item.ts";
import { getQuickItemName, type QuickItemOwner } from "../../../../providers/quick_items/quick_item_lists.ts";
import { showBrowserToast } from "../../../../utils/toasts.ts";
import { Icon } from "../../../common/icon.tsx";
import { ChipButton } from "../panels/chip.tsx";
import { areItemCountsEnabled, canBeCounted } from "./item_counter.ts";

/** Returns an item's label: its name on two lines, "E Refill" or "N Refill" for points, or the name of a loadout. */
export function getNameOnItemChip(item: QuickItem): string {
  const { name, isEnergyPoints, isNervePoints } = item;
  if (item.isLoadout) return getQuickItemName(item);
  if (isEnergyPoints) return "E Refill";
  if (isNervePoints) return "N Refill";
  const nameWords = (name ?? "").replace("Blood Bag : ", "Blood: ").split(" ");
  const halfLength = Math.round(nameWords.length / 2);
  return [nameWords.slice(0, halfLength).join(" "), nameWords.slice(halfLength).join(" ")].join("\n").trim();
}

/** Returns a short text for an amount: "999", "12K", and "∞" from 100,000. */
export function abbreviateCount(count: number): string {
  if (count >= 100_000) return "∞";
  return count < 1000 ? String(count) : `${Math.floor(count / 1000)}K`;
}

interface Props {
  item: QuickItem;
  itemOwner: QuickItemOwner;
  /** Whether a long press shows the item's description. Otherwise the panel handles long presses. */
  showsDescriptionOnLongPress: boolean;
  onTap(): Promise<void>;
}

export const ItemChip = observer(({ item, itemOwner, showsDescriptionOnLongPress, onTap }: Props) => {
  const description = `${item.name}\n\n${item.description ?? ""}`;
  const showDescription = () => showBrowserToast({ text: description, seconds: 5 });
  const isCountKnown = canBeCounted(item) && item.inventory !== null && item.isGrouped !== false;
  return (
    <ChipButton
      tooltip={description}
      hasBorder={item.isLoadout || isFactionRefill(item)}
      onTap={onTap}
      onLongPress={showsDescriptionOnLongPress ? showDescription : undefined}
    >
      {itemOwner === "own" && isCountKnown && areItemCountsEnabled() && (
        <b className={item.inventory ? "k-green" : "k-orange"}>{abbreviateCount(item.inventory!)}</b>
      )}
      {isFactionRefill(item) && (
        <Icon path={mdiLightningBoltCircle} className={item.isEnergyPoints ? "k-green" : "k-red"} />
      )}
      {itemOwner === "faction" && !isFactionRefill(item) && <Icon path={mdiFlagVariant} size="s" />}
      <span className="qi-name">{getNameOnItemChip(item)}</span>
    </ChipButton>
  );
});
