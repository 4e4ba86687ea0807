/*
 * Fetches the ranked wars while the page is visible and shows them by status, with a search field
 * and a sort menu. One RankedWarsState, made when the page mounts, holds the wars, the chosen tab,
 * the search text and the sort orders; the components here read it as MobX observers, so a change
 * made in the app bar reaches the list without callbacks between them. The page picks between the
 * list, an empty message, an error and a loading message, and the list part then asks the state
 * for the wars to show at the current time.
 */
import {
  mdiClose,
  mdiMagnify,
  mdiSortAscending,
  mdiSortClockAscendingOutline,
  mdiSortClockDescendingOutline,
  mdiSortDescending,
  mdiSortVariant,
  mdiSwordCross,
} from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { AppBarSearchField } from "../../widgets/common/app_bar_search_field.tsx";
import { CardGrid } from "../../widgets/common/card_grid.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { MenuButton } from "../../widgets/common/menu_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { SheetTabs } from "../../widgets/common/sheet.tsx";
import {
  EmptyMessage,
  ErrorMessage,
  LoadingMessage,
  StaleNotice,
  TryAgainButton,
} from "../../widgets/common/status_messages.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import { useIsPageVisible } from "../../widgets/common/use_is_page_visible.ts";
import { useTabSwipe } from "../../widgets/common/use_tab_swipe.ts";
import "../../widgets/player_card/player_card.css";
import { RankedWarCard } from "./ranked_war_card.tsx";
import "./ranked_wars.css";
import {
  getAvailableSorts,
  type RankedWarSort,
  RankedWarsState,
  rankedWarSortTitles,
  warStatuses,
} from "../../providers/war/ranked_wars_state.ts";

/**
 * Serves both as the age at which loaded wars count as too old and as the period of the repeated
 * fetch.
 */
const refreshIntervalSeconds = 60;

/** Lists all ranked wars between factions, by status. */
const RankedWarsPage = observer(() => {
  // The initializer function makes React build the state once per mounted page; a plain argument
  // would construct a new RankedWarsState on every render.
  const [state] = useState(() => new RankedWarsState());
  // Kept in state instead of a ref, so that the page renders again once the scrolling element
  // exists. The list isn't rendered before that, because it needs a non-null scroller.
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const isVisible = useIsPageVisible();
  useEffect(() => {
    if (!isVisible) return;
    // Avoids a needless request when the user returns quickly: 20 seconds after the last fetch
    // this line does nothing, after 90 seconds it fetches at once. The age is in milliseconds,
    // hence the factor of 1000.
    if (clock.getMsSince(state.fetchedAt) > refreshIntervalSeconds * 1000) unawaited(state.fetchWars, "ranked wars");
    // The returned function is the effect's cleanup, so the repeated fetch ends when the page is
    // hidden or unmounted. fetchWars is passed without its object and must work that way.
    return taskTicker.runEverySeconds(refreshIntervalSeconds, state.fetchWars);
  }, [isVisible, state]);
  // Null and empty mean different things here. A null warsById means that nothing has loaded yet,
  // an empty one that the API returned no wars. A null searchText means that the search field is
  // closed, an empty string that it is open with nothing typed.
  const { warsById, lastError, searchText, setSearchText } = state;
  const hasWars = warsById !== null && warsById.size > 0;
  // Loaded data takes precedence over an error: if a refresh fails after wars have loaded, the
  // list stays and a notice above it tells that it's stale. The full error message with its retry
  // button appears just when there is no data at all.
  return (
    <PageFrame
      title={searchText === null ? "Ranked Wars" : <WarSearchField state={state} />}
      scrollRef={setScroller}
      fixedContent={
        warsById && lastError && <StaleNotice text={`The wars aren't up to date: ${lastError.zendraErrorDetails}`} />
      }
      appBarButtons={
        hasWars && (
          <>
            <IconButton
              icon={searchText === null ? mdiMagnify : mdiClose}
              label={searchText === null ? "Search" : "Close the search field"}
              captionIfRoom={searchText === null ? "Search" : "Close"}
              onTap={() => setSearchText(searchText === null ? "" : null)}
            />
            <SortMenu state={state} />
          </>
        )
      }
    >
      {hasWars ? (
        scroller && <WarTabsAndList state={state} scroller={scroller} />
      ) : warsById ? (
        <ErrorMessage
          icon={mdiSwordCross}
          title="No wars found"
          text="The ranked wars list returned from the API is empty, please try again later!"
        />
      ) : lastError ? (
        <ErrorMessage text="There was an error getting data from the API, please try again later!">
          <p className="k-t12 k-quiet">{lastError.zendraErrorDetails}</p>
          <TryAgainButton sendRequest={state.fetchWars} requestLogName="ranked wars" />
        </ErrorMessage>
      ) : (
        <LoadingMessage />
      )}
    </PageFrame>
  );
});
export default RankedWarsPage;

