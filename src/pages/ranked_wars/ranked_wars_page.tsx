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
import { clock, ticker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { AppBarSearchField } from "../../widgets/common/app_bar_search_field.tsx";
import { CardGrid } from "../../widgets/common/card_grid.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { MenuButton } from "../../widgets/common/menu_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { SheetTabs } from "../../widgets/common/sheet.tsx";
import { EmptyMessage, ErrorMessage, Loading, StaleNotice, TryAgainButton } from "../../widgets/common/states.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import { useIsPageVisible } from "../../widgets/common/use_is_page_visible.ts";
import { useTabSwipe } from "../../widgets/common/use_tab_swipe.ts";
import "../../widgets/player_card/player_card.css";
import { RankedWarCard } from "./ranked_war_card.tsx";
import "./ranked_wars.css";
import {
  getSortsFor,
  type RankedWarSort,
  RankedWarsState,
  rankedWarSorts,
  warStatuses,
} from "../../providers/war/ranked_wars_state.ts";

const refreshSeconds = 60;

/** Lists all ranked wars between factions, by status. */
const RankedWarsPage = observer(() => {
  const [state] = useState(() => new RankedWarsState());
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const isVisible = useIsPageVisible("rankedWars");
  useEffect(() => {
    if (!isVisible) return;
    if (clock.since(state.loadedAt) > refreshSeconds * 1000) unawaited(state.load, "ranked wars");
    return ticker.every(refreshSeconds, state.load);
  }, [isVisible, state]);
  const { wars, error, search, setSearch } = state;
  const hasWars = wars !== null && wars.size > 0;
  return (
    <PageFrame
      title={search === null ? "Ranked Wars" : <WarSearchField state={state} />}
      scrollRef={setScroller}
      fixedContent={wars && error && <StaleNotice text={`The wars aren't up to date: ${error.zendraErrorDetails}`} />}
      actions={
        hasWars && (
          <>
            <IconButton
              path={search === null ? mdiMagnify : mdiClose}
              label={search === null ? "Search" : "Close the search field"}
              caption={search === null ? "Search" : "Close"}
              onTap={() => setSearch(search === null ? "" : null)}
            />
            <SortMenu state={state} />
          </>
        )
      }
    >
      {hasWars ? (
        scroller && <WarTabs state={state} scroller={scroller} />
      ) : wars ? (
        <ErrorMessage
          icon={mdiSwordCross}
          title="No wars found"
          text="The ranked wars list returned from the API is empty, please try again later!"
        />
      ) : error ? (
        <ErrorMessage text="There was an error getting data from the API, please try again later!">
          <p className="k-t12 k-quiet">{error.zendraErrorDetails}</p>
          <TryAgainButton run={state.load} requestName="ranked wars" />
        </ErrorMessage>
      ) : (
        <Loading />
      )}
    </PageFrame>
  );
});
export default RankedWarsPage;

interface Props {
  state: RankedWarsState;
}

const WarSearchField = observer(({ state }: Props) => (
  <AppBarSearchField
    label="Search by faction name"
    placeholder="Search by faction name..."
    value={state.search ?? ""}
    onChange={state.setSearch}
    onEscape={() => state.setSearch(null)}
  />
));

const sortIcons: Record<RankedWarSort, string> = {
  timeAsc: mdiSortClockAscendingOutline,
  timeDes: mdiSortClockDescendingOutline,
  progressAsc: mdiSortAscending,
  progressDes: mdiSortDescending,
};

const SortMenu = observer(({ state: { status, sorts, sortBy } }: Props) => (
  <MenuButton
    path={mdiSortVariant}
    label="Sort wars"
    caption="Sort"
    actions={getSortsFor(status).map((sort) => ({
      path: sortIcons[sort],
      label: rankedWarSorts[sort],
      isChosen: sort === sorts[status],
      run: () => sortBy(sort),
    }))}
  />
));

const tabs = [
  ["active", "Active"],
  ["upcoming", "Upcoming"],
  ["finished", "Finished"],
] as const;

const WarTabs = observer(({ state, scroller }: Props & { scroller: HTMLElement }) => {
  const { status, search, selectStatus, getWarList, countStartedWars } = state;
  const swipe = useTabSwipe(warStatuses, status, selectStatus);
  // Renders again when an upcoming war starts.
  useClockValue((now) => countStartedWars(now / 1000));
  const { own, others } = getWarList(the("UserController").factionId, clock.seconds());
  return (
    <>
      <div className="rw-tabs">
        <SheetTabs value={status} tabs={tabs} onChange={selectStatus} />
      </div>
      <div className="rw-list" {...swipe}>
        {own && (
          <div className="rw-own">
            <RankedWarCard war={own} status={status} />
          </div>
        )}
        {own && others.length > 0 && <hr />}
        {!own && others.length === 0 && (
          <EmptyMessage
            icon={mdiSwordCross}
            text={search ? `No wars found matching '${search}'` : "No wars in this category."}
          />
        )}
        <CardGrid key={status} scroller={scroller} items={others} getId={([id]) => id}>
          {(war) => <RankedWarCard war={war} status={status} />}
        </CardGrid>
      </div>
    </>
  );
});
