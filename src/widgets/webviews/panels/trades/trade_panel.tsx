/*
 * Draws what both sides of an open trade are worth: totals as the figures of a folding panel, and
 * the single lines as its content. The parts keep no state of their own but read the `OpenTrade`
 * they are given, and redraw when it changes. The left side shows market values. The right side
 * changes to a trading site's prices once there is a `siteView`, and then also offers the receipt
 * buttons. A problem with reading the trade takes the place of the figures and hides the lines.
 */
import "./trades.css";
import { mdiAlert, mdiChartLine, mdiContentCopy, mdiHomeOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { the } from "../../../../config/registry.ts";
import { platform } from "../../../../platform/platform.ts";
import type { OpenTrade, SiteView } from "../../../../providers/trades/open_trade.ts";
import type { Matched } from "../../../../providers/trades/site_prices.ts";
import { sumOf, type TradeItem, type TradeSide } from "../../../../providers/trades/trade_lines.ts";
import type { TradeSite } from "../../../../providers/trades/trade_sites.ts";
import { dollars, grouped } from "../../../../utils/numbers.ts";
import { showBrowserToast, toastColors } from "../../../../utils/toasts.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import { Icon } from "../../../common/icon.tsx";
import { IconButton } from "../../../common/icon_button.tsx";
import { FoldingPanel } from "../folding_panel.tsx";
import { ReceiptButtons } from "./receipt_buttons.tsx";

interface Props {
  trade: OpenTrade;
}

export const TradePanel = observer(({ trade }: Props) => {
  const { sides, problem } = trade;
  return (
    <FoldingPanel title="Trade Calculator" right={<SiteState trade={trade} />} figures={<Figures trade={trade} />}>
      {problem === "" && sides && (
        <div className="td-sides">
          <Details side={sides.left} />
          <RightDetails side={sides.right} trade={trade} />
        </div>
      )}
    </FoldingPanel>
  );
});

/**
 * The fields are taken apart in the parameters, which is still inside the observed render, so MobX
 * tracks each of them.
 */
const SiteState = observer(({ trade: { site, siteView, sitePriceProblem, isAskingSite } }: Props) => {
  // Draws nothing for a site that hasn't been asked and has no result. The marks below are tested
  // one by one, so more than one can show, such as the dots beside an earlier result.
  if (!site || (!siteView && !sitePriceProblem && !isAskingSite)) return null;
  return (
    <span className="td-site">
      <b style={{ color: site.color }}>{site.name.toUpperCase()}</b>
      {isAskingSite && <span className="k-quiet">...</span>}
      {siteView && <b className="k-green">SYNC'D</b>}
      {sitePriceProblem && <b className="k-orange">ERROR</b>}
    </span>
  );
});

const Figures = observer(({ trade }: Props) => {
  const { sides, problem, siteView, site, sitePriceProblem } = trade;
  // Has to come before the test of `sides`: a failed reading may leave no sides, and the user
  // would see "Reading the trade..." with no button to try again.
  if (problem) {
    return (
      <p className="td-problem k-orange">
        {problem} <Button onClick={trade.readValues}>Try again</Button>
      </p>
    );
  }
  if (!sides) return <p className="td-problem k-quiet">Reading the trade...</p>;
  return (
    <>
      <div className="td-sides td-totals">
        <Total side={sides.left} />
        {site && siteView ? <ListTotal side={sides.right} view={siteView} site={site} /> : <Total side={sides.right} />}
      </div>
      {site && siteView && (
        <ReceiptButtons trade={trade} site={site} leading={<Copy amount={siteView.prices.total} word="Copy" />} />
      )}
      {site && sitePriceProblem && (
        <p className="td-problem k-orange">
          There was an error contacting {site.name}. Details: {sitePriceProblem}
        </p>
      )}
    </>
  );
});

/**
 * The toast waits for the copying, so it doesn't claim success if that fails. It names the same
 * text that went to the clipboard.
 */
function copyAmount(amount: number) {
  const text = grouped(amount);
  unawaited(async () => {
    await platform().hand.copy(text);
    const said = `The trade amount of ${text} was copied to clipboard!`;
    showBrowserToast({ text: said, color: toastColors.green, seconds: 5 });
  }, "copy");
}

const Copy = ({ amount, word }: { amount: number; word?: string }) => (
  <IconButton
    path={mdiContentCopy}
    label={`Copy ${grouped(amount)}`}
    word={word}
    className="k-quiet"
    onTap={() => copyAmount(amount)}
  />
);

/**
 * Properties are shown as an addition to the sum, not as part of it, and items without a value are
 * named below it.
 */
function Total({ side: { total, properties, unvalued } }: { side: TradeSide }) {
  return (
    <div>
      <span className="td-total">
        <Copy amount={total} />
        <b className="k-green">{dollars(total)}</b>
        {properties.length > 0 && (
          <span className="k-green" title="and property">
            (+ <Icon path={mdiHomeOutline} size="s" label="property" />)
          </span>
        )}
      </span>
      <Unvalued names={unvalued} />
    </div>
  );
}

/** The sum is right for what it holds, and says what it doesn't. */
const Unvalued = ({ names }: { names: readonly string[] }) =>
  names.length > 0 && <small className="k-orange">without {names.join(", ")}: no market value</small>;

interface ListTotalProps {
  side: TradeSide;
  view: SiteView;
  site: TradeSite;
}

/**
 * Sets the site's total against the market value of the same side. With a site total of 900,000
 * and a market value of 1,000,000, the market price is green and the market profit is 100,000. If
 * the site lacks prices for some items, its total is too low for such a comparison, so a note
 * replaces both profits. A null `prices.profit` leaves out only the site's own profit.
 */
const ListTotal = observer(({ side, view, site }: ListTotalProps) => {
  const { prices, isIncomplete } = view;
  const profits = the("SettingsProvider").tradeProfitsShown;
  return (
    <div>
      <small>
        <b>LIST</b>
      </small>
      <b className="td-total" style={{ color: isIncomplete ? "#ffa726" : site.color }}>
        {dollars(prices.total)}
      </b>
      {isIncomplete && (
        <span className="k-orange td-warning">
          <Icon path={mdiAlert} size="s" />
          EXPAND TO SEE MISSING ITEMS
        </span>
      )}
      <i className={prices.total < side.total ? "k-green" : "k-orange"}>{dollars(side.total)} market price</i>
      <Unvalued names={side.unvalued} />
      {profits && isIncomplete && <i className="k-orange">Cannot calculate profit!</i>}
      {profits && !isIncomplete && (
        <>
          {prices.profit !== null && <i>{`${dollars(prices.profit)} profit (${site.short})`}</i>}
          <i>{dollars(side.total - prices.total)} profit (market)</i>
        </>
      )}
    </div>
  );
});

/**
 * Lists the items that the site has prices for, then what is left with its market values. Without
 * a site or its view, the whole side is drawn like the left one.
 */
const RightDetails = observer(({ side, trade: { site, siteView } }: Props & { side: TradeSide }) => {
  if (!site || !siteView) return <Details side={side} />;
  const { matched, left, isIncomplete } = siteView;
  // Keeps the side's cash, properties and shares but only the unmatched items, so that no priced
  // item is listed twice.
  const rest = { ...side, items: left };
  // Cash of 500, an unmatched item worth 300 and shares worth 200 make 1,000. Properties don't
  // count here, as they have no value to add.
  const more = sumOf([side.money, ...left.map(({ total }) => total), ...side.shares.map(({ total }) => total)]);
  // An incomplete view alone isn't enough for the warning: there must also be something to list
  // under it. The rest is drawn without the warning too if nothing matched, so that the column
  // isn't empty.
  const isOver = isIncomplete && (left.length > 0 || side.money > 0 || side.shares.length + side.properties.length > 0);
  return (
    <div>
      {matched.length > 0 && (
        <small style={{ color: site.color }}>
          <b>PRICED ITEMS</b>
        </small>
      )}
      {matched.map((one) => (
        <Priced key={`${one.priced.itemId} ${one.priced.name}`} {...one} site={site} />
      ))}
      {isOver && (
        <p className="k-orange td-missing">
          <b>
            <Icon path={mdiAlert} size="s" /> ITEMS NOT CONFIGURED IN {site.name.toUpperCase()}
          </b>
          (additional {dollars(more)} market value)
        </p>
      )}
      {(isOver || matched.length === 0) && <Details side={rest} />}
    </div>
  );
});

/**
 * The two profits are independent: null leaves one out, while a profit of 0 is still shown. The
 * setting hides both.
 */
const Priced = observer(({ priced, marketProfit, site }: Matched & { site: TradeSite }) => {
  const { name, quantity, price, total, profit } = priced;
  const profits = the("SettingsProvider").tradeProfitsShown;
  return (
    <p>
      <span style={{ color: site.color }}>{withCount(name, quantity)}</span>
      <Worth total={total} unit={price} quantity={quantity} />
      {profits && profit !== null && <i>{`${dollars(profit)} profit (${site.short})`}</i>}
      {profits && marketProfit !== null && <i>{dollars(marketProfit)} profit (market)</i>}
    </p>
  );
});

/**
 * A single piece gets the bare name, two get "Teapot x2".
 */
const withCount = (name: string, quantity: number) => (quantity > 1 ? `${name} x${grouped(quantity)}` : name);
/**
 * Rounds to two decimals at most and adds no zeros: 1234.567 becomes "1,234.57" and 1234.5 becomes
 * "1,234.5".
 */
const sharePrice = new Intl.NumberFormat("en-US", { maximumFractionDigits: 2 });

/**
 * The price of one piece is added only where it tells more than the total. A total of 450 for 3
 * pieces at 150 gets the note "(@ $150)", and a single piece gets none. A total of 0 counts as no
 * known value.
 */
const Worth = ({ total, unit, quantity }: { total: number; unit: number; quantity: number }) => (
  <span className="k-green">
    {total > 0 ? dollars(total) : "no market value"}
    {quantity > 1 && unit > 0 && <small> (@ ${sharePrice.format(unit)})</small>}
  </span>
);

const Line = ({ name, quantity, unit, total }: TradeItem) => (
  <p>
    {withCount(name, quantity)}
    <Worth total={total} unit={unit} quantity={quantity} />
  </p>
);

/**
 * Lists items, cash, properties and shares in this order. Items and properties may repeat, so
 * their place is the key, but shares are keyed by name, which must therefore be unique within a
 * side.
 */
function Details({ side: { money, items, properties, shares } }: { side: TradeSide }) {
  // Cash counts as content, so a side that holds nothing else isn't called empty.
  const isEmpty = money === 0 && items.length + properties.length + shares.length === 0;
  return (
    <div>
      {isEmpty && <p className="k-orange">No items found</p>}
      {items.map((item, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: one item may stand in several lines
        <Line key={place} {...item} />
      ))}
      {money > 0 && <p className="k-green">{dollars(money)} in cash</p>}
      {properties.map(({ name, happiness }, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: there may be two of a kind
        <p key={place}>
          <span className="k-orange">
            <Icon path={mdiHomeOutline} size="s" /> {name}
          </span>
          <span className="k-green">{happiness}</span>
        </p>
      ))}
      {shares.map((share) => (
        <p key={share.name}>
          <span className="td-share">
            <Icon path={mdiChartLine} size="s" /> {share.name} x{grouped(share.quantity)}
          </span>
          <Worth {...share} />
        </p>
      ))}
    </div>
  );
}
