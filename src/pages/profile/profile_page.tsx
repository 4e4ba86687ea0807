/*
 * Builds the dashboard from one `ProfilePageState`, which is created with the page and shared by
 * all its parts. `useDashboardRefreshes` ties that state's requests to the visibility of the page.
 * `HeaderAndCardColumns` measures the width, spreads the cards over columns and renders each card
 * through a portal into an element that `CardElements` keeps. Placeholders hold the space of the
 * cards until the data is there, with heights saved during earlier use or else estimated.
 */
import "./profile.css";
import { mdiCog } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { type CSSProperties, type RefObject, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { the } from "../../config/registry.ts";
import { analytics } from "../../services/analytics.ts";
import { getLayoutPartAttribute } from "../../utils/layout_parts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { TitledCard } from "../../widgets/common/card.tsx";
import { ErrorBoundary } from "../../widgets/common/error_boundary.tsx";
import { ViewErrorCard } from "../../widgets/common/error_views.tsx";
import { showUnseenTourSteps, type TourStep } from "../../widgets/common/guided_tour.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { PullToRefreshListener } from "../../widgets/common/pull_to_refresh.tsx";
import { ErrorMessage, LoadingSkeleton, TryAgainButton } from "../../widgets/common/status_messages.tsx";
import { useIsPageVisible } from "../../widgets/common/use_is_page_visible.ts";
import { ZctClock } from "../../widgets/common/zct_clock.tsx";
import { distributeCards, getColumnCount } from "./card_columns.ts";
import type { CardProps } from "./cards/card_props.ts";
import { cardNamesInDefaultOrder, findCard } from "./cards/cards.ts";
import { CashAndStatusIconsHeader } from "./cards/dashboard_header.tsx";
import { GamePagesMenu } from "./game_pages_menu.tsx";
import { ProfilePageState } from "./profile_page_state.ts";
import { loadCardHeights, saveHeightsAndVisibleLines } from "./saved_layout.ts";
import { StaleDataNotice, useStaleDataReason } from "./stale_data_notice.tsx";
import { fetchStatsHistoryForCards } from "./stats_chart_download.ts";

const titleOfAllTourSteps = "Did you know?";
/**
 * The selectors have to match elements of the rendered dashboard, so a renamed id, class or label
 * there must be changed here too.
 */
const dashboardTourSteps: readonly TourStep[] = [
  {
    idStoredWhenSeen: "profile_bars",
    targetSelector: "#profile-bars",
    title: titleOfAllTourSteps,
    text: "Tap any of the bars to launch a browser straight to the gym, crimes or items sections!",
  },
  {
    idStoredWhenSeen: "profile_clock",
    targetSelector: ".p-page .k-sunk",
    title: titleOfAllTourSteps,
    text: "This clock shows the game's own time. It turns orange while the game holds an event!",
  },
  {
    idStoredWhenSeen: "profile_kuvoBrowserButton",
    targetSelector: ".p-page [aria-label='Browser']",
    title: titleOfAllTourSteps,
    text: "Tap here to go back to the browser as you left it!",
  },
];
const dashboardTourDelayMs = 1000;

/** The app's home page. The key creates a new dashboard for each player, so that no data of another player remains. */
const ProfilePage = observer(() => <ProfilePageForOneUser key={the("UserController").playerId} />);

/**
 * Holds everything that belongs to one player. When the player's id changes, React unmounts it,
 * which disposes of the old state, and mounts a new one.
 */
const ProfilePageForOneUser = observer(() => {
  // The function form keeps later renders from creating further page states.
  const [page] = useState(() => new ProfilePageState(cardNamesInDefaultOrder));
  const scrollContainerRef = useRef<HTMLDivElement>(null);
  useDashboardRefreshes(page);
  const { canShowCards, hasValidData, launchBrowser } = page;
  const { hideProfileFab } = the("SettingsProvider");
  const isVisible = useIsPageVisible();
  // The tour points at elements on the page, so it waits until the cards are shown and the page is
  // in view.
  const isDashboardShown = canShowCards && hasValidData && isVisible;
  useEffect(() => {
    if (!isDashboardShown) return;
    const timer = window.setTimeout(() => showUnseenTourSteps(dashboardTourSteps), dashboardTourDelayMs);
    // Cancels the tour if the player leaves within the first second. It gets another chance when
    // the dashboard is shown again.
    return () => window.clearTimeout(timer);
  }, [isDashboardShown]);
  const staleReason = useStaleDataReason(page, isVisible);

  // The styling for old data stays as long as there is a reason, while the notice itself is also
  // tied to the page being visible. The chart for the options page is looked up at the moment of
  // the tap, and is null if no history has been fetched.
  return (
    <div className={`p-page ${staleReason ? "p-old" : ""}`}>
      <PageFrame
        title="Profile"
        scrollRef={scrollContainerRef}
        appBarButtons={
          <>
            {!hideProfileFab && <GamePagesMenu launchBrowser={launchBrowser} />}
            <ZctClock />
            <IconButton
              icon={mdiCog}
              label="Profile options"
              captionIfRoom="Options"
              onTap={() =>
                unawaited(
                  page.openProfileOptionsPage(page.pollQueryAndGetLastResult(fetchStatsHistoryForCards)?.chart ?? null),
                  "profile options",
                )
              }
            />
          </>
        }
        fixedContent={staleReason && isVisible && <StaleDataNotice page={page} reason={staleReason} />}
      >
        <PullToRefreshListener scrollerRef={scrollContainerRef} startRefresh={page.refreshOnPull} />
        <HeaderAndCardColumns page={page} />
      </PageFrame>
    </div>
  );
});

/** Starts and stops the dashboard's refreshes: it requests data from the game only while it is visible. */
function useDashboardRefreshes(page: ProfilePageState) {
  const isInFront = the("DrawerPageState").currentSection === "profile";
  // Starts as true so that the first run of the effect below doesn't request data: `initState`
  // already takes care of the start.
  const wasInFront = useRef(true);
  const { hasValidData } = page;

  // `dispose` is handed to React as a bare function, so it has to work without being called on the
  // page.
  useEffect(() => {
    page.initState();
    analytics.logScreenView("profile");
    return page.dispose;
  }, [page]);

  // Handles two ways of leaving: to another section, and out of the app. Coming back from either
  // requests data at once through `initCall`. If the app returns while another section is in
  // front, nothing is requested until the player opens the dashboard.
  useEffect(() => {
    if (isInFront && !wasInFront.current) page.resetApiTimer({ initCall: true });
    if (!isInFront) page.pauseRefreshes();
    // Updated after the comparison above, which needs the value from the previous run.
    wasInFront.current = isInFront;
    const updateRefreshes = () => {
      if (document.hidden) page.pauseRefreshes();
      else if (isInFront) page.resetApiTimer({ initCall: true });
    };
    // The listener sees `isInFront` as it was when the effect ran, so the effect replaces it
    // whenever that value changes.
    document.addEventListener("visibilitychange", updateRefreshes);
    return () => document.removeEventListener("visibilitychange", updateRefreshes);
  }, [page, isInFront]);

  // Covers an app that was hidden before the page appeared: no event fires then, so the listener
  // above would not pause anything.
  useEffect(() => {
    // Stops the refreshes after the first successful request while the app is hidden.
    if (hasValidData && document.hidden) page.pauseRefreshes();
  }, [page, hasValidData]);
}

/** Name of the card that spans the full width above several columns. In a single column it is an ordinary card. */
const fullWidthCardName = "Shortcuts";

/**
 * Renders in two steps: first an empty container to measure, then the contents for the measured
 * number of columns. The columns themselves stay empty in React's eyes. Cards are rendered
 * separately through portals, and their elements are placed into the columns by the `ref`
 * callbacks.
 */
const HeaderAndCardColumns = observer(({ page }: CardProps) => {
  const containerRef = useRef<HTMLDivElement>(null);
  const measuredColumnCount = useColumnCountForElement(containerRef);
  // The hooks below run before the first measurement too and need a number. Nothing is drawn with
  // this value, as the contents wait for the measured one.
  const columnCount = measuredColumnCount ?? 1;
  const { profileSectionOrder, showHeaderWallet, showHeaderIcons } = the("SettingsProvider");
  const { hasFirstRequestEnded, hasValidData, canShowCards } = page;
  // An error counts as a failed load just while there is no valid data. Later errors leave the
  // cards in place.
  const hasLoadFailed = hasFirstRequestEnded && !hasValidData;
  // A saved order can hold names that no longer belong to a card, so these are dropped. A card
  // without `shouldShowCard` gives undefined here and is shown.
  const shownCards = (profileSectionOrder.length > 0 ? profileSectionOrder : cardNamesInDefaultOrder).filter(
    (name) => findCard(name) && findCard(name)?.shouldShowCard?.() !== false,
  );
  const hasSeveralColumns = columnCount > 1;
  // With three columns, "Shortcuts" sits above them and is left out of the distribution. With one
  // column it keeps its place in the player's order.
  const columnCardNames = hasSeveralColumns ? shownCards.filter((name) => name !== fullWidthCardName) : shownCards;
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new order or column count may move cards, not a changed height
  const cardColumns = useMemo(
    () => distributeCards(columnCardNames, columnCount, (name) => findCard(name)?.estimateHeight?.() ?? 0),
    [columnCount, `${columnCardNames}`],
  );
  const cardHeights = usePersistedCardHeights(page, containerRef, measuredColumnCount);
  // After a failed load there are no columns, so the shortcuts get this place even on a narrow
  // page and remain usable next to the error message.
  const isFullWidthCardAboveColumns = (hasSeveralColumns || hasLoadFailed) && shownCards.includes(fullWidthCardName);
  // Must be the same object for as long as the component lives. A new one would create new
  // elements, and each card would lose its state.
  const [cardElements] = useState(() => new CardElements());
  return (
    <div ref={containerRef} className={`p-cards ${hasSeveralColumns ? "wide" : ""}`}>
      {measuredColumnCount && (
        <>
          {!hasLoadFailed &&
            (canShowCards ? (
              <CashAndStatusIconsHeader page={page} />
            ) : (
              <p
                className={showHeaderWallet || showHeaderIcons ? "p-fetching k-quiet" : "k-heard"}
                style={{ minHeight: cardHeights.Header }}
                role="status"
              >
                Fetching data...
              </p>
            ))}
          {isFullWidthCardAboveColumns && (
            <div style={{ display: "contents" }} ref={(place) => cardElements.showIn(place, [fullWidthCardName])} />
          )}
          {hasLoadFailed ? (
            <LoadErrorMessage page={page} />
          ) : (
            <div className="p-columns" style={{ "--columns": columnCount } as CSSProperties}>
              {cardColumns.map((cardsInColumn, columnIndex) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: columns have no identity other than their position
                <div key={columnIndex} ref={(column) => cardElements.showIn(column, cardsInColumn)} />
              ))}
            </div>
          )}
          {shownCards
            .filter((name) => !hasLoadFailed || name === fullWidthCardName)
            .map((name) =>
              createPortal(
                <CardOrLoadingPlaceholder name={name} page={page} savedHeight={cardHeights[name]} />,
                cardElements.get(name),
                name,
              ),
            )}
        </>
      )}
    </div>
  );
});

