/*
 * Lists the latest fight per opponent with search, a filter for existing targets and sorting. The
 * attacks, the filter, the sort order and the error text live in AttacksProvider, and the
 * components here observe it, so a change made in the app bar reaches the list without props.
 * Loads on showing the page and automatic retries are silent, whereas a refresh requested by the
 * user ends with a toast.
 */
import "./targets.css";
import { mdiAccount, mdiAccountMultiple, mdiRefresh, mdiSortVariant } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import type { Attack } from "../../models/chaining/attack_model.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import { attackSortOptions } from "../../providers/targets/attacks_provider.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { CardGrid } from "../../widgets/common/card_grid.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { MenuButton } from "../../widgets/common/menu_button.tsx";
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
import { AttackCard } from "./attack_card.tsx";

/**
 * Serves both the refresh button and the try again button. A failed load is reported through the
 * returned false, with the reason read from the provider afterwards.
 */
async function refreshAttacksWithToast() {
  const attacksProvider = the("AttacksProvider");
  // Must be created before the request, because it remembers who is signed in at this moment.
  const isSamePlayer = createSamePlayerCheck();
  const wereAttacksFetched = await attacksProvider.refreshAttackList();
  // After a sign-out or a change of player, a message about the earlier player's attacks would be
  // misleading.
  if (!isSamePlayer()) return;
  if (wereAttacksFetched) showToast({ text: "Updated with latest attacks!", color: toastPalette.green });
  else showToast({ text: `The attacks can't be updated: ${attacksProvider.apiErrorReason}`, color: toastPalette.red });
}

/** Lists recent opponents, who can be added to the targets. */
const AttacksPage = observer(() => {
  const attacksProvider = the("AttacksProvider");
  const { isHidingExistingTargets, setHidingExistingTargets, filterText, setFilterText } = attacksProvider;
  const { playerId } = the("UserController");
  // The list is rendered only after PageFrame has supplied the scrolling element, which CardGrid
  // needs; keeping it in state causes that render.
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const isTabVisible = useIsPageVisible();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each player has attacks of their own
  useEffect(() => {
    // Reloads whenever the user returns to this tab of the chaining section: there may have been new attacks.
    if (isTabVisible) unawaited(attacksProvider.refreshAttackList(), "attacks");
  }, [attacksProvider, playerId, isTabVisible]);
  // Retries while the last error text isn't empty and the page is visible. It calls the provider
  // directly, so repeated failures don't show a toast every 30 seconds.
  useRetryEvery30Seconds(isTabVisible && attacksProvider.apiErrorReason !== "", attacksProvider.refreshAttackList);
  const toggleTargetFilter = () => {
    setHidingExistingTargets(!isHidingExistingTargets);
    // The constant still holds the value from the last render, before the switch. If it is true,
    // the filter has just been turned off, so the text says that all attacks are shown.
    const text = isHidingExistingTargets
      ? "Showing all recent attacks!"
      : "Hiding people already added to the target list!";
    showToast({ text, color: toastPalette.green });
  };
  return (
    <PageFrame
      title="Attacks"
      scrollRef={setScroller}
      appBarButtons={
        <>
          <IconButton
            icon={mdiRefresh}
            label="Refresh"
            captionIfRoom
            onTap={() => unawaited(refreshAttacksWithToast, "attacks")}
          />
          <IconButton
            icon={mdiAccount}
            label="Filter out existing targets"
            captionIfRoom="Filter"
            isPressed={isHidingExistingTargets}
            className={isHidingExistingTargets ? "k-in-force" : ""}
            onTap={toggleTargetFilter}
          />
          <SortMenu />
        </>
      }
    >
      <div className="t-search">
        <SearchField placeholder="Search" value={filterText} onChange={setFilterText} />
        <p className={`pc-note ${isHidingExistingTargets ? "k-orange" : "k-quiet"}`}>
          {isHidingExistingTargets ? "Filtering out existing targets" : "Showing all recent attacks and targets"}
        </p>
      </div>
      {scroller && <AttackList scroller={scroller} />}
    </PageFrame>
  );
});
export default AttacksPage;

/** Returns a unique key for a card: the opponent's id, or the attack's code if the opponent is anonymous. */
const getAttackCardKey = ({ targetId, code, timestampEnded }: Attack) => targetId || code || `at ${timestampEnded}`;

/**
 * Chooses between error, loading, empty and filled list. The order matters: before the first
 * successful load an empty list means nothing, so that case is handled first.
 */
const AttackList = observer(({ scroller }: { scroller: HTMLElement }) => {
  const { areAttacksLoaded, apiErrorReason, latestFightPerOpponent, filteredAttacks } = the("AttacksProvider");
  if (!areAttacksLoaded) {
    return apiErrorReason ? (
      <ErrorMessage title="API ERROR" text={apiErrorReason}>
        <TryAgainButton sendRequest={refreshAttacksWithToast} requestLogName="attacks" />
      </ErrorMessage>
    ) : (
      <LoadingMessage text="Getting last attacks..." />
    );
  }
  // An empty result has two causes. If there are no opponents even before filtering, there are no
  // recent attacks; otherwise the search or filter has excluded them all.
  if (filteredAttacks.length === 0) {
    const text =
      latestFightPerOpponent.length === 0
        ? "You have no recent attacks."
        : "None of your last opponents passes your search and filter.";
    return <EmptyMessage icon={mdiAccountMultiple} text={text} />;
  }
  // An error at this point comes from a later refresh, so the loaded cards stay and a notice says
  // that they may be older.
  return (
    <>
      {apiErrorReason && <StaleNotice text={`The attacks may be older: ${apiErrorReason}`} />}
      <CardGrid scroller={scroller} items={filteredAttacks} getId={getAttackCardKey}>
        {(attack) => <AttackCard attack={attack} />}
      </CardGrid>
    </>
  );
});

/**
 * Builds one menu entry per sort option and marks the current one. As an observer it renders again
 * when the sort order changes, which moves the mark.
 */
const SortMenu = observer(() => {
  const { currentSort, sortAttacks } = the("AttacksProvider");
  const sortActions = attackSortOptions.map(([sort, label]) => ({
    label,
    isChosen: sort === currentSort,
    run: () => sortAttacks(sort),
  }));
  return <MenuButton icon={mdiSortVariant} label="Sort" captionIfRoom actions={sortActions} />;
});
