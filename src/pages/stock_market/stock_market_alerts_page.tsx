/*
 * Renders the stock market page: the main alert switch, a summary of the portfolio and one card
 * per stock. The page component creates a single StockMarketState, fills it while the page is
 * visible and hands it down; the components below are MobX observers that read it directly, so new
 * prices reach them without changed props. Until canShowStocks is true, an error or loading
 * message takes the place of the list. After that, a failed request merely adds a notice above the
 * list, and the earlier data stays.
 */
import "./stock_market.css";
import { mdiOpenInNew } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useEffect, useMemo, useState } from "react";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { switchAlertWithActivationToast } from "../../providers/notifications/alert_switch.ts";
import { analytics } from "../../services/analytics.ts";
import { getGameUrl, openLink } from "../../services/open_link.ts";
import { formatProfit } from "../../services/travel/profit_formatter.ts";
import { taskTicker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { CardGrid } from "../../widgets/common/card_grid.tsx";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoBrowserIcon } from "../../widgets/common/kuvo_browser_icon.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { usePageHandle } from "../../widgets/common/page_handle.ts";
import { PullToRefreshListener } from "../../widgets/common/pull_to_refresh.tsx";
import { ErrorMessage, LoadingMessage, StaleNotice, TryAgainButton } from "../../widgets/common/status_messages.tsx";
import { useIsPageVisible } from "../../widgets/common/use_is_page_visible.ts";
import { useRetryEvery30Seconds } from "../../widgets/common/use_retries.ts";
import { LocalGameLacksAlertWarning } from "../../widgets/notifications/unsupported_alert_warning.tsx";
import { getMainPriceAlertsSwitch } from "./save_share_alerts.ts";
import { SharePriceCard } from "./share_price_card.tsx";
import { StockMarketState } from "./stock_market_state.ts";

/** Interval for loading prices, which the game updates once a minute. */
const priceRefreshIntervalSeconds = 60;

/** Lists all stocks with the user's shares and price alerts. The page's state is reset when another player signs in. */
const StockMarketAlertsPage = observer(() => <StockMarketContent key={the("UserController").playerId} />);
export default StockMarketAlertsPage;

const StockMarketContent = observer(() => {
  // The initializer runs once per mount, so re-rendering keeps the loaded prices and the set of
  // open cards.
  const [state] = useState(() => new StockMarketState());
  // The scrolling element is held in React state instead of a plain ref, because the list and the
  // pull listener need it and can be rendered only after PageFrame has supplied it. Setting the
  // state triggers that second render.
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  // Wraps the element in the ref shape that PullToRefreshListener takes. The memo keeps the same
  // object until the element changes.
  const scrollerRef = useMemo(() => ({ current: scroller }), [scroller]);
  const isVisible = useIsPageVisible();
  // Starts again whenever the page becomes visible, so a returning user gets a full load at once
  // instead of waiting up to 60 seconds for the next tick.
  useEffect(() => {
    if (!isVisible) return;
    analytics.logScreenView("stockMarket");
    unawaited(state.loadStocksAndAlerts, "stocks");
    // Reloads prices and shares but not the alerts. The method can be passed without its object
    // because the state is created with autoBind. The returned value is the effect's cleanup,
    // which React calls when the page is hidden or unmounted.
    return taskTicker.runEverySeconds(priceRefreshIntervalSeconds, state.loadStocks);
  }, [isVisible, state]);
  const { canShowStocks, stocksApiError, isCloudUnreachable } = state;
  // Covers just the cloud, since a failed price request is repeated by the ticker above. The retry
  // also requests prices, but loadStocks joins a load that is still running instead of starting a
  // second one.
  useRetryEvery30Seconds(isVisible && isCloudUnreachable, state.loadStocksAndAlerts);
  const stockMarketUrl = getGameUrl("page.php?sid=stocks");
  // A page without a handle id is treated as a section of the drawer and gets no browser icon in
  // its app bar.
  const isDrawerSection = usePageHandle().id === undefined;
  return (
    <PageFrame
      title="Stock market alerts"
      scrollRef={setScroller}
      fixedContent={canShowStocks && <StaleDataNotice state={state} />}
      appBarButtons={
        <>
          {!isDrawerSection && <KuvoBrowserIcon />}
          <IconButton
            icon={mdiOpenInNew}
            label="Stock market in the game"
            captionIfRoom="Stock market"
            onTap={() => openLink(stockMarketUrl)}
            onLongPress={() => openLink(stockMarketUrl, "long")}
          />
        </>
      }
    >
      {scroller && (
        <PullToRefreshListener
          scrollerRef={scrollerRef}
          startRefresh={() => unawaited(state.loadStocksAndAlerts, "stocks")}
        />
      )}
      {canShowStocks ? (
        scroller && <StockListWithSummary state={state} scroller={scroller} />
      ) : stocksApiError || isCloudUnreachable ? (
        <ErrorMessage text="There was an error retrieving market share or alerts information.">
          <p>Please try again in a few minutes!</p>
          {stocksApiError && <p className="k-t12 k-quiet">{stocksApiError.zendraErrorDetails}</p>}
          <TryAgainButton sendRequest={state.loadStocksAndAlerts} requestLogName="stocks" />
        </ErrorMessage>
      ) : (
        <LoadingMessage />
      )}
    </PageFrame>
  );
});

