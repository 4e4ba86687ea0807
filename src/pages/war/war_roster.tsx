import { mdiEyeOffOutline, mdiFilterVariant, mdiShieldPlus, mdiSwordCross } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useDeferredValue, useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import { RankedWarsState } from "../../providers/war/ranked_wars_state.ts";
import { clock } from "../../utils/clock.ts";
import { formatCount } from "../../utils/numbers.ts";
import { showToast } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { useIsTabVisible } from "../../widgets/chaining/chaining_tab.ts";
import { CardGrid } from "../../widgets/common/card_grid.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { EmptyMessage } from "../../widgets/common/states.tsx";
import { useRetries } from "../../widgets/common/use_retries.ts";
import { addById } from "../../widgets/player_lists/add_by_id.ts";
import { WarCard } from "./war_card.tsx";

/** A player at war needn't look for the enemy's id. */
const NoEnemyYet = observer(({ onAddFaction }: Pick<Props, "onAddFaction">) => {
  const [ranked] = useState(() => new RankedWarsState());
  const isInFront = useIsTabVisible();
  useEffect(() => {
    if (isInFront) unawaited(ranked.load, "ranked wars");
  }, [ranked, isInFront]);
  useRetries(isInFront && ranked.error !== null, ranked.load);
  const enemy = ranked.findEnemyFaction(the("UserController").factionId, clock.seconds());
  return (
    <EmptyMessage icon={mdiShieldPlus} text="You have no enemy faction yet.">
      <Button
        variant={enemy ? "outlined" : "contained"}
        startIcon={<Icon path={mdiShieldPlus} />}
        onClick={onAddFaction}
      >
        Add faction
      </Button>
      {enemy && <RankedEnemy {...enemy} />}
    </EmptyMessage>
  );
});

function RankedEnemy({ id, name }: { id: string; name: string }) {
  const [isBusy, setIsBusy] = useState(false);
  const add = async () => {
    setIsBusy(true);
    try {
      showToast(await addById("war", id));
    } finally {
      setIsBusy(false);
    }
  };
  return (
    <Button
      variant="contained"
      startIcon={<Icon path={mdiSwordCross} />}
      loading={isBusy}
      onClick={() => unawaited(add, "new enemy")}
    >
      Add {name} from your ranked war
    </Button>
  );
}

interface Props {
  scroller: HTMLElement;
  onAddFaction(): void;
  onShowAll(): void;
}

/** Whom the player can attack, in their order. */
export const WarRoster = observer(({ scroller, onAddFaction, onShowAll }: Props) => {
  const war = the("WarController");
  const { factions, members, visibleMembers: current, activeFilters, warSettings } = war;
  // A slider or switch that changes it answers the finger first.
  const shown = useDeferredValue(current);
  if (factions.length === 0) return <NoEnemyYet onAddFaction={onAddFaction} />;
  const seen = factions.filter(({ hidden }) => !hidden).length;
  if (seen === 0) {
    const show = () => Promise.all(factions.map(({ ID: id }) => war.filterFaction(id!)));
    return (
      <EmptyMessage icon={mdiEyeOffOutline} text="You have hidden all enemy factions.">
        <Button onClick={() => unawaited(show, "hidden factions")}>Show them</Button>
      </EmptyMessage>
    );
  }
  if (current.length === 0) {
    if (activeFilters.length === 0 && !warSettings.filtersEnabled)
      return <EmptyMessage icon={mdiEyeOffOutline} text="Nobody here is left to attack." />;
    return (
      <EmptyMessage
        icon={mdiFilterVariant}
        text={`None of ${formatCount(members.length, "member")} passes your filters.`}
      >
        <Button onClick={onShowAll}>Show all</Button>
      </EmptyMessage>
    );
  }
  const hasSeveral = seen > 1;
  const pinned = shown.filter(({ member }) => member.pinned).length;
  const hasBoth = pinned > 0 && pinned < shown.length;
  return (
    <CardGrid
      scroller={scroller}
      items={shown}
      idOf={({ member }) => member.memberId}
      topGroup={hasBoth ? { count: pinned, divider: <p className="pc-divider">UNPINNED</p> } : undefined}
      minCardWidth={hasSeveral ? 25 : undefined}
    >
      {(one, index) => <WarCard member={one.member} place={`${index + 1}/${shown.length}`} tellsFaction={hasSeveral} />}
    </CardGrid>
  );
});
