import "./items.css";
import { mdiFilterVariant, mdiMagnify, mdiSortVariant } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useDeferredValue, useEffect, useState } from "react";
import { ItemsSort, itemsSortTypes } from "../../models/items/items_sort.ts";
import { analytics } from "../../services/analytics.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { CardGrid } from "../../widgets/common/card_grid.tsx";
import { MenuButton } from "../../widgets/common/menu_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { SearchField } from "../../widgets/common/search_field.tsx";
import { EmptyMessage, ErrorMessage, Loading, StaleNotice, TryAgainButton } from "../../widgets/common/states.tsx";
import { useIsPageVisible } from "../../widgets/common/use_is_page_visible.ts";
import { useRetries } from "../../widgets/common/use_retries.ts";
import { FilterBar } from "../../widgets/list_sheet/filter_bar.tsx";
import { FilterToggle } from "../../widgets/list_sheet/filter_toggle.tsx";
import { ItemCard } from "./item_card.tsx";
import { ItemsState } from "./items_state.ts";

/** Fewer may leave the list so short that the field moves away from who types in it. */
const screenful = 12;

/** All that can be owned in the game, and what it is worth. */
const ItemsPage = observer(() => {
  const [state] = useState(() => new ItemsState());
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const isSeen = useIsPageVisible("items");
  useEffect(() => {
    if (!isSeen) return;
    analytics.screen("items");
    unawaited(state.load(), "items");
  }, [isSeen, state]);
  const { isLoaded, fault } = state;
  useRetries(isSeen && fault !== null, state.load);
  return (
    <PageFrame
      title="Items"
      scrollRef={setScroller}
      actions={isLoaded && <SortMenu state={state} />}
      fixedContent={isLoaded && fault && <StaleNotice text={`The values may be older: ${fault.zendraErrorDetails}`} />}
      footer={isLoaded && <Filter state={state} />}
    >
      {isLoaded ? (
        scroller && <List state={state} scroller={scroller} />
      ) : fault ? (
        <ErrorMessage text={`There was an error: ${fault.zendraErrorDetails}`}>
          <p>If you have good Internet connectivity, it might be an issue with Zendra's API.</p>
          <TryAgainButton run={state.load} requestName="items" />
        </ErrorMessage>
      ) : (
        <Loading />
      )}
    </PageFrame>
  );
});
export default ItemsPage;

interface Props {
  state: ItemsState;
}

const SortMenu = observer(({ state: { sort, sortBy } }: Props) => (
  <MenuButton
    path={mdiSortVariant}
    label="Sort items"
    caption="Sort"
    actions={itemsSortTypes.map((type) => ({
      label: new ItemsSort(type).description,
      more: type.startsWith("totalValue") && "Of all that are in circulation",
      isChosen: type === sort,
      run: () => sortBy(type),
    }))}
  />
));

const List = observer(({ state, scroller }: Props & { scroller: HTMLElement }) => {
  const { pinned, found, search } = state;
  const isShort = pinned.length > 0 && search !== "" && found.length < screenful;
  // It goes once the list is long again: the screen would move in between.
  const wasShort = useDeferredValue(isShort);
  return (
    <>
      {pinned.length > 0 && <h2 className="it-title">PINNED ITEMS</h2>}
      <CardGrid
        scroller={scroller}
        items={[...pinned, ...found]}
        idOf={({ id }) => id}
        topGroup={{ count: pinned.length, divider: <Search state={state} /> }}
      >
        {(entry, index) => <ItemCard state={state} entry={entry} isPinned={index < pinned.length} />}
      </CardGrid>
      {found.length === 0 && <NoneFound state={state} />}
      {(isShort || wasShort) && <div className="it-room" />}
    </>
  );
});

const Search = observer(({ state: { search, searchFor } }: Props) => (
  <div className="it-search">
    <SearchField placeholder="Search name or id" value={search} onChange={searchFor} maxLength={30} />
  </div>
));

const NoneFound = observer(({ state: { search, pinned, hidden, categories, showAll } }: Props) => {
  const word = search.trim();
  if (hidden.length === 0) {
    const none = pinned.length > 0 ? "No other item" : "No item";
    return <EmptyMessage icon={mdiMagnify} text={`${none} has "${word}" in its name or id.`} />;
  }
  const text = word
    ? `Nothing in the categories that you show has "${word}" in its name or id.`
    : hidden.length < categories.size
      ? "There is nothing else in the categories that you show."
      : "You have hidden all categories.";
  return (
    <EmptyMessage icon={mdiFilterVariant} text={text}>
      <Button onClick={() => showAll(true)}>Show all</Button>
    </EmptyMessage>
  );
});

/** "Supply pack" */
const categoryName = (type: string) => type.charAt(0) + type.slice(1).toLowerCase().replaceAll("_", " ");

const Filter = observer(({ state: { hidden, categories, showAll, showCategory } }: Props) => (
  <FilterBar sheetLabel="Categories" isFiltering={hidden.length > 0}>
    <div className="ls-picks">
      <FilterToggle isOn={hidden.length === 0} onChange={showAll}>
        ALL
      </FilterToggle>
      {[...categories].map(([type, count]) => (
        <FilterToggle key={type} isOn={!hidden.includes(type)} onChange={(isShown) => showCategory(type, isShown)}>
          {categoryName(type)} ({count})
        </FilterToggle>
      ))}
    </div>
  </FilterBar>
));
