import { mdiBasketOutline, mdiOpenInApp, mdiStorefrontOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import type { UserItemMarketResponse } from "../../../models/api_v2/market_replies.ts";
import { ApiCallsV2 } from "../../../providers/api/api_calls_v2.ts";
import { ApiError } from "../../../providers/api/api_error.ts";
import { gameUrl } from "../../../services/open_link.ts";
import { formatProfit } from "../../../services/travel/profit_formatter.ts";
import { counted, grouped } from "../../../utils/numbers.ts";
import { IconButton } from "../../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../../widgets/common/kuvo_dialog.tsx";
import type { ProfilePageState, Question } from "../profile_page_state.ts";
import { LatePlace, useKeepsPlace } from "./late_line.tsx";

interface Stack {
  name: string;
  amount: number;
  price: number;
  /** What others ask; null: unknown. */
  usual: number | null;
}

const places = {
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
  place: keyof typeof places;
  stacks: Stack[];
  page: ProfilePageState;
}

const itemMarket: Question<UserItemMarketResponse> = async () => {
  const reply = await ApiCallsV2.getUserMarketItemsApi_v2();
  return reply === null || reply instanceof ApiError ? undefined : reply;
};

/** What the player offers on the item market, as a line of the status card. */
export const MarketStatusCard = observer(({ page }: { page: ProfilePageState }) => {
  const stacks = (page.answer(itemMarket)?.itemmarket ?? []).map(({ item, amount, price, averagePrice }) => ({
    name: item.name,
    amount,
    price,
    usual: averagePrice,
  }));
  return <OffersLine place="market" stacks={stacks} page={page} />;
});

/** The same for the player's bazaar. */
export const BazaarStatusCard = observer(({ page }: { page: ProfilePageState }) => {
  const stacks = (page.misc?.bazaar ?? []).flatMap(({ name, quantity, price, marketPrice }) =>
    // One that can't be read has no values at all.
    name !== null && quantity !== null && price !== null ? { name, amount: quantity, price, usual: marketPrice } : [],
  );
  return <OffersLine place="bazaar" stacks={stacks} page={page} />;
});

const totalsOf = (stacks: Stack[]) => ({
  amount: stacks.reduce((sum, stack) => sum + stack.amount, 0),
  value: stacks.reduce((sum, stack) => sum + stack.amount * stack.price, 0),
});

const OffersLine = observer(({ place, stacks, page }: Props) => {
  const [open, setOpen] = useState(false);
  const keepsPlace = useKeepsPlace(page, place);
  if (stacks.length === 0) return keepsPlace && <LatePlace className="k-row" />;
  const { label, icon, open: openLabel } = places[place];
  const { amount, value } = totalsOf(stacks);
  return (
    <div className="k-row" data-line={place}>
      <span className="k-key">{label}</span>
      <span>
        {stacks.length === 1 ? "1 item" : `${grouped(amount)} items`}{" "}
        <span className="k-quiet">(${formatProfit(value)})</span>
      </span>
      <IconButton small className="k-end" path={icon} label={openLabel} onTap={() => setOpen(true)} />
      {open && <OffersDialog place={place} stacks={stacks} page={page} onClose={() => setOpen(false)} />}
    </div>
  );
});

function OffersDialog({ place, stacks, page, onClose }: Props & { onClose(): void }) {
  const { icon, title, path } = places[place];
  const { amount, value } = totalsOf(stacks);
  const go = (shortTap: boolean) => {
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
            small
            path={mdiOpenInApp}
            label="Open its page in the game"
            onTap={() => go(true)}
            onLongPress={() => go(false)}
          />
        </span>
      }
      actions={<Button onClick={onClose}>Close</Button>}
    >
      <p style={{ textAlign: "center", marginBottom: 8 }}>
        {counted(amount, "item")}
        {stacks.length > 1 && ` (${stacks.length} stacks)`}
        <br />
        Total value ${formatProfit(value)}
      </p>
      <ul style={{ listStyle: "none", margin: 0, padding: 0, fontSize: "0.8125rem" }}>
        {stacks.map((stack, row) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the same item may be offered twice at one price
          <li key={row} style={{ padding: "8px 0", borderTop: "1px solid var(--line)", overflowWrap: "anywhere" }}>
            <Offer {...stack} />
          </li>
        ))}
      </ul>
    </KuvoDialog>
  );
}

function Offer({ name, amount, price, usual }: Stack) {
  const above = price - (usual ?? price);
  return (
    <>
      <b>
        {name} x{grouped(amount)}
      </b>
      <br />@ ${grouped(price)}
      {amount > 1 && ` ea. ($${grouped(amount * price)})`}
      {usual !== null && (
        <>
          <br />
          <span className={above > 0 ? "k-green" : "k-orange"}>
            ${grouped(Math.abs(above))} {above > 0 ? "above" : "below"} market
          </span>
        </>
      )}
    </>
  );
}
