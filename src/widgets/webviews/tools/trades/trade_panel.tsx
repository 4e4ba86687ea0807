import "./trades.css";
import { mdiAlert, mdiChartLine, mdiHomeOutline, mdiInformationOutline, mdiRefresh } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../../../config/registry.ts";
import type { CurrentSitePrices, OpenTrade } from "../../../../providers/trades/open_trade.ts";
import { getItemSumIfTotalDiffers, type MatchedItem } from "../../../../providers/trades/site_prices.ts";
import { sumAmounts, type TradeItem, type TradeSide } from "../../../../providers/trades/trade_sides.ts";
import type { TradeSite } from "../../../../providers/trades/trade_sites.ts";
import { formatDollars, formatInteger } from "../../../../utils/numbers.ts";
import { showBrowserToast, toastPalette } from "../../../../utils/toasts.ts";
import { Icon } from "../../../common/icon.tsx";
import { IconButton } from "../../../common/icon_button.tsx";
import { TryAgainButton } from "../../../common/status_messages.tsx";
import { FoldingPanel } from "../panels/folding_panel.tsx";
import { CopyAmountButton } from "./copy_amount_button.tsx";
import { CopyAndEditReceiptButtons } from "./receipt_buttons.tsx";

interface TradeProps {
  trade: OpenTrade;
}

export const TradePanel = observer(({ trade }: TradeProps) => {
  const { tradeSides, totalsCalculationError } = trade;
  return (
    <FoldingPanel
      title="Trade Calculator"
      status={<TradeSiteStatus trade={trade} />}
      alwaysShownContent={<TradeTotals trade={trade} />}
    >
      {totalsCalculationError === "" && tradeSides && (
        <div className="td-sides">
          <SideDetails side={tradeSides.left} />
          <SideDetailsWithSitePrices side={tradeSides.right} trade={trade} />
        </div>
      )}
    </FoldingPanel>
  );
});

const TradeSiteStatus = observer(({ trade: { tradeSite, currentSitePrices, sitePriceError } }: TradeProps) => {
  if (!tradeSite) return null;
  return (
    <span className="td-site">
      <b style={{ color: tradeSite.color }}>{tradeSite.name.toUpperCase()}</b>
      {currentSitePrices ? (
        <b className="k-green">SYNC'D</b>
      ) : sitePriceError ? (
        <b className="k-orange">ERROR</b>
      ) : (
        <span className="k-quiet">...</span>
      )}
    </span>
  );
});

/** The totals of both sides. Their height is reserved from the start, so that the page below moves only once. */
const TradeTotals = observer(({ trade }: TradeProps) => {
  const { tradeSides, totalsCalculationError, tradeSite } = trade;
  if (totalsCalculationError) {
    return (
      <p className="td-problem k-orange">
        {totalsCalculationError}{" "}
        <TryAgainButton variant="text" sendRequest={trade.refreshMarketValues} requestLogName="market values" />
      </p>
    );
  }
  return (
    <>
      <div className="td-sides td-totals">
        <SideTotal side={tradeSides?.left} />
        {tradeSite ? (
          <TradeSiteTotal side={tradeSides?.right} trade={trade} site={tradeSite} />
        ) : (
          <SideTotal side={tradeSides?.right} />
        )}
      </div>
      {tradeSite && <CopyTotalAndReceiptButtons side={tradeSides?.right} trade={trade} site={tradeSite} />}
    </>
  );
});

interface TotalProps {
  /** One side of the trade; undefined while unknown. */
  side: TradeSide | undefined;
}

const SideTotal = ({ side }: TotalProps) => (
  <div>
    <span className="td-total">
      <CopyAmountButton amount={side?.totalWithoutProperties} />
      <b className="k-green">{side ? formatDollars(side.totalWithoutProperties) : "..."}</b>
      <UnvaluedPropertiesMark side={side} />
    </span>
    <ItemsWithoutValue side={side} />
  </div>
);

/** Says that the side also contains properties, whose value isn't part of the total. */
const UnvaluedPropertiesMark = ({ side }: TotalProps) =>
  side &&
  side.properties.length > 0 && (
    <span className="k-green td-property" title="and property">
      (+ <Icon path={mdiHomeOutline} size="s" accessibleName="property" />)
    </span>
  );

