/*
 * Summarizes what the user has for sale, in one line each for the item market and the bazaar, and
 * lists the offers in a dialog. The two cards convert their different sources to the same
 * `ItemOffer` form, so that everything after that is shared. The key of `salesChannels` travels
 * along with the offers and selects labels, icon and game page. The dialog is rendered inside the
 * line, so it exists only while there are offers.
 */
import { mdiBasketOutline, mdiOpenInApp, mdiStorefrontOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import type { UserItemMarketResponse } from "../../../models/api_v2/market_responses.ts";
import { ApiCallsV2 } from "../../../providers/api/api_calls_v2.ts";
import { ApiError } from "../../../providers/api/api_error.ts";
import { getGameUrl } from "../../../services/open_link.ts";
import { formatProfit } from "../../../services/travel/profit_formatter.ts";
import { formatCountWithUnit, formatInteger } from "../../../utils/numbers.ts";
import { IconButton } from "../../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../../widgets/common/kuvo_dialog.tsx";
import type { CardQueryFunction, ProfilePageState } from "../profile_page_state.ts";
import { LinePlaceholder, useShouldReserveLine } from "./line_placeholder.tsx";

interface ItemOffer {
  name: string;
  amount: number;
  /**
   * The price of one unit. The value of a stack is `amount * price`.
   */
  price: number;
  /** Average market price; null if unknown. */
  averagePrice: number | null;
}

/**
 * The keys also serve as line ids for the saved layout and as `data-line` values, so renaming one
 * affects more than this table. Each `path` is relative and goes through `getGameUrl`.
 */
const salesChannels = {
  market: {
    label: "Market:",
    icon: mdiBasketOutline,
    open: "Open market dialog",
    title: "MARKET",
    path: "page.php?sid=ItemMarket#/viewListing",
  },
  bazaar: {
    label: "Bazaar:",
    icon: mdiStorefrontOutline,
    open: "Open bazaar dialog",
    title: "BAZAAR (OPEN)",
    path: "bazaar.php",
  },
};

interface OffersProps {
  marketOrBazaar: keyof typeof salesChannels;
  offers: ItemOffer[];
  profilePageState: ProfilePageState;
}

const fetchUserMarketListings: CardQueryFunction<UserItemMarketResponse> = async () => {
  const marketResponse = await ApiCallsV2.getUserMarketItemsApi_v2();
  // Turns both kinds of failure, null and an `ApiError`, into undefined, so that users of the
  // query handle only one case without data.
  return marketResponse === null || marketResponse instanceof ApiError ? undefined : marketResponse;
};

/** Summarizes the user's item market listings in a line of the status card. */
export const MarketStatusCard = observer(({ page }: { page: ProfilePageState }) => {
  // Without a result the list is empty, and `OffersSummaryLine` then decides between a placeholder
  // and nothing.
  const marketOffers = (page.pollQueryAndGetLastResult(fetchUserMarketListings)?.itemmarket ?? []).map(
    ({ item, amount, price, averagePrice }) => ({
      name: item.name,
      amount,
      price,
      averagePrice,
    }),
  );
  return <OffersSummaryLine marketOrBazaar="market" offers={marketOffers} profilePageState={page} />;
});

/** Summarizes the user's bazaar in a line of the status card. */
export const BazaarStatusCard = observer(({ page }: { page: ProfilePageState }) => {
  // `flatMap` filters and converts in one pass, since an empty array adds nothing to the result. A
  // null `marketPrice` doesn't exclude an item; the dialog then leaves out the comparison with the
  // market.
  const bazaarOffers = (page.miscProfile.value?.bazaar ?? []).flatMap(({ name, quantity, price, marketPrice }) =>
    // Skips items that couldn't be parsed; all their values are null.
    name !== null && quantity !== null && price !== null
      ? { name, amount: quantity, price, averagePrice: marketPrice }
      : [],
  );
  return <OffersSummaryLine marketOrBazaar="bazaar" offers={bazaarOffers} profilePageState={page} />;
});

/**
 * Amounts count units, not stacks: 3 units at $10 and 2 units at $5 give an amount of 5 and a
 * value of $40. An empty list gives 0 for both.
 */
const getOfferTotals = (offers: ItemOffer[]) => ({
  amount: offers.reduce((sum, stack) => sum + stack.amount, 0),
  value: offers.reduce((sum, stack) => sum + stack.amount * stack.price, 0),
});

const OffersSummaryLine = observer(({ marketOrBazaar, offers, profilePageState }: OffersProps) => {
  const [isOffersDialogOpen, setIsOffersDialogOpen] = useState(false);
  // Called before the early return, because the hooks must run in every render, with or without
  // offers.
  const shouldReserveLine = useShouldReserveLine(profilePageState, marketOrBazaar);
  // An empty list can mean that data is still loading or that nothing is for sale. The space is
  // kept only in the first case, and only if the saved layout allows it, so that the card doesn't
  // jump when the line arrives.
  if (offers.length === 0) return shouldReserveLine && <LinePlaceholder className="k-row" />;
  const { label, icon, open: openLabel } = salesChannels[marketOrBazaar];
  const { amount, value } = getOfferTotals(offers);
  return (
    <div className="k-row" data-line={marketOrBazaar}>
      <span className="k-key">{label}</span>
      <span>
        {offers.length === 1 ? "1 item" : `${formatInteger(amount)} items`}{" "}
        <span className="k-quiet">(${formatProfit(value)})</span>
      </span>
      <IconButton isSmall className="k-end" icon={icon} label={openLabel} onTap={() => setIsOffersDialogOpen(true)} />
      {isOffersDialogOpen && (
        <MarketOrBazaarOffersDialog
          marketOrBazaar={marketOrBazaar}
          offers={offers}
          profilePageState={profilePageState}
          onClose={() => setIsOffersDialogOpen(false)}
        />
      )}
    </div>
  );
});

/**
 * Needs no `observer`, because what it displays comes from plain props. When the line above it
 * renders with new offers, the open dialog gets them too.
 */
function MarketOrBazaarOffersDialog({
  marketOrBazaar,
  offers,
  profilePageState,
  onClose,
}: OffersProps & { onClose(): void }) {
  const { icon, title, path } = salesChannels[marketOrBazaar];
  const { amount, value } = getOfferTotals(offers);
  // Closes the dialog first, then launches the game page. A tap passes true and a long press
  // false, which `launchBrowser` receives as `shortTap`.
  const openGamePage = (shortTap: boolean) => {
    onClose();
    profilePageState.launchBrowser({ url: getGameUrl(path), shortTap });
  };
  return (
    <KuvoDialog
      onClose={onClose}
      closesOnOutsideTap={false}
      badge={{ icon }}
      title={
        <span className="k-line" style={{ justifyContent: "center" }}>
          {title}
          <IconButton
            isSmall
            icon={mdiOpenInApp}
            label="Open its page in the game"
            onTap={() => openGamePage(true)}
            onLongPress={() => openGamePage(false)}
          />
        </span>
      }
      actions={<Button onClick={onClose}>Close</Button>}
    >
      <p style={{ textAlign: "center", marginBottom: 8 }}>
        {formatCountWithUnit(amount, "item")}
        {offers.length > 1 && ` (${offers.length} stacks)`}
        <br />
        Total value ${formatProfit(value)}
      </p>
      <ul style={{ listStyle: "none", margin: 0, padding: 0, fontSize: "0.8125rem" }}>
        {offers.map((offer, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two offers may be identical
          <li key={index} style={{ padding: "8px 0", borderTop: "1px solid var(--line)", overflowWrap: "anywhere" }}>
            <OfferListEntry {...offer} />
          </li>
        ))}
      </ul>
    </KuvoDialog>
  );
}

function OfferListEntry({ name, amount, price, averagePrice }: ItemOffer) {
  // An unknown average counts as equal to the price, which keeps the subtraction valid; the
  // comparison is not rendered in that case. With a price of 900 and an average of 1000 the
  // difference is -100, shown as "$100 below market". The sign only selects word and color, as the
  // number itself goes through `Math.abs`.
  const priceDifference = price - (averagePrice ?? price);
  return (
    <>
      <b>
        {name} x{formatInteger(amount)}
      </b>
      <br />@ ${formatInteger(price)}
      {amount > 1 && ` ea. ($${formatInteger(amount * price)})`}
      {averagePrice !== null && (
        <>
          <br />
          <span className={priceDifference > 0 ? "k-green" : "k-orange"}>
            ${formatInteger(Math.abs(priceDifference))} {priceDifference > 0 ? "above" : "below"} market
          </span>
        </>
      )}
    </>
  );
}
