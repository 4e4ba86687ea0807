/*
 * Shows the game's items as a grid of cards with search, sorting, category filter and a pinned
 * group on top. One page state is created per mounted page and handed to every part; the controls
 * call its methods, and the observers render the lists that it derives. Loading starts each time
 * the page becomes visible and is repeated while the last request has failed. Once items are
 * loaded, a failure only adds a notice and the list stays usable.
 */
import "./items.css";
import { mdiFilterVariant, mdiMagnify, mdiSortVariant } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useDeferredValue, useEffect, useState } from "react";
import { ItemsSort, itemsSortTypes } from "../../models/items/items_sort.ts";
import { analytics } from "../../services/analytics.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { CardGrid } from "../../widgets/common/card_grid.tsx";
import { type MenuAction, MenuButton } from "../../widgets/common/menu_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { SearchField } from "../../widgets/common/search_field.tsx";
import {
  EmptyMessage,
  ErrorMessage,
  LoadingMessage,
  StaleNotice,
  TryAgainButton,
} from "../../widgets/common/status_messages.tsx";
import { useIsPageVisible } from "../../widgets/common/use_is_page_visible.ts";
import { useRetryEvery30Seconds } from "../../widgets/common/use_retries.ts";
import { FilterBarWithSheet } from "../../widgets/list_sheet/filter_bar.tsx";
import { ShowItemsToggle } from "../../widgets/list_sheet/filter_toggle.tsx";
import { ItemCard } from "./item_card.tsx";
import { GameItemsPageState } from "./items_state.ts";

/**
 * Minimum number of search results without extra space below the list. A shorter list would move the search field while
 * the user is typing.
 */
const minResultsWithoutExtraSpace = 12;

/** Lists all items of the game with their market values. */
const ItemsPage = observer(() => {
  // The function form creates the state on the first render only. A new state on each render would
  // lose the loaded items and open cards.
  const [pageState] = useState(() => new GameItemsPageState());
  // Kept in state instead of a ref, because the list can be rendered only once the frame has
  // supplied its scrolling element. Setting it triggers that second render.
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const isVisible = useIsPageVisible();
  useEffect(() => {
    // Coming back to the page runs this again, so each visit is logged and calls `load` once more.
    if (!isVisible) return;
    analytics.logScreenView("items");
    unawaited(pageState.load(), "items");
  }, [isVisible, pageState]);
  // Together they select the view: loaded with an error shows the list and a notice, an error
  // alone shows the error page, and neither shows the loading message.
  const { isLoaded, lastRequestError } = pageState;
  // `load` is passed without its object, here and to the button below, so it has to stay bound to
  // the page state. Retries stop when the page is hidden or a request succeeds.
  useRetryEvery30Seconds(isVisible && lastRequestError !== null, pageState.load);
  return (
    <PageFrame
      title="Items"
      scrollRef={setScroller}
      appBarButtons={isLoaded && <SortMenu pageState={pageState} />}
      fixedContent={
        isLoaded &&
        lastRequestError && <StaleNotice text={`The values may be older: ${lastRequestError.zendraErrorDetails}`} />
      }
      footer={isLoaded && <CategoryFilter pageState={pageState} />}
    >
      {isLoaded ? (
        scroller && <GameItemList pageState={pageState} scroller={scroller} />
      ) : lastRequestError ? (
        <ErrorMessage text={`There was an error: ${lastRequestError.zendraErrorDetails}`}>
          <p>If you have good Internet connectivity, it might be an issue with Zendra's API.</p>
          <TryAgainButton sendRequest={pageState.load} requestLogName="items" />
        </ErrorMessage>
      ) : (
        <LoadingMessage />
      )}
    </PageFrame>
  );
});
export default ItemsPage;

interface PageStateProps {
  pageState: GameItemsPageState;
}

/**
 * Takes `sortBy` out of the state object, so this method has to be bound too, like the others that
 * the components below take out.
 */
const SortMenu = observer(({ pageState: { sort, sortBy } }: PageStateProps) => (
  <MenuButton
    icon={mdiSortVariant}
    label="Sort items"
    captionIfRoom="Sort"
    actions={itemsSortTypes.map(
      (type): MenuAction => ({
        label: new ItemsSort(type).description,
        details: type.startsWith("totalValue") && "Of all that are in circulation",
        isChosen: type === sort,
        run: () => sortBy(type),
      }),
    )}
  />
));

/**
 * Joins pinned and other items into one list for the grid. The number of pinned items tells the
 * grid where to put the search field and tells each card whether it is pinned, so the pinned ones
 * have to come first.
 */
