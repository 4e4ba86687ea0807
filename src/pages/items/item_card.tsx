/*
 * Renders one game item as a card that opens on a tap and can be pinned or unpinned. The card
 * keeps no state itself: it reads from the page state whether it is open, and taps and pin actions
 * call that state's methods. The header sums up the item's values, while the body leaves offers
 * and descriptions to `ItemDetails`.
 */
import { mdiBasketOutline, mdiPin, mdiPinOff } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { getGameUrl, openLink } from "../../services/open_link.ts";
import { formatBigNumbers, formatDollars } from "../../utils/numbers.ts";
import { showToast } from "../../utils/toasts.ts";
import { ExpandableCard } from "../../widgets/common/expandable_card.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { CardMenuForMouse, SwipeCard } from "../../widgets/common/swipe_card.tsx";
import { getItemTypeIcon } from "../../widgets/items/item_icon.ts";
import { ItemDetails } from "./item_details.tsx";
import type { GameItemsPageState, SearchableItem } from "./items_state.ts";
import { getRarityForCirculation } from "./rarity.ts";

interface Props {
  pageState: GameItemsPageState;
  searchableItem: SearchableItem;
  /**
   * Decided by the list from the card's position: entries before the end of the pinned group are
   * pinned.
   */
  isPinned: boolean;
}

export const ItemCard = observer(({ pageState, searchableItem, isPinned }: Props) => {
  const { id, displayName } = searchableItem;
  // The swipe action and the mouse menu share this object, so both offer the same action. It turns
  // into its opposite as soon as `isPinned` changes.
  const pinAction = isPinned
    ? { icon: mdiPinOff, label: "Unpin", color: "#2E7D32", run: () => pageState.unpinItem(id) }
    : { icon: mdiPin, label: "Pin", color: "#1565C0", run: () => pageState.pinItem(id) };
  return (
    <SwipeCard name={displayName} endActions={[pinAction]}>
      <ExpandableCard
        accessibleName={displayName}
        isOpen={pageState.isCardOpen(id)}
        onToggle={() => pageState.toggleCard(searchableItem)}
        className={isPinned ? "it-card it-pinned" : "it-card"}
        header={
          <>
            <ItemSummary searchableItem={searchableItem} />
            <span className="it-actions">
              <CardMenuForMouse name={displayName} actions={[pinAction]} />
              {searchableItem.item.tradeable && <MarketButton searchableItem={searchableItem} />}
            </span>
          </>
        }
      >
        <ItemDetails pageState={pageState} searchableItem={searchableItem} />
      </ExpandableCard>
    </SwipeCard>
  );
});

/**
 * Missing numbers are shown as zero: an item without a market value reads as formatted 0 dollars.
 * The sell price is different, as null or 0 leaves out the whole "Sell @" part.
 */
function ItemSummary({ searchableItem: { id, displayName, type, item } }: { searchableItem: SearchableItem }) {
  const { marketValue, sellPrice, circulation } = item;
  return (
    <>
      <span className="it-picture">
        <Icon path={getItemTypeIcon(type)} size="l" />
        <small>[ID {id}]</small>
      </span>
      <div className="k-grow it-facts">
        <h3 className="k-cut">{displayName}</h3>
        <p>
          Value: <b>{formatDollars(marketValue ?? 0)}</b>{" "}
          {sellPrice !== null && sellPrice > 0 && <small>(Sell @ {formatDollars(sellPrice)})</small>}
        </p>
        <p>
          Circulation: <span>{formatBigNumbers(circulation ?? 0)}</span>{" "}
          <RarityLabelButton circulation={circulation ?? 0} />
        </p>
      </div>
    </>
  );
}

/**
 * Shows nothing if the circulation has no rarity, e.g. 0, which is also passed for an unknown
 * circulation. A tap repeats the label in a toast for one second.
 */
function RarityLabelButton({ circulation }: { circulation: number }) {
  const rarity = getRarityForCirculation(circulation);
  if (!rarity) return null;
  const { label, icon } = rarity;
  return (
    <button type="button" className="k-tap it-rarity" onClick={() => showToast({ text: label, seconds: 1 })}>
      <Icon path={icon} /> {label}
    </button>
  );
}

/**
 * The icon is red only for a circulation of exactly 0. A null circulation keeps the normal colour,
 * although the summary shows it as 0 too. Tap and long press open the same address and differ only
 * in the mode passed to `openLink`.
 */
function MarketButton({ searchableItem: { id, displayName, item } }: { searchableItem: SearchableItem }) {
  const marketUrl = getGameUrl(`page.php?sid=ItemMarket#/market/view=search&itemID=${id}`);
  return (
    <IconButton
      icon={mdiBasketOutline}
      label={`Item market: ${displayName}`}
      className={item.circulation === 0 ? "k-red" : ""}
      onTap={() => openLink(marketUrl)}
      onLongPress={() => openLink(marketUrl, "long")}
    />
  );
}
