import "./targets.css";
import {
  mdiCog,
  mdiContentSaveOutline,
  mdiDeleteForeverOutline,
  mdiFilterVariant,
  mdiSortVariant,
  mdiSwapHorizontal,
  mdiTargetAccount,
} from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import type { TargetModel } from "../../models/chaining/target_model.ts";
import { hasActiveFilters } from "../../providers/targets/target_filters.ts";
import { clock } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ChainWidget } from "../../widgets/chaining/chain_widget.tsx";
import { CardGrid } from "../../widgets/common/card_grid.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { MenuButton } from "../../widgets/common/menu_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { EmptyMessage, Loading } from "../../widgets/common/states.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import { ListActions } from "../../widgets/kept_players/list_actions.tsx";
import { removePlayer } from "../../widgets/kept_players/remove_player.ts";
import { useNameSearch } from "../../widgets/kept_players/use_name_search.tsx";
import { SortSheet } from "./sort_sheet.tsx";
import { SyncDialog } from "./sync_dialog.tsx";
import { TargetCard } from "./target_card.tsx";
import { AddDialog, ColorFilterDialog, RemoveDialog, WipeDialog } from "./target_dialogs.tsx";

type Opened = "" | "add" | "sort" | "sync" | "colors" | "wipe" | TargetModel;

const openPage = (name: "TargetsOptionsPage" | "TargetsBackupPage") => () =>
  unawaited(the("Navigation").open(name, {}), name);

/** Whom the player keeps for attacking. */
const TargetsPage = observer(() => {
  const { listSettings: choices, list } = the("TargetsProvider");
  const search = useNameSearch("Targets", choices);
  const [opened, open] = useState<Opened>("");
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const close = () => open("");
  const askToRemove = (target: TargetModel) => {
    const note = the("PlayerNotesController").getNoteForPlayer(String(target.playerId));
    if (note?.note.trim()) open(target);
    else removePlayer(list, target);
  };
  const lit = (on: boolean) => (on ? "k-in-force" : "");
  return (
    <PageFrame
      title={search.title}
      scrollRef={setScroller}
      actions={
        <>
          {search.button}
          {the("SettingsProvider").ovikTargetsEnabled && (
            <IconButton path={mdiSwapHorizontal} label="Sync targets" caption="Sync" onTap={() => open("sync")} />
          )}
          <IconButton
            path={mdiSortVariant}
            label="Sort and filter"
            caption="Sort"
            className={lit(hasActiveFilters(choices.filters))}
            onTap={() => open("sort")}
          />
          <MenuButton
            path={mdiCog}
            label="Options"
            caption
            actions={[
              { path: mdiCog, label: "Options", run: openPage("TargetsOptionsPage") },
              { path: mdiFilterVariant, label: "Filter Color", run: () => open("colors") },
              { path: mdiContentSaveOutline, label: "Backup", run: openPage("TargetsBackupPage") },
              { path: mdiDeleteForeverOutline, label: "Wipe", run: () => open("wipe") },
            ]}
          />
        </>
      }
    >
      <div className="pc-head">
        <ListActions list={list} pastVerb="updated and sorted" onAdd={() => open("add")} />
        <ChainWidget />
        {search.note}
        {choices.colorFilterOut.length > 0 && (
          <p className="pc-note k-orange">NOTE: there is an active color filter!</p>
        )}
      </div>
      {list.isLoaded && scroller ? <Roster scroller={scroller} onRemove={askToRemove} /> : <Loading />}
      <SortSheet open={opened === "sort"} onClose={close} />
      {opened === "add" && <AddDialog onClose={close} />}
      {opened === "sync" && <SyncDialog onClose={close} />}
      {opened === "colors" && <ColorFilterDialog onClose={close} />}
      {opened === "wipe" && <WipeDialog onClose={close} />}
      {typeof opened === "object" && <RemoveDialog target={opened} onClose={close} />}
    </PageFrame>
  );
});
export default TargetsPage;

interface RosterProps {
  scroller: HTMLElement;
  onRemove(target: TargetModel): void;
}

const Roster = observer(({ scroller, onRemove }: RosterProps) => {
  const provider = the("TargetsProvider");
  const { enabled, hospitalTimeRange } = provider.listSettings.filters;
  // Who leaves the hospital may come into the filter's range.
  useClockValue((now) => (enabled && hospitalTimeRange ? Math.floor(now / 60_000) : 0));
  const shown = provider.getFilteredTargets(clock.seconds());
  const all = provider.targets;
  if (all.length === 0) return <EmptyMessage icon={mdiTargetAccount} text="You have no targets yet." />;
  if (shown.length === 0) {
    return (
      <EmptyMessage
        icon={mdiFilterVariant}
        text={`None of your ${all.length} targets passes your search and filters.`}
      />
    );
  }
  return (
    <CardGrid scroller={scroller} items={shown} idOf={({ playerId }) => playerId!}>
      {(target) => (
        <TargetCard target={target} place={`${all.indexOf(target) + 1}/${all.length}`} onRemove={onRemove} />
      )}
    </CardGrid>
  );
});