const GameItemList = observer(({ pageState, scroller }: PageStateProps & { scroller: HTMLElement }) => {
  const { pinnedItems, filteredUnpinnedItems, searchText } = pageState;
  // Pinned cards push the search field down the page, so a list that shrinks below it could move
  // it. With 2 pinned items and 3 results there is extra space; with 12 results or nothing pinned
  // there is none.
  const hasFewResults =
    pinnedItems.length > 0 && searchText !== "" && filteredUnpinnedItems.length < minResultsWithoutExtraSpace;
  // Removes the extra space only after the longer list is rendered, so that the page doesn't jump.
  const hadFewResults = useDeferredValue(hasFewResults);
  // When the results grow from 3 to 40, `hasFewResults` turns false at once, but the deferred
  // value is still true for that render and keeps the space until the next one.
  return (
    <>
      {pinnedItems.length > 0 && <h2 className="it-title">PINNED ITEMS</h2>}
      <CardGrid
        scroller={scroller}
        items={[...pinnedItems, ...filteredUnpinnedItems]}
        getId={({ id }) => id}
        topGroup={{ count: pinnedItems.length, divider: <ItemSearchField pageState={pageState} /> }}
      >
        {(entry, index) => (
          <ItemCard pageState={pageState} searchableItem={entry} isPinned={index < pinnedItems.length} />
        )}
      </CardGrid>
      {filteredUnpinnedItems.length === 0 && <NoMatchingItemsMessage pageState={pageState} />}
      {(hasFewResults || hadFewResults) && <div className="it-room" />}
    </>
  );
});

const ItemSearchField = observer(({ pageState: { searchText, searchFor } }: PageStateProps) => (
  <div className="it-search">
    <SearchField placeholder="Search name or id" value={searchText} onChange={searchFor} maxLength={30} />
  </div>
));

/**
 * Explains an empty list below the search field. Pinned cards may still be visible above, so the
 * texts say "other" or "else" where that matters.
 */
const NoMatchingItemsMessage = observer(
  ({
    pageState: { searchText, pinnedItems, hiddenCategories, gameItemCountsByCategory, setAllCategoriesShown },
  }: PageStateProps) => {
    // Trimmed so that the message doesn't quote a trailing space. A search for spaces alone counts
    // as no search when the text is chosen below.
    const searchTerm = searchText.trim();
    // No category is hidden, so a "Show all" button would change nothing and is left out.
    if (hiddenCategories.length === 0) {
      const noItemText = pinnedItems.length > 0 ? "No other item" : "No item";
      return <EmptyMessage icon={mdiMagnify} text={`${noItemText} has "${searchTerm}" in its name or id.`} />;
    }
    // Without a search term, the counts decide. With 2 of 3 categories hidden, the visible one has
    // nothing left, e.g. because its items are pinned; with 3 of 3, all are hidden.
    const text = searchTerm
      ? `Nothing in the categories that you show has "${searchTerm}" in its name or id.`
      : hiddenCategories.length < gameItemCountsByCategory.size
        ? "There is nothing else in the categories that you show."
        : "You have hidden all categories.";
    return (
      <EmptyMessage icon={mdiFilterVariant} text={text}>
        <Button onClick={() => setAllCategoriesShown(true)}>Show all</Button>
      </EmptyMessage>
    );
  },
);

/** Turns an item type into a label, e.g. "SUPPLY_PACK" into "Supply pack". */
const formatCategoryName = (type: string) => type.charAt(0) + type.slice(1).toLowerCase().replaceAll("_", " ");

/**
 * The state stores hidden categories, not shown ones, so a category that isn't in the list is
 * visible. "ALL" is on only while nothing is hidden, and switching it off hides everything.
 */
const CategoryFilter = observer(
  ({
    pageState: { hiddenCategories, gameItemCountsByCategory, setAllCategoriesShown, setCategoryShown },
  }: PageStateProps) => (
    <FilterBarWithSheet sheetLabel="Categories" isFiltering={hiddenCategories.length > 0}>
      <div className="ls-picks">
        <ShowItemsToggle areItemsShown={hiddenCategories.length === 0} onChange={setAllCategoriesShown}>
          ALL
        </ShowItemsToggle>
        {[...gameItemCountsByCategory].map(([type, count]) => (
          <ShowItemsToggle
            key={type}
            areItemsShown={!hiddenCategories.includes(type)}
            onChange={(isShown) => setCategoryShown(type, isShown)}
          >
            {formatCategoryName(type)} ({count})
          </ShowItemsToggle>
        ))}
      </div>
    </FilterBarWithSheet>
  ),
);