/**
 * The DOM elements into which the cards are rendered. They move between the columns, so that a card keeps its state when
 * the number of columns changes: it stays open, and so does its dialog.
 */
class CardElements {
  /**
   * Elements stay in the map when their card is switched off, so a card that returns gets the same
   * element again.
   */
  private readonly _elementsByCardName = new Map<string, HTMLElement>();

  /**
   * Returns the same element for a name on each call. React would build a card anew if its portal
   * were given another container.
   */
  get(cardName: string): HTMLElement {
    const element = this._elementsByCardName.get(cardName) ?? document.createElement("div");
    // The wrapper produces no box of its own, so the card is laid out as if it stood directly in
    // the column.
    element.style.display = "contents";
    this._elementsByCardName.set(cardName, element);
    return element;
  }

  /** Moves these cards to a column, unless they are already there, because a moved card loses the focus. */
  showIn(column: HTMLElement | null, cardNames: readonly string[]) {
    // Creates missing elements, because this can run before a card's portal has been rendered into
    // its element.
    const elements = cardNames.map((name) => this.get(name));
    // Compares the order as well as the members. The `ref` callbacks are new functions on each
    // render, so React calls `showIn` each time, mostly with nothing to move.
    const isUpToDate = (shown: HTMLElement) =>
      shown.children.length === elements.length &&
      elements.every((element, index) => shown.children[index] === element);
    // React passes null when it detaches a `ref`, and then nothing is moved. Otherwise the
    // elements leave their old column by themselves, because a DOM node can have just one parent.
    if (column && !isUpToDate(column)) column.replaceChildren(...elements);
  }
}

