/*
 * Shows the attackable war members as a grid of cards, or a message with a way out when the grid
 * would be empty. The checks run from the widest cause to the narrowest: no faction at all, every
 * faction hidden, nobody left after filtering. The roster's data comes from the registered
 * WarController, and the observer wrappers render again when observable values read here change.
 * The page around it supplies the scrolling element and the callbacks for adding a faction and
 * turning off filters.
 */
import { mdiEyeOffOutline, mdiFilterVariant, mdiShieldPlus, mdiSwordCross } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useDeferredValue, useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import { RankedWarsState } from "../../providers/war/ranked_wars_state.ts";
import { clock } from "../../utils/clock.ts";
import { formatCountWithUnit } from "../../utils/numbers.ts";
import { showToast } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { CardGrid } from "../../widgets/common/card_grid.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { EmptyMessage } from "../../widgets/common/status_messages.tsx";
import { useIsPageVisible } from "../../widgets/common/use_is_page_visible.ts";
import { useRetryEvery30Seconds } from "../../widgets/common/use_retries.ts";
import { addFactionToWarAndGetToast } from "../../widgets/war/add_faction.ts";
import { WarCard } from "./war_card.tsx";

/** Message for a roster without enemy factions. Offers to add the opponent from the user's current ranked war. */
const NoEnemyMessage = observer(({ onAddFaction }: Pick<WarRosterProps, "onAddFaction">) => {
  // The initializer function runs once per mount, so the fetched wars and the last error survive
  // later renders.
  const [rankedWars] = useState(() => new RankedWarsState());
  const isTabVisible = useIsPageVisible();
  // Fetches on mount if the page is visible, and again each time it becomes visible, because
  // `isTabVisible` is a dependency. `fetchWars` is handed over detached from its object, so it has
  // to work without a receiver.
  useEffect(() => {
    if (isTabVisible) unawaited(rankedWars.fetchWars, "ranked wars");
  }, [rankedWars, isTabVisible]);
  useRetryEvery30Seconds(isTabVisible && rankedWars.lastError !== null, rankedWars.fetchWars);
  // While no enemy is found, "Add faction" is the emphasized button. Once one is found, that
  // emphasis moves to the button for the ranked enemy.
  const enemyFaction = rankedWars.findEnemyFaction(the("UserController").factionId, clock.getEpochSeconds());
  return (
    <EmptyMessage icon={mdiShieldPlus} text="You have no enemy faction yet.">
      <Button
        variant={enemyFaction ? "outlined" : "contained"}
        startIcon={<Icon path={mdiShieldPlus} />}
        onClick={onAddFaction}
      >
        Add faction
      </Button>
      {enemyFaction && <AddRankedEnemyButton {...enemyFaction} />}
    </EmptyMessage>
  );
});

function AddRankedEnemyButton({ id, name }: { id: string; name: string }) {
  const [isAddingFaction, setIsAddingFaction] = useState(false);
  const addEnemyFaction = async () => {
    setIsAddingFaction(true);
    // The `finally` block ends the loading state after a failure too, so the button can be used
    // again. The error itself travels on to `unawaited` in the click handler.
    try {
      showToast(await addFactionToWarAndGetToast(id));
    } finally {
      setIsAddingFaction(false);
    }
  };
  return (
    <Button
      variant="contained"
      startIcon={<Icon path={mdiSwordCross} />}
      loading={isAddingFaction}
      onClick={() => unawaited(addEnemyFaction, "new enemy")}
    >
      Add {name} from your ranked war
    </Button>
  );
}

interface WarRosterProps {
  scroller: HTMLElement;
  onAddFaction(): void;
  onTurnOffFilters(): void;
}

/** Lists the members whom the user can attack, filtered and sorted. */
export const WarRoster = observer(({ scroller, onAddFaction, onTurnOffFilters }: WarRosterProps) => {
  const warController = the("WarController");
  const { factions, members, filteredMembers, activeFilters, warSettings } = warController;
  // Defers the list, so that sliders and switches respond immediately.
  const deferredMembers = useDeferredValue(filteredMembers);
  // The early returns start below `useDeferredValue`, because React needs the same hooks in the
  // same order at every render.
  if (factions.length === 0) return <NoEnemyMessage onAddFaction={onAddFaction} />;
  const shownFactionCount = factions.filter(({ hidden }) => !hidden).length;
  if (shownFactionCount === 0) {
    // Reached only when every faction is hidden, so the call goes to each of them without looking
    // at `hidden`.
    const showAllFactions = () => Promise.all(factions.map(({ ID: id }) => warController.filterFaction(id!)));
    return (
      <EmptyMessage icon={mdiEyeOffOutline} text="You have hidden all enemy factions.">
        <Button onClick={() => unawaited(showAllFactions, "hidden factions")}>Show them</Button>
      </EmptyMessage>
    );
  }
  // Tests the current list, not the deferred one, so the message appears without delay.
  if (filteredMembers.length === 0) {
    // Filters are ruled out as the cause only if none is active and their main switch is off.
    // Otherwise the message below offers to turn them off.
    if (activeFilters.length === 0 && !warSettings.filtersEnabled)
      return <EmptyMessage icon={mdiEyeOffOutline} text="There is nobody left to attack." />;
    return (
      <EmptyMessage
        icon={mdiFilterVariant}
        text={`None of ${formatCountWithUnit(members.length, "member")} passes your filters.`}
      >
        <Button onClick={onTurnOffFilters}>Show all</Button>
      </EmptyMessage>
    );
  }
  // Counts visible factions only: with three factions of which two are hidden, the cards leave out
  // the faction and need no minimum width.
  const showsSeveralFactions = shownFactionCount > 1;
  // Counted in the deferred list, which is also what the grid shows. A count from
  // `filteredMembers` could put the divider in the wrong place while the deferred list lags
  // behind.
  const pinnedCount = deferredMembers.filter(({ member }) => member.pinned).length;
  // With 2 of 5 members pinned the divider appears; with 0 or 5 of 5 there is nothing to separate.
  // An empty deferred list gives 0 < 0, so no divider either.
  const hasPinnedAndUnpinned = pinnedCount > 0 && pinnedCount < deferredMembers.length;
  return (
    <CardGrid
      scroller={scroller}
      items={deferredMembers}
      getId={({ member }) => member.memberId}
      topGroup={
        hasPinnedAndUnpinned ? { count: pinnedCount, divider: <p className="pc-divider">UNPINNED</p> } : undefined
      }
      minCardWidthRem={showsSeveralFactions ? 25 : undefined}
    >
      {(memberData, index) => (
        <WarCard
          member={memberData.member}
          listPositionText={`${index + 1}/${deferredMembers.length}`}
          showsFaction={showsSeveralFactions}
        />
      )}
    </CardGrid>
  );
});
