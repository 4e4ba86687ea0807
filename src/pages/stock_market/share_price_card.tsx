/*
 * Shows one stock as an expandable card, with its price and the owned shares in the header and the
 * two alert prices in the body. Whether the card is open is kept in StockMarketState under the
 * stock's acronym, so the card itself holds no state. The edit button opens the SharePriceDialog
 * by name through Navigation and passes it the same stock object.
 */
import { mdiPencilOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { StockMarketStock } from "../../models/stock_market/stock_market_model.ts";
import { platform } from "../../platform/platform.ts";
import { formatProfit } from "../../services/travel/profit_formatter.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ExpandableCard } from "../../widgets/common/expandable_card.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { formatWithMinOneDecimal } from "./price_alerts.ts";
import { getOwnedSharesValueOfStock, type StockMarketState } from "./stock_market_state.ts";

/** Card of a stock: its price, the user's shares and the price alerts. */
export const SharePriceCard = observer(({ state, stock }: { state: StockMarketState; stock: StockMarketStock }) => {
  const { alertGain, alertLoss, owned } = stock;
  // Also the key of the card's open state, so isCardOpen and toggleCard must get the same string.
  const acronym = stock.acronym ?? "";
  const name = HtmlParser.fix(stock.name ?? "");
  const openAlertDialog = () => the("Navigation").openDialog("SharePriceDialog", { stock });
  return (
    <ExpandableCard
      accessibleName={name}
      isOpen={state.isCardOpen(acronym)}
      onToggle={() => state.toggleCard(acronym)}
      className={alertGain !== null || alertLoss !== null ? "sm-watched" : ""}
      header={
        <>
          <div className="k-grow sm-facts">
            <h3>
              <small>({acronym})</small> <span className="k-cut">{name}</span>
            </h3>
            <p>
              Price: <b>${formatWithMinOneDecimal(stock.currentPrice ?? 0)}</b>{" "}
              {owned === 1 && <GainLabel stock={stock} />}
            </p>
          </div>
          {owned === 1 && <OwnedSharesCountAndValue stock={stock} />}
        </>
      }
    >
      <div className="sm-alerts">
        <AlertPriceLabel label="Gain alert:" price={alertGain} />
        <AlertPriceLabel label="Loss alert:" price={alertLoss} />
        <Button
          variant="outlined"
          aria-label={`Edit the alerts of ${name}`}
          disabled={!platform().config.hasCloud}
          startIcon={<Icon path={mdiPencilOutline} />}
          onClick={() => unawaited(openAlertDialog, "stock alert")}
        >
          Edit
        </Button>
      </div>
    </ExpandableCard>
  );
});

/**
 * Drops the cents toward zero and shows a loss by colour, as the amount loses its minus sign; the
 * percentage keeps its own. A gain of -1234.56 turns red and passes 1234 to formatProfit, while
 * -0.6 becomes zero and stays green.
 */
function GainLabel({ stock: { gain, percentageGain } }: { stock: StockMarketStock }) {
  const wholeGain = Math.trunc(gain ?? 0);
  return (
    <span className={wholeGain < 0 ? "k-red" : "k-green"}>
      [${formatProfit(Math.abs(wholeGain))}, {(percentageGain ?? 0).toFixed(2)}%]
    </span>
  );
}

/**
 * Shows up to 999 shares as the exact number; from 1000 on, the count goes through formatProfit
 * like the value.
 */
function OwnedSharesCountAndValue({ stock }: { stock: StockMarketStock }) {
  const ownedShares = stock.sharesOwned ?? 0;
  return (
    <p className="k-green sm-owned">
      OWNED (x{ownedShares > 999 ? formatProfit(ownedShares) : ownedShares})
      <b>${formatProfit(getOwnedSharesValueOfStock(stock))}</b>
    </p>
  );
}

/**
 * Only null means that no alert is set. The price appears as stored, so 25 reads "$25", without
 * the added decimal of the card's price.
 */
const AlertPriceLabel = ({ label, price }: { label: string; price: number | null }) => (
  <p className="k-grow">
    {label}
    <b>{price === null ? "not set" : `$${price}`}</b>
  </p>
);