/** Returns how many columns fit the page's width, or null before the first measurement. */
function useColumnCountForElement(containerRef: RefObject<HTMLElement | null>): number | null {
  const [columnCount, setColumnCount] = useState<number | null>(null);
  // A layout effect runs before the browser paints, so the player doesn't see the empty container
  // of the first render.
  useLayoutEffect(() => {
    const container = containerRef.current!;
    // Ignores the width 0 of a page that is hidden behind another page.
    const updateColumnCount = () => container.offsetWidth > 0 && setColumnCount(getColumnCount(container.offsetWidth));
    // Measures right away instead of waiting for the observer's first report.
    updateColumnCount();
    const resizeObserver = new ResizeObserver(updateColumnCount);
    resizeObserver.observe(container);
    return () => resizeObserver.disconnect();
  }, [containerRef]);
  return columnCount;
}

/**
 * Returns the saved height of each card, which reserves its space while it loads. Saves the heights when the app is
 * hidden.
 */
function usePersistedCardHeights(
  { isAllDataLoaded, hasValidData }: CardProps["page"],
  containerRef: RefObject<HTMLElement | null>,
  columnCount: number | null,
) {
  // Waits until all data is loaded, because heights taken earlier would be those of placeholders
  // or half-filled cards.
  useEffect(() => {
    if (!isAllDataLoaded || !hasValidData || !columnCount) return;
    const saveHeights = () => {
      // The width is 0 while another page covers this one. Heights measured then would be useless,
      // so the saved ones are kept.
      if (document.hidden && containerRef.current?.offsetWidth)
        saveHeightsAndVisibleLines(columnCount, containerRef.current);
    };
    document.addEventListener("visibilitychange", saveHeights);
    return () => document.removeEventListener("visibilitychange", saveHeights);
  }, [isAllDataLoaded, hasValidData, columnCount, containerRef]);
  // Heights are loaded once per number of columns, as a card's height depends on its width. What
  // is saved in the meantime doesn't shift the page that is being shown.
  return useMemo(() => (columnCount ? loadCardHeights(columnCount) : {}), [columnCount]);
}

