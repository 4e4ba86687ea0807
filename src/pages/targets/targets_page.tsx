/*
 * Shows the target list with its search, filters and dialogs. The page holds two pieces of state,
 * the opened dialog and the scrolling element, while the targets and filter settings live in
 * `TargetsProvider`. The list is drawn by a separate component once the targets are loaded and the
 * scrolling element is known. Removal runs from a card up to the page, which either removes the
 * target with an undo or first opens a dialog about the note.
 */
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
import { find, the } from "../../config/registry.ts";
import type { TargetModel } from "../../models/chaining/target_model.ts";
import { isFFScouterTabShown } from "../../providers/ffscouter/ffscouter_access.ts";
import { hasActiveTargetRangeFilters } from "../../providers/targets/target_filters.ts";
import { clock } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ChainWidget } from "../../widgets/chaining/chain_widget.tsx";
import { CardGrid } from "../../widgets/common/card_grid.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { MenuButton } from "../../widgets/common/menu_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { EmptyMessage, LoadingMessage } from "../../widgets/common/status_messages.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import { useIsPageVisible } from "../../widgets/common/use_is_page_visible.ts";
import { useRetryEvery30Seconds } from "../../widgets/common/use_retries.ts";
import { AddAndRefreshButtons } from "../../widgets/kept_players/list_actions.tsx";
import { removePlayerWithUndo } from "../../widgets/kept_players/remove_player.ts";
import { useNameSearchElements } from "../../widgets/kept_players/use_name_search.tsx";
import { SortAndFilterSheet } from "./sort_sheet.tsx";
import { TargetsSyncDialog } from "./sync_dialog.tsx";
import { TargetCard } from "./target_card.tsx";
import {
  AddTargetDialog,
  ColorFilterDialog,
  RemoveTargetWithNoteDialog,
  WipeTargetsDialog,
} from "./target_dialogs.tsx";

/**
 * One value for all dialogs, so two can't be open at once. An empty text means none, and a target
 * model means the removal dialog for that very target.
 */
type OpenedDialog = "" | "add" | "sort" | "sync" | "colors" | "wipe" | TargetModel;

/**
 * Returns a handler, so the menu below can be built without opening a page. The name also serves
 * as the label of the unawaited task.
 */
const createPageOpener = (name: "TargetsOptionsPage" | "TargetsBackupPage") => () =>
  unawaited(the("Navigation").openPage(name, {}), name);

/** Lists the user's targets: players whom they attack regularly. */
const TargetsPage = observer(() => {
  const { listSettings, targetList, fetchBattleScoresIfPreferred } = the("TargetsProvider");
  // Retries run only while the page is visible and FFScouter is reported unavailable. The hook
  // stands first in the condition because React needs it called on every render; behind `&&` it
  // could be skipped. If the cache controller isn't registered, the comparison gives false.
  useRetryEvery30Seconds(
    useIsPageVisible() && find("FFScouterCacheController")?.isServiceUnavailable === true,
    fetchBattleScoresIfPreferred,
  );
  const nameSearch = useNameSearchElements("Targets", listSettings);
  const [openedDialog, setOpenedDialog] = useState<OpenedDialog>("");
  // State instead of a plain ref, because the list can be drawn only after this element exists:
  // setting it causes the render that shows the list.
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const closeDialog = () => setOpenedDialog("");
  const removeTarget = (target: TargetModel) => {
    const note = the("PlayerNotesController").getNoteForPlayer(String(target.playerId));
    // A note of nothing but spaces counts as none, so a target whose note has a color but no text
    // is removed without a question. Undo is available in that case.
    if (note?.note.trim()) setOpenedDialog(target);
    else removePlayerWithUndo(targetList, target);
  };
  const getActiveClass = (on: boolean) => (on ? "k-in-force" : "");
  // The sort sheet stays mounted and gets `open`, whereas the dialogs are mounted only while open
  // and so start afresh each time. A target is told from the named dialogs by its type, "object".
  // The sort button is highlighted for range filters only; an active color filter has its own note
  // above the list.
  return (
    <PageFrame
      title={nameSearch.title}
      scrollRef={setScroller}
      appBarButtons={
        <>
          {nameSearch.button}
          {the("SettingsProvider").ovikTargetsEnabled && (
            <IconButton
              icon={mdiSwapHorizontal}
              label="Sync targets"
              captionIfRoom="Sync"
              onTap={() => setOpenedDialog("sync")}
            />
          )}
          <IconButton
            icon={mdiSortVariant}
            label="Sort and filter"
            captionIfRoom="Sort"
            className={getActiveClass(hasActiveTargetRangeFilters(listSettings.filters))}
            onTap={() => setOpenedDialog("sort")}
          />
          <MenuButton
            icon={mdiCog}
            label="Options"
            captionIfRoom
            actions={[
              { icon: mdiCog, label: "Options", run: createPageOpener("TargetsOptionsPage") },
              { icon: mdiFilterVariant, label: "Filter Color", run: () => setOpenedDialog("colors") },
              { icon: mdiContentSaveOutline, label: "Backup", run: createPageOpener("TargetsBackupPage") },
              { icon: mdiDeleteForeverOutline, label: "Wipe", run: () => setOpenedDialog("wipe") },
            ]}
          />
        </>
      }
    >
      <div className="pc-head">
        <AddAndRefreshButtons list={targetList} successVerb="updated and sorted" onAdd={() => setOpenedDialog("add")} />
        <ChainWidget />
        {nameSearch.note}
        {listSettings.colorFilterOut.length > 0 && (
          <p className="pc-note k-orange">NOTE: there is an active color filter!</p>
        )}
      </div>
      {targetList.isLoaded && scroller ? (
        <TargetList scroller={scroller} onRemove={removeTarget} />
      ) : (
        <LoadingMessage />
      )}
      <SortAndFilterSheet open={openedDialog === "sort"} onClose={closeDialog} />
      {openedDialog === "add" && <AddTargetDialog onClose={closeDialog} />}
      {openedDialog === "sync" && <TargetsSyncDialog onClose={closeDialog} />}
      {openedDialog === "colors" && <ColorFilterDialog onClose={closeDialog} />}
      {openedDialog === "wipe" && <WipeTargetsDialog onClose={closeDialog} />}
      {typeof openedDialog === "object" && <RemoveTargetWithNoteDialog target={openedDialog} onClose={closeDialog} />}
    </PageFrame>
  );
});
export default TargetsPage;

