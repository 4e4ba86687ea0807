import { mdiBasketOutline, mdiOpenInApp, mdiStorefrontOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import type { UserItemMarketResponse } from "../../../models/api_v2/market_responses.ts";
import { ApiCallsV2 } from "../../../providers/api/api_calls_v2.ts";
import { ApiError } from "../../../providers/api/api_error.ts";
import { gameUrl } from "../../../services/open_link.ts";
import { formatProfit } from "../../../services/travel/profit_formatter.ts";
import { formatCount, formatInteger } from "../../../utils/numbers.ts";
import { IconButton } from "../../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../../widgets/common/kuvo_dialog.tsx";
import type { CardQuery, ProfilePageState } from "../profile_page_state.ts";
import { LinePlaceholder, useReservesLine } from "./line_placeholder.tsx";

interface OfferedStack {
  name: string;
  amount: number;
  price: number;
  /** Average market price; null if unknown. */
  averagePrice: number | null;
}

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

interface Props {
  channel: keyof typeof salesChannels;
  stacks: OfferedStack[];
  page: ProfilePageState;
}

const fetchItemMarket: CardQuery<UserItemMarketResponse> = async () => {
  const reply = await ApiCallsV2.getUserMarketItemsApi_v2();
  return reply === null || reply instanceof ApiError ? undefined : reply;
};

/** Summarizes the player's item market listings in a line of the status card. */
export const MarketStatusCard = observer(({ page }: { page: ProfilePageState }) => {
  const stacks = (page.getQueryResult(fetchItemMarket)?.itemmarket ?? []).map(
    ({ item, amount, price, averagePrice }) => ({
      name: item.name,
      amount,
      price,
      averagePrice,
    }),
  );
  return <OffersLine channel="market" stacks={stacks} page={page} />;
});

/** Summarizes the player's bazaar in a line of the status card. */
export const BazaarStatusCard = observer(({ page }: { page: ProfilePageState }) => {
  const stacks = (page.misc?.bazaar ?? []).flatMap(({ name, quantity, price, marketPrice }) =>
    // Skips items that couldn't be parsed; all their values are null.
    name !== null && quantity !== null && price !== null
      ? { name, amount: quantity, price, averagePrice: marketPrice }
      : [],
  );
  return <OffersLine channel="bazaar" stacks={stacks} page={page} />;
});

const getTotals = (stacks: OfferedStack[]) => ({
  amount: stacks.reduce((sum, stack) => sum + stack.amount, 0),
  value: stacks.reduce((sum, stack) => sum + stack.amount * stack.price, 0),
});

const OffersLine = observer(({ channel, stacks, page }: Props) => {
  const [open, setOpen] = useState(false);
  const reservesLine = useReservesLine(page, channel);
  if (stacks.length === 0) return reservesLine && <LinePlaceholder className="k-row" />;
  const { label, icon, open: openLabel } = salesChannels[channel];
  const { amount, value } = getTotals(stacks);
  return (
    <div className="k-row" data-line={channel}>
      <span className="k-key">{label}</span>
      <span>
        {stacks.length === 1 ? "1 item" : `${formatInteger(amount)} items`}{" "}
        <span className="k-quiet">(${formatProfit(value)})</span>
      </span>
      <IconButton isSmall className="k-end" path={icon} label={openLabel} onTap={() => setOpen(true)} />
      {open && <OffersDialog channel={channel} stacks={stacks} page={page} onClose={() => setOpen(false)} />}
    </div>
  );
});

function OffersDialog({ channel, stacks, page, onClose }: Props & { onClose(): void }) {
  const { icon, title, path } = salesChannels[channel];
  const { amount, value } = getTotals(stacks);
  const openGamePage = (shortTap: boolean) => {
    onClose();
    page.launchBrowser({ url: gameUrl(path), shortTap });
  };
  return (
    <KuvoDialog
      onClose={onClose}
      dismissible={false}
      badge={{ path: icon }}
      title={
        <span className="k-line" style={{ justifyContent: "center" }}>
          {title}
          <IconButton
            isSmall
            path={mdiOpenInApp}
            label="Open its page in the game"
            onTap={() => openGamePage(true)}
            onLongPress={() => openGamePage(false)}
          />
        </span>
      }
      actions={<Button onClick={onClose}>Close</Button>}
    >
      <p style={{ textAlign: "center", marginBottom: 8 }}>
        {formatCount(amount, "item")}
        {stacks.length > 1 && ` (${stacks.length} stacks)`}
        <br />
        Total value ${formatProfit(value)}
      </p>
      <ul style={{ listStyle: "none", margin: 0, padding: 0, fontSize: "0.8125rem" }}>
        {stacks.map((stack, row) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two offers may be identical
          <li key={row} style={{ padding: "8px 0", borderTop: "1px solid var(--line)", overflowWrap: "anywhere" }}>
            <Offer {...stack} />
          </li>
        ))}
      </ul>
    </KuvoDialog>
  );
}

function Offer({ name, amount, price, averagePrice }: OfferedStack) {
  const difference = price - (averagePrice ?? price);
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
          <span className={difference > 0 ? "k-green" : "k-orange"}>
            ${formatInteger(Math.abs(difference))} {difference > 0 ? "above" : "below"} market
          </span>
        </>
      )}
    </>
  );
}