/** Lists the items that are missing in the total because they have no market value. */
const ItemsWithoutValue = ({ side }: TotalProps) =>
  side &&
  side.unvaluedItemNames.length > 0 && (
    <small className="k-orange">without {side.unvaluedItemNames.join(", ")}: no market value</small>
  );

interface SiteProps extends TotalProps, TradeProps {
  site: TradeSite;
}

const TradeSiteTotal = observer(({ side, trade: { currentSitePrices, sitePriceError }, site }: SiteProps) => {
  const { tradeProfitsShown } = the("SettingsProvider");
  const marketValue = side ? formatDollars(side.totalWithoutProperties) : "...";
  const sitePrice = currentSitePrices?.sitePrices.total;
  return (
    <div>
      <small>
        <b>{sitePriceError ? "MARKET" : "LIST"}</b>
      </small>
      {sitePriceError ? (
        <b className="td-total k-green">
          {marketValue} <UnvaluedPropertiesMark side={side} />
        </b>
      ) : (
        <b
          className="td-total"
          style={{ color: currentSitePrices?.isAnythingOutsideSiteTotal ? "#ffa726" : site.color }}
        >
          {sitePrice === undefined ? "..." : formatDollars(sitePrice)}
        </b>
      )}
      {sitePriceError ? (
        <i className="k-orange">no prices by {site.name}</i>
      ) : (
        <i className={sitePrice === undefined || sitePrice < side!.totalWithoutProperties ? "k-green" : "k-orange"}>
          {marketValue} market price
        </i>
      )}
      <ItemsWithoutValue side={side} />
      {tradeProfitsShown && (
        <span className="td-profits" style={{ minHeight: site.hasProfits ? "2.6em" : "1.3em" }}>
          {currentSitePrices && side && <TradeSiteProfits side={side} prices={currentSitePrices} site={site} />}
        </span>
      )}
    </div>
  );
});

function TradeSiteProfits({ side, prices, site }: { side: TradeSide; prices: CurrentSitePrices; site: TradeSite }) {
  const { total, profit } = prices.sitePrices;
  const unknownProfit = <i className="k-orange">Cannot calculate profit!</i>;
  if (prices.isAnythingOutsideSiteTotal) return unknownProfit;
  return (
    <>
      {profit !== null && <i>{`${formatDollars(profit)} profit (${site.shortName})`}</i>}
      {side.unvaluedItemNames.length > 0 ? (
        unknownProfit
      ) : (
        <i>{formatDollars(side.totalWithoutProperties - total)} profit (market)</i>
      )}
    </>
  );
}

const CopyTotalAndReceiptButtons = observer(({ side, trade, site }: SiteProps) => {
  const { currentSitePrices, sitePriceError } = trade;
  return (
    <div className="td-row">
      {currentSitePrices?.isAnythingOutsideSiteTotal && (
        <span className="k-orange td-warning">
          <Icon path={mdiAlert} size="s" />
          EXPAND TO SEE MISSING ITEMS
        </span>
      )}
      <span className="td-buttons">
        <CopyAmountButton
          amount={sitePriceError ? side?.totalWithoutProperties : currentSitePrices?.sitePrices.total}
          captionIfRoom="Copy"
        />
        {sitePriceError ? (
          <SiteErrorDetailsAndRetryButtons trade={trade} site={site} />
        ) : (
          <CopyAndEditReceiptButtons trade={trade} site={site} />
        )}
      </span>
    </div>
  );
});

const SiteErrorDetailsAndRetryButtons = ({ trade, site }: TradeProps & { site: TradeSite }) => {
  const showErrorDetails = () => {
    const text = `There was an error contacting ${site.name}.\n\nDetails: ${trade.sitePriceError}`;
    showBrowserToast({ text, color: toastPalette.orange, seconds: 5 });
  };
  return (
    <>
      <IconButton
        icon={mdiInformationOutline}
        label="Details of what went wrong"
        captionIfRoom="Details"
        className="k-orange"
        onTap={showErrorDetails}
      />
      <IconButton
        icon={mdiRefresh}
        label={`Try again to ask ${site.name}`}
        captionIfRoom="Try again"
        onTap={trade.scheduleSiteRequest}
      />
    </>
  );
};