interface TargetListProps {
  scroller: HTMLElement;
  onRemove(target: TargetModel): void;
}

/**
 * Separate from the page, so that renders caused by the clock or by filtering stay within the
 * list.
 */
const TargetList = observer(({ scroller, onRemove }: TargetListProps) => {
  const targetsProvider = the("TargetsProvider");
  // Both are needed for the time to matter. The minute number then changes once per 60,000 ms and
  // causes a render; otherwise the value is a constant 0 and the clock causes none.
  const { enabled, hospitalTimeRange } = targetsProvider.listSettings.filters;
  // Renders every minute while hospital times are filtered, since players leaving the hospital may match the filter.
  useClockValue((now) => (enabled && hospitalTimeRange ? Math.floor(now / 60_000) : 0));
  // Takes seconds, whereas the clock value above is in milliseconds.
  const filteredTargets = targetsProvider.getFilteredTargets(clock.getEpochSeconds());
  const targets = targetsProvider.targets;
  // Has to come before the check of the filtered list, which is empty in this case too and would
  // blame the filters.
  if (targets.length === 0) {
    return (
      <EmptyMessage icon={mdiTargetAccount} text="You have no targets yet.">
        <WaysToAddTargets />
      </EmptyMessage>
    );
  }
  if (filteredTargets.length === 0) {
    return (
      <EmptyMessage
        icon={mdiFilterVariant}
        text={`None of your ${targets.length} targets passes your search and filters.`}
      />
    );
  }
  // The position comes from the full list: the first card shown may read "12/64" if the filters
  // hide the eleven before it. `indexOf` compares by identity, so the filtered list must contain
  // the same objects as `targets`; copies would all read "0/64".
  return (
    <CardGrid scroller={scroller} items={filteredTargets} getId={({ playerId }) => playerId!}>
      {(target) => (
        <TargetCard
          target={target}
          positionInFullListText={`${targets.indexOf(target) + 1}/${targets.length}`}
          onRemove={onRemove}
        />
      )}
    </CardGrid>
  );
});

/** Names the places with many players to add. Leaves out those that the user has hidden. */
const WaysToAddTargets = observer(() => {
  // Decides the joining words as well. With Ovik alone the text reads: with "Sync targets" or in
  // the Attacks tab. With both, a comma replaces that "or", and the FFScouter tab follows as the
  // last choice. With neither, only the Attacks tab is named.
  const hasFFScouterTab = isFFScouterTabShown();
  return (
    <p className="k-quiet t-ways">
      Add some{" "}
      {the("SettingsProvider").ovikTargetsEnabled && (
        <>
          with <Icon path={mdiSwapHorizontal} /> "Sync targets"{hasFFScouterTab ? ", " : " or "}
        </>
      )}
      in the Attacks tab{hasFFScouterTab && ' or with "Find Targets" in the FFScouter tab'}.
    </p>
  );
});