/** Warns that prices or alerts may be out of date. */
const StaleDataNotice = observer(
  ({ state: { stocksApiError, isCloudUnreachable, loadStocksAndAlerts } }: { state: StockMarketState }) =>
    stocksApiError ? (
      <StaleNotice text={`The prices may be older: ${stocksApiError.zendraErrorDetails}`} />
    ) : isCloudUnreachable ? (
      <StaleNotice text="The server doesn't answer. These are your last known alerts.">
        <TryAgainButton sendRequest={loadStocksAndAlerts} requestLogName="stocks" />
      </StaleNotice>
    ) : null,
);

/**
 * Relies on the order of state.stocks, which puts owned stocks first: the first ownedStockCount
 * items are exactly the owned ones. With 3 owned stocks, the divider follows the third card; with
 * none, no top group is passed and there is no divider.
 */
const StockListWithSummary = observer(({ state, scroller }: { state: StockMarketState; scroller: HTMLElement }) => {
  const { stocks, ownedStockCount } = state;
  return (
    <>
      <PriceAlertsSwitch />
      <PortfolioSummary state={state} />
      <CardGrid
        scroller={scroller}
        items={stocks}
        getId={({ stockId }) => stockId ?? 0}
        topGroup={ownedStockCount > 0 ? { count: ownedStockCount, divider: <div className="sm-rule" /> } : undefined}
      >
        {(stock) => <SharePriceCard state={state} stock={stock} />}
      </CardGrid>
    </>
  );
});

const PriceAlertsSwitch = observer(() => {
  // Without a cloud the switch stays visible but disabled, and its help text gives the reason. The
  // prices below can still be shown, because canShowStocks doesn't wait for a cloud user then.
  const { hasCloud } = platform().config;
  const priceAlertSwitch = getMainPriceAlertsSwitch();
  return (
    <div className="sm-top">
      <SwitchRow
        label="Stock Market notification"
        help={
          hasCloud ? (
            <>
              Main toggle for the custom price alerts you set up below
              <LocalGameLacksAlertWarning />
            </>
          ) : (
            "Alerts need a server that this app doesn't have."
          )
        }
        disabled={!hasCloud}
        value={priceAlertSwitch.isAlertOn()}
        onChange={(on) => unawaited(switchAlertWithActivationToast(priceAlertSwitch, on), "stock alerts")}
      />
    </div>
  );
});

/**
 * The sign is written before the dollar sign, so the amount is formatted from its absolute value:
 * a gain of -1500 gives "Loss", a minus, the dollar sign and the formatted 1500 in red. A gain of
 * exactly 0 counts as a profit and is green. The dollar signs are literal text in the markup, not
 * template placeholders.
 */
const PortfolioSummary = observer(({ state: { totalValue, totalGain } }: { state: StockMarketState }) => (
  <div className="sm-top sm-sum">
    <h2>Traded Companies</h2>
    <p>
      Value: <b>${formatProfit(totalValue)}</b> - {totalGain < 0 ? "Loss" : "Profit"}:{" "}
      <b className={totalGain < 0 ? "k-red" : "k-green"}>
        {totalGain < 0 && "-"}${formatProfit(Math.abs(totalGain))}
      </b>
    </p>
  </div>
));
