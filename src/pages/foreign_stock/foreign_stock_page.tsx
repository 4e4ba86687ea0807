/*
 * Renders the list of stocks in foreign shops with its app bar, banners, dialogs and filter
 * summary. One page state per mounted page holds the loaded data, the result of the last load and
 * the limit to a single country, while the order, the filters and the hidden stocks come from the
 * shared ForeignStockChoices. Effects tell the state whether the page is in front and start loads
 * when it becomes visible. The components are MobX observers, so a change to a value they read
 * renders them again.
 */
import "./foreign_stock.css";
import {
  mdiAirplaneLanding,
  mdiAirplaneOff,
  mdiBagSuitcase,
  mdiCog,
  mdiEye,
  mdiFilterOff,
  mdiFilterVariant,
  mdiRefresh,
  mdiSortVariant,
} from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useEffect, useMemo, useState } from "react";
import { the } from "../../config/registry.ts";
import { stockSortOptions } from "../../models/travel/foreign_stock_sort.ts";
import { hasConfiguredStockWebsites, stockWebsiteNames } from "../../providers/foreign_stocks/stock_sources.ts";
import { analytics } from "../../services/analytics.ts";
import { isTourismDay } from "../../services/travel/tourism_day.ts";
import { formatCountWithUnit } from "../../utils/numbers.ts";
import { toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { CardGrid } from "../../widgets/common/card_grid.tsx";
import { showUnseenTourSteps, type TourStep } from "../../widgets/common/guided_tour.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoBrowserIcon } from "../../widgets/common/kuvo_browser_icon.tsx";
import { MenuButton } from "../../widgets/common/menu_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { usePageHandle } from "../../widgets/common/page_handle.ts";
import { PullToRefreshListener } from "../../widgets/common/pull_to_refresh.tsx";
import {
  EmptyMessage,
  ErrorMessage,
  LoadingMessage,
  StaleNotice,
  TryAgainButton,
} from "../../widgets/common/status_messages.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import { useIsPageInFront, useIsPageVisible } from "../../widgets/common/use_is_page_visible.ts";
import { useRetryEvery30Seconds } from "../../widgets/common/use_retries.ts";
import { FilterBarWithSheet } from "../../widgets/list_sheet/filter_bar.tsx";
import { ForeignStockPageState } from "./foreign_stock_page_state.ts";
import { HiddenStocksAndItemsDialog } from "./hidden_stocks_dialog.tsx";
import { StockCard } from "./stock_card.tsx";
import { StockFilters } from "./stock_filters.tsx";
import { StocksOptionsDialog } from "./stocks_options_dialog.tsx";
import { appendAgo, formatAgeUnlessUnderMinute } from "./time_texts.ts";

/**
 * The tour steps find their targets by CSS selector, so the cards get a second to appear before
 * the tour looks for them.
 */
const guidedTourDelayMs = 1000;
/**
 * Each step is remembered under its own idStoredWhenSeen, so changing an id shows that step again
 * to players who have seen it. The selectors must match elements of the page. The array is built
 * once, when the module loads, so the choice between "Use the card's menu" and "Swipe right" stays
 * the same even if a mouse is connected later.
 */
const guidedTourSteps: readonly TourStep[] = [
  {
    idStoredWhenSeen: "foreign_flagIcon",
    targetSelector: ".fs-flag",
    title: "Travel Agency",
    text: "Tap any flag to access the Travel Agency directly from this section!",
  },
  {
    idStoredWhenSeen: "foreign_moneyIcon",
    targetSelector: ".fs-cash",
    title: "Quick money check",
    text: "Tap to see if you need to carry some more money before your departure. If you do, a button there leads to your vaults.",
  },
  {
    idStoredWhenSeen: "foreign_expandIcon",
    targetSelector: ".fs-card .k-opening-key",
    title: "Detailed view",
    text: "Tap to expand the item card and learn more details about your travel and stock!",
  },
  {
    idStoredWhenSeen: "foreign_swipeToHide",
    targetSelector: ".fs-card",
    title: "Hide what you don't want",
    text: `${window.matchMedia("(any-hover: hover)").matches ? "Use the card's menu" : "Swipe right"} to hide stocks you don't want to see.

You can restore them later at any time by using the 'eye' icon in the app bar.`,
  },
];

interface PageStateProps {
  pageState: ForeignStockPageState;
}

/** Lists items that shops abroad sell, with the profit of a trip to buy each. */
const ForeignStockPage = observer(({ destinationCountry }: { destinationCountry?: string }) => {
  // The initializer runs on the first render only, so a later change of destinationCountry has no
  // effect on a page that is already mounted.
  const [pageState] = useState(() => new ForeignStockPageState(destinationCountry));
  // Held in state rather than in a ref, because the list and the pull-to-refresh listener need the
  // element itself. Storing it renders the page again, this time with both of them.
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  // One value for both dialogs means that at most one of them is open.
  const [openedDialog, setOpenedDialog] = useState<"" | "hidden" | "options">("");
  const { close } = usePageHandle<"ForeignStockPage">();
  const stockChoices = the("ForeignStockChoices");
  // The page doesn't wait for the alerts and reminders, so the stocks can appear before them. Here
  // and below, methods such as dispose and load are passed without their object, so they must work
  // without being called on it.
  useEffect(() => {
    analytics.logScreenView("foreign_stock");
    unawaited(the("FirestoreHelper").loadDocument, "restock alerts");
    unawaited(the("DepartureReminders").reminders.loadReminders, "boarding calls");
    // Runs when the page unmounts. After that, a load that is still waiting to repeat a failed
    // request gives up instead.
    return pageState.dispose;
  }, [pageState]);
  const isInFront = useIsPageInFront();
  // Lets the state close its messages while another page covers this one. React takes whatever
  // this arrow function returns for a cleanup function, so setInFront must return either nothing
  // or such a function.
  useEffect(() => pageState.setInFront(isInFront), [pageState, isInFront]);
  const isVisible = useIsPageVisible();
  // Runs when the page is first shown and at each return to it. It calls loadIfStale rather than
  // load, so that a short look at another page doesn't have to cost new requests.
  useEffect(() => {
    if (isVisible) unawaited(pageState.loadIfStale, "foreign stocks");
  }, [pageState, isVisible]);
  // Retries end when a load succeeds or the page is no longer visible. They also run while older
  // stocks are on display, because a failed refresh sets hasFailed without removing the data.
  useRetryEvery30Seconds(isVisible && pageState.hasFailed, pageState.load);
  // The pull-to-refresh listener expects a ref object. Memoizing it keeps the same object for as
  // long as the element stays the same, instead of handing over a new one at each render.
  const scrollerRef = useMemo(() => ({ current: scroller }), [scroller]);
  // Stays true when a later refresh fails. The body checks this before hasFailed, so the player
  // keeps the list, with a notice above it, and sees the full error message only if nothing has
  // ever loaded.
  const hasStockData = pageState.stockData !== null;
  // The dialog covers both stocks hidden in one country and items hidden everywhere, so either
  // kind is enough to enable its button.
  const hasHiddenStocks = stockChoices.hiddenStocks.length + stockChoices.itemIdsHiddenEverywhere.length > 0;
  return (
    <PageFrame
      title="Foreign Stock"
      scrollRef={setScroller}
      appBarButtons={
        <>
          <KuvoBrowserIcon />
          <MenuButton
            icon={mdiSortVariant}
            label="Sort stocks"
            captionIfRoom="Sort"
            actions={stockSortOptions.map(([sort, label]) => ({
              label,
              isChosen: sort === stockChoices.currentSort,
              // Changing the shared choice is enough: visibleStocks follows the new order at once,
              // without another load.
              run: () => stockChoices.setSortOrder(sort),
            }))}
          />
          <IconButton
            icon={mdiEye}
            label="Hidden stocks"
            captionIfRoom="Hidden"
            disabled={!hasHiddenStocks}
            onTap={() => setOpenedDialog("hidden")}
          />
          <IconButton icon={mdiCog} label="Options" captionIfRoom onTap={() => setOpenedDialog("options")} />
        </>
      }
      fixedContent={
        hasStockData && (
          <>
            <DataSourceLine pageState={pageState} />
            {pageState.failedServerKind && (
              <StaleNotice text={staleDataTextsByFailedServer[pageState.failedServerKind]} />
            )}
          </>
        )
      }
      footer={hasStockData && <StockFilterSummaryBar pageState={pageState} />}
    >
      {scroller && (
        <PullToRefreshListener
          scrollerRef={scrollerRef}
          startRefresh={() => unawaited(pageState.load, "foreign stocks")}
        />
      )}
      {hasStockData && scroller ? (
        <>
          <TourismDayBanner pageState={pageState} />
          <SingleCountryFilterBanner pageState={pageState} />
          <StockList
            pageState={pageState}
            scroller={scroller}
            onFlagTap={(shortTap) => close({ flagPressed: true, shortTap })}
          />
        </>
      ) : pageState.hasFailed ? (
        <ErrorMessage
          icon={mdiAirplaneOff}
          text={
            hasConfiguredStockWebsites()
              ? "There was an error getting the information, please try again later or pull to refresh!"
              : "No source for foreign stocks is configured. Add the address of OVIK or Prometheus to your configuration file."
          }
        >
          <TryAgainButton sendRequest={pageState.load} requestLogName="foreign stocks" />
        </ErrorMessage>
      ) : (
        <LoadingMessage text="Fetching data..." />
      )}
      {openedDialog === "hidden" && (
        <HiddenStocksAndItemsDialog allGameItemsById={pageState.allGameItemsById} onClose={() => setOpenedDialog("")} />
      )}
      {openedDialog === "options" && <StocksOptionsDialog onClose={() => setOpenedDialog("")} />}
    </PageFrame>
  );
});
export default ForeignStockPage;

/**
 * The keys are the possible values of failedServerKind, so a new kind of failure needs a text
 * here. The constant may stand below the component that uses it, because the lookup happens during
 * rendering, after the module has run.
 */
const staleDataTextsByFailedServer = {
  sources: "The stocks may be older: no source answers.",
  game: "The stocks may be older: the game doesn't answer.",
};

/** Shows the age and source of the stock data, and a refresh button. */
const DataSourceLine = observer(({ pageState: { stockData, load, isLoading, showPageToast } }: PageStateProps) => {
  // The assertion holds because the page renders this line only once it has stock data.
  const { source, timestamp } = stockData!;
  // The timestamp is in seconds and the clock in milliseconds. Data reported 120 seconds ago
  // therefore gives an age of 120,000.
  const dataAge = useClockValue((now) => formatAgeUnlessUnderMinute(now - timestamp * 1000));
  // A source is either "cloud", meaning a stored copy, or the key of a stock website. The cloud
  // has to be ruled out first, since only the websites are looked up in stockWebsiteNames.
  return (
    <div className="fs-source">
      <span>Last server update: {appendAgo(dataAge)}</span>
      <IconButton
        isSmall
        iconSize="s"
        icon={mdiRefresh}
        label={isLoading ? "Refreshing" : "Refresh"}
        className={isLoading ? "fs-busy" : ""}
        onTap={() => unawaited(load, "foreign stocks")}
      />
      {source === "cloud" ? (
        <b className="k-red">CACHED DATA</b>
      ) : (
        <button
          type="button"
          className="k-tap"
          onClick={() =>
            showPageToast({
              text: `Data provided by ${stockWebsiteNames[source]}`,
              color: toastPalette.blue,
              seconds: 4,
            })
          }
        >
          PROVIDER <b>{stockWebsiteNames[source]}</b>
        </button>
      )}
    </div>
  );
});

const TourismDayBanner = observer(({ pageState: { capacity } }: PageStateProps) => {
  // Depends on the clock, so the banner can appear while the page is open, just as the capacity
  // changes then.
  const isTourismDayNow = useClockValue(isTourismDay);
  // On Tourism Day the state's capacity is already doubled, so half of it is the usual one: a
  // capacity of 38 reads "19 → 38".
  if (!isTourismDayNow) return null;
  return (
    <div className="fs-banner">
      <Icon path={mdiBagSuitcase} className="k-orange" />
      <p className="k-grow">
        Tourism Day: capacity doubled ({capacity / 2} → {capacity})<br />
        <small>(affects total cost and profit calculations)</small>
      </p>
    </div>
  );
});

/**
 * Says why the page is limited to one country, which can follow from a flight, a hospital stay
 * abroad or the destination the page was opened for. Once the limit is removed, the chosen
 * countries count again, so the stocks of a country that the player has hidden disappear.
 */
const SingleCountryFilterBanner = observer(
  ({ pageState: { singleCountryFilter, disableSingleCountryFilter } }: PageStateProps) => {
    if (!singleCountryFilter) return null;
    return (
      <div className="fs-banner">
        <Icon path={mdiAirplaneLanding} className="k-orange" />
        <p className="k-grow">
          Showing only {singleCountryFilter.shownCountryName} stocks {singleCountryFilter.whyOnlyThisCountry}
        </p>
        <IconButton
          icon={mdiFilterOff}
          label="Remove this filter for the current session"
          className="k-orange"
          onTap={disableSingleCountryFilter}
        />
      </div>
    );
  },
);

interface StockListProps extends PageStateProps {
  scroller: HTMLElement;
  /**
   * Called for a tap on a card's flag. The page responds by closing and hands shortTap to whoever
   * opened it.
   */
  onFlagTap(shortTap: boolean): void;
}

/** Lists the visible stocks. The guided tour starts once any are shown. */
const StockList = observer(({ pageState, scroller, onFlagTap }: StockListProps) => {
  const { visibleStocks } = pageState;
  const hasVisibleStocks = visibleStocks.length > 0;
  // Depends on whether there are stocks, not on the list itself, so sorting or refreshing doesn't
  // restart the timer. If the last stock is filtered out or the list unmounts within the second,
  // the cleanup cancels the tour, which would have no cards to point at.
  useEffect(() => {
    if (!hasVisibleStocks) return;
    const tourTimer = window.setTimeout(() => showUnseenTourSteps(guidedTourSteps), guidedTourDelayMs);
    return () => window.clearTimeout(tourTimer);
  }, [hasVisibleStocks]);
  // Must stay below the effect, because React needs the same hooks at each render. The list is
  // rendered only with loaded data, so an empty one is put down to the filters.
  if (!hasVisibleStocks) {
    const text = "No foreign stocks match your filters.";
    return <EmptyMessage icon={mdiFilterVariant} text={text} />;
  }
  // A key joins country and item, such as "mex-5" and "jap-5", so the same item sold in two
  // countries gets two cards with separate identities.
  return (
    <CardGrid scroller={scroller} items={visibleStocks} getId={({ key }) => key}>
      {(stock) => <StockCard pageState={pageState} stock={stock} onFlagTap={onFlagTap} />}
    </CardGrid>
  );
});

/** Sums up the filters, and opens them unless the page is limited to one country. */
const StockFilterSummaryBar = observer(({ pageState: { singleCountryFilter } }: PageStateProps) => {
  // Reading the choices here, during rendering, is what makes the bar follow them. Values taken
  // out once at module level would never change.
  const {
    shownCountriesText: countriesText,
    shownKindsText: kindsText,
    hiddenCountries,
    hiddenKinds,
    hiddenStocks,
    itemIdsHiddenEverywhere,
    showAllKinds,
  } = the("ForeignStockChoices");
  // A count of zero yields false, which the filter drops. With hidden stocks but no blacklisted
  // items, one text remains and the join adds no comma.
  const hiddenCountTexts = [
    hiddenStocks.length > 0 && formatCountWithUnit(hiddenStocks.length, "hidden stock"),
    itemIdsHiddenEverywhere.length > 0 && formatCountWithUnit(itemIdsHiddenEverywhere.length, "blacklisted item"),
  ].filter(Boolean);
  // Shared by both results below. "Show all" works in either one, so hidden kinds can be brought
  // back even where the filter sheet isn't offered.
  const filterSummary = (
    <>
      <p>
        {singleCountryFilter ? "Travel destination: " : "Countries: "}
        <b>{singleCountryFilter ? `${singleCountryFilter.shownCountryName} only` : countriesText}</b>
      </p>
      <p>
        Items: <b>{kindsText}</b>{" "}
        {hiddenKinds.length > 0 && (
          <button type="button" className="k-tap k-hit k-orange fs-all" onClick={showAllKinds}>
            Show all
          </button>
        )}
      </p>
      {hiddenCountTexts.length > 0 && <p className="k-orange">{hiddenCountTexts.join(", ")}</p>}
    </>
  );
  // The limit to one country overrides the chosen countries, so a sheet for choosing them would
  // have no effect on the list.
  if (singleCountryFilter) {
    return (
      <div className="ls-bar">
        <div>{filterSummary}</div>
      </div>
    );
  }
  // Hidden stocks and blacklisted items don't count as filtering here, since they have their own
  // line in the summary and their own dialog in the app bar.
  return (
    <FilterBarWithSheet
      sheetLabel="Countries and items"
      isFiltering={hiddenCountries.length + hiddenKinds.length > 0}
      summary={filterSummary}
    >
      <StockFilters />
    </FilterBarWithSheet>
  );
});