/**
 * Shows a placeholder for a card until the first data is loaded, then the card. Cards without `estimateHeight` need no
 * data and appear immediately.
 */
const CardOrLoadingPlaceholder = observer(
  ({ name, page, savedHeight }: CardProps & { name: string; savedHeight?: number }) => {
    // The `!` holds because the caller has already dropped names without a card.
    const { View, estimateHeight, hasLateContent } = findCard(name)!;
    const isCardReady = page.canShowCards || !estimateHeight;
    const expectedHeight = savedHeight ?? estimateHeight?.() ?? 0;
    // A saved height is a number, which React takes as pixels. An estimate is turned into rem, so
    // that it grows with the player's font size: 440 becomes 27.5rem.
    const reservedHeight = savedHeight ?? `${expectedHeight / 16}rem`;
    // An expected height of 440 gives (440 - 40) / 44, rounded down to 9 skeleton rows, and small
    // heights still give one. Once there is valid data, the card is mounted behind its placeholder
    // but stays hidden until cards may be shown. A card with late content keeps its reserved
    // height until all data is loaded, so that the cards below don't jump.
    return (
      <>
        {!isCardReady && (
          <div className="p-ghost" style={{ height: reservedHeight }}>
            <TitledCard title={name}>
              <LoadingSkeleton rows={Math.max(1, Math.floor((expectedHeight - 40) / 44))} />
            </TitledCard>
          </div>
        )}
        {(page.hasValidData || !estimateHeight) && (
          <div
            className="p-slot"
            {...getLayoutPartAttribute("movingItem")}
            data-card={name}
            hidden={!isCardReady}
            style={{ minHeight: hasLateContent && !page.isAllDataLoaded ? reservedHeight : undefined }}
          >
            <ErrorBoundary nameInLog={name} renderFallback={(fault) => <ViewErrorCard viewError={fault} name={name} />}>
              <View page={page} />
            </ErrorBoundary>
          </div>
        )}
      </>
    );
  },
);

/**
 * If access is denied, the same request would fail again with the same key, so the button leads to
 * the settings. For other errors it repeats the request.
 */
const LoadErrorMessage = observer(({ page }: CardProps) => (
  <ErrorMessage text={`There was an error: ${page.loadError.zendraErrorDetails}`}>
    {page.loadError.isAccessDenied ? (
      <Button variant="outlined" onClick={() => the("DrawerPageState").openSection("settings")}>
        Change the API key
      </Button>
    ) : (
      <TryAgainButton sendRequest={() => page.fetchApi()} requestLogName="dashboard" />
    )}
  </ErrorMessage>
));

export default ProfilePage;