const SideDetailsWithSitePrices = observer(
  ({ side, trade: { tradeSite, currentSitePrices } }: TradeProps & { side: TradeSide }) => {
    if (!tradeSite || !currentSitePrices) return <SideDetails side={side} />;
    const { sitePrices, matchedItems, unpricedItems, isAnythingOutsideSiteTotal } = currentSitePrices;
    const itemSum = getItemSumIfTotalDiffers(sitePrices);
    const unmatchedSide = { ...side, items: unpricedItems };
    const unmatchedValue = sumAmounts([
      side.money,
      ...unpricedItems.map(({ total }) => total),
      ...side.shares.map(({ total }) => total),
    ]);
    const hasUnpricedParts =
      isAnythingOutsideSiteTotal &&
      (unpricedItems.length > 0 || side.money > 0 || side.shares.length + side.properties.length > 0);
    return (
      <div>
        {matchedItems.length > 0 && (
          <small style={{ color: tradeSite.color }}>
            <b>PRICED ITEMS</b>
          </small>
        )}
        {matchedItems.map((one, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list may contain an item twice
          <PricedItemLine key={index} {...one} site={tradeSite} />
        ))}
        {itemSum !== null && matchedItems.length > 0 && (
          <p className="k-orange">
            These items cost {formatDollars(itemSum)}. {tradeSite.name}'s total is {formatDollars(sitePrices.total)}.
          </p>
        )}
        {hasUnpricedParts && (
          <p className="k-orange td-missing">
            <b>
              <Icon path={mdiAlert} size="s" /> ITEMS NOT CONFIGURED IN {tradeSite.name.toUpperCase()}
            </b>{" "}
            (additional {formatDollars(unmatchedValue)} market value)
          </p>
        )}
        {(hasUnpricedParts || matchedItems.length === 0) && <SideDetails side={unmatchedSide} />}
      </div>
    );
  },
);

const PricedItemLine = observer(({ pricedItem, marketProfit, site }: MatchedItem & { site: TradeSite }) => {
  const { name, quantity, price, total, profit } = pricedItem;
  const areProfitsShown = the("SettingsProvider").tradeProfitsShown;
  return (
    <p>
      <span style={{ color: site.color }}>{formatNameWithCount(name, quantity)}</span>
      <ItemValue total={total} unitValue={price} quantity={quantity} />
      {areProfitsShown && profit !== null && <i>{`${formatDollars(profit)} profit (${site.shortName})`}</i>}
      {areProfitsShown && marketProfit !== null && <i>{formatDollars(marketProfit)} profit (market)</i>}
    </p>
  );
});

const formatNameWithCount = (name: string, quantity: number) =>
  quantity > 1 ? `${name} x${formatInteger(quantity)}` : name;
const unitValueFormat = new Intl.NumberFormat("en-US", { maximumFractionDigits: 2 });

const ItemValue = ({ total, unitValue, quantity }: { total: number; unitValue: number; quantity: number }) => (
  <span className="k-green">
    {total > 0 ? formatDollars(total) : "no market value"}
    {quantity > 1 && unitValue > 0 && (
      <small style={{ whiteSpace: "nowrap" }}> (@ ${unitValueFormat.format(unitValue)})</small>
    )}
  </span>
);

const ItemLine = ({ name, quantity, unitValue, total }: TradeItem) => (
  <p>
    {formatNameWithCount(name, quantity)}
    <ItemValue total={total} unitValue={unitValue} quantity={quantity} />
  </p>
);

function SideDetails({ side: { money, items, properties, shares } }: { side: TradeSide }) {
  const isEmpty = money === 0 && items.length + properties.length + shares.length === 0;
  return (
    <div>
      {isEmpty && <p className="k-orange">No items found</p>}
      {items.map((item, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list may contain an item twice
        <ItemLine key={index} {...item} />
      ))}
      {money > 0 && <p className="k-green">{formatDollars(money)} in cash</p>}
      {properties.map(({ name, happiness }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list may contain equal properties
        <p key={index}>
          <span className="k-orange td-property">
            <Icon path={mdiHomeOutline} size="s" /> {name}
          </span>
          <span className="k-green">{happiness}</span>
        </p>
      ))}
      {shares.map((share, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list may contain equal shares
        <p key={index}>
          <span className="td-share">
            <Icon path={mdiChartLine} size="s" /> {share.name}
            {share.quantity > 0 && ` x${formatInteger(share.quantity)}`}
          </span>
          <ItemValue {...share} />
        </p>
      ))}
    </div>
  );
}