interface PageStateProps {
  state: RankedWarsState;
}

/**
 * Erasing the text leaves an empty string, which keeps the field open. Escape sets null, which
 * puts the page title back.
 */
const WarSearchField = observer(({ state }: PageStateProps) => (
  <AppBarSearchField
    label="Search by faction name"
    placeholder="Search by faction name..."
    value={state.searchText ?? ""}
    onChange={state.setSearchText}
    onEscape={() => state.setSearchText(null)}
  />
));

/**
 * The Record type makes the compiler demand an icon for every sort that is added to RankedWarSort.
 */
const sortIcons: Record<RankedWarSort, string> = {
  timeAsc: mdiSortClockAscendingOutline,
  timeDes: mdiSortClockDescendingOutline,
  progressAsc: mdiSortAscending,
  progressDes: mdiSortDescending,
};

/**
 * The sort order is kept per status, so both the offered sorts and the marked one depend on the
 * selected tab.
 */
const SortMenu = observer(
  ({ state: { selectedStatus, sortOrderPerStatus, setSortOfSelectedStatus } }: PageStateProps) => (
    <MenuButton
      icon={mdiSortVariant}
      label="Sort wars"
      captionIfRoom="Sort"
      actions={getAvailableSorts(selectedStatus).map((sort) => ({
        icon: sortIcons[sort],
        label: rankedWarSortTitles[sort],
        isChosen: sort === sortOrderPerStatus[selectedStatus],
        run: () => setSortOfSelectedStatus(sort),
      }))}
    />
  ),
);

/**
 * Swiping follows the order of warStatuses, while the tabs follow this array. The two orders have
 * to agree for a swipe to reach the neighbouring tab.
 */
const warStatusTabs = [
  ["active", "Active"],
  ["upcoming", "Upcoming"],
  ["finished", "Finished"],
] as const;

const WarTabsAndList = observer(({ state, scroller }: PageStateProps & { scroller: HTMLElement }) => {
  const { selectedStatus, searchText, selectStatus, getShownOwnAndOtherWars, countWarsEverStarted } = state;
  const swipeHandlers = useTabSwipe(warStatuses, selectedStatus, selectStatus);
  // Renders again when an upcoming war starts.
  useClockValue((now) => countWarsEverStarted(now / 1000));
  // The war of the user's own faction comes back separately and is shown above the others, with a
  // line between them if both exist. The empty message needs both to be missing. The other wars
  // are entries whose first element is the id, and the grid is keyed by status, so that changing
  // tabs mounts a new grid instead of reusing the old one's state.
  const { ownWar, otherWars } = getShownOwnAndOtherWars(the("UserController").factionId, clock.getEpochSeconds());
  return (
    <>
      <div className="rw-tabs">
        <SheetTabs value={selectedStatus} tabs={warStatusTabs} onChange={selectStatus} />
      </div>
      <div className="rw-list" {...swipeHandlers}>
        {ownWar && (
          <div className="rw-own">
            <RankedWarCard war={ownWar} status={selectedStatus} />
          </div>
        )}
        {ownWar && otherWars.length > 0 && <hr />}
        {!ownWar && otherWars.length === 0 && (
          <EmptyMessage
            icon={mdiSwordCross}
            text={searchText ? `No wars found matching '${searchText}'` : "No wars in this category."}
          />
        )}
        <CardGrid key={selectedStatus} scroller={scroller} items={otherWars} getId={([id]) => id}>
          {(war) => <RankedWarCard war={war} status={selectedStatus} />}
        </CardGrid>
      </div>
    </>
  );
});
