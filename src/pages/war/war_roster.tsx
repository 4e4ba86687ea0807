import { mdiFilterVariant, mdiShieldPlus } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { VirtuosoGrid } from "react-virtuoso";
import { the } from "../../config/registry.ts";
import type { Scouted } from "../../providers/war/scouted.ts";
import { counted } from "../../utils/numbers.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { Empty } from "../../widgets/common/states.tsx";
import { WarCard } from "./war_card.tsx";

interface Props {
  scroller: HTMLElement;
  onAddFaction(): void;
}

/** Whom the player can attack, in their order. */
export const WarRoster = observer(({ scroller, onAddFaction }: Props) => {
  const { factions, members, shown } = the("WarController");
  if (factions.length === 0) {
    return (
      <Empty icon={mdiShieldPlus} text="You have no enemy faction yet.">
        <Button variant="contained" startIcon={<Icon path={mdiShieldPlus} />} onClick={onAddFaction}>
          Add faction
        </Button>
      </Empty>
    );
  }
  if (shown.length === 0) {
    return <Empty icon={mdiFilterVariant} text={`None of ${counted(members.length, "member")} passes your filters.`} />;
  }
  const pinned = shown.filter(({ member }) => member.pinned).length;
  const isSplit = pinned > 0 && pinned < shown.length;
  const cards = (some: readonly Scouted[], from = 0) => (
    <VirtuosoGrid
      key={from === 0 ? "first" : "others"}
      customScrollParent={scroller}
      data={some}
      listClassName="pc-roster"
      computeItemKey={(_, { member }) => member.memberId}
      itemContent={(place, { member }) => <WarCard member={member} place={`${from + place + 1}/${shown.length}`} />}
    />
  );
  if (!isSplit) return cards(shown);
  return (
    <>
      {cards(shown.slice(0, pinned))}
      <p className="w-divider">UNPINNED</p>
      {cards(shown.slice(pinned), pinned)}
    </>
  );
});
