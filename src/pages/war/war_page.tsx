import { showDialog } from "../../providers/navigation.ts";
import "./war.css";
import {
  mdiCog,
  mdiRefresh,
  mdiShareVariant,
  mdiShieldPlus,
  mdiSortVariant,
  mdiStop,
  mdiSwordCross,
  mdiUndo,
  mdiUpdate,
} from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import { hasActiveRangeFiltersOrWeights } from "../../providers/war/war_filters.ts";
import { formatCountWithUnit } from "../../utils/numbers.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ChainWidget } from "../../widgets/chaining/chain_widget.tsx";
import { useOnLeaveSection } from "../../widgets/chaining/chaining_tab.ts";
import { showUnseenTourSteps, type TourStep } from "../../widgets/common/guided_tour.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { type MenuAction, MenuButton } from "../../widgets/common/menu_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { LoadingMessage, StaleNotice } from "../../widgets/common/status_messages.tsx";
import { useIsPageVisible } from "../../widgets/common/use_is_page_visible.ts";
import { getEnabledReviveActions } from "../../widgets/revive/revive_buttons.tsx";
import { getManageSpiesActions } from "../../widgets/spies/spies_source.tsx";
import { EnemyActiveHours } from "./enemy_activity.tsx";
import { AddFactionDialog, HiddenMembersDialog } from "./faction_dialogs.tsx";
import { QuickFilters } from "./quick_filters.tsx";
import { WarPageState } from "./war_page_state.ts";
import { WarRoster } from "./war_roster.tsx";
import { WarSettingsSheet } from "./war_settings_sheet.tsx";

const warTourSteps: readonly TourStep[] = [
  {
    idStoredWhenSeen: "war",
    targetSelector: "#war-add",
    title: "Welcome to War!",
    text: "The first thing you'll want to do is to add an enemy faction to your list. You can do so by tapping this icon.\n\nIf you don't know the faction's ID, you can optionally insert one of its members' ID (look for the 'person' icon).\n\nMake sure to have a look at the Tips section in the main menu for more information and tricks!",
  },
  {
    idStoredWhenSeen: "war",
    targetSelector: "#war-update",
    title: "Updating targets!",
    text: "There are a couple of ways to update war targets.\n\nWith a short tap, you can perform a quick update with minimal target information (some stats and life information won't be available).\n\nA long-press will start a slower but full update of all targets.\n\nAlternatively, you can update targets individually.",
  },
];
const warTourDelayMs = 1000;

type OpenedDialog = "" | "add" | "hidden" | "sheet";

/** Lists the members of enemy factions, with filters and updates. */
const WarPage = observer(() => {
  const warController = the("WarController");
  const [state] = useState(() => new WarPageState());
  const [openedDialog, setOpenedDialog] = useState<OpenedDialog>("");
  const [usesPlayerId, setUsesPlayerId] = useState(false);
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const isTabVisible = useIsPageVisible();
  useEffect(() => {
    if (!isTabVisible) return;
    const stopAutoRefresh = state.startAutoRefresh();
    const timer = window.setTimeout(() => showUnseenTourSteps(warTourSteps), warTourDelayMs);
    return () => {
      stopAutoRefresh();
      window.clearTimeout(timer);
    };
  }, [isTabVisible, state]);
  useOnLeaveSection(warController.memberUpdater.stopDisplayedRefreshRuns);
  const closeDialog = () => setOpenedDialog("");
  const { lastQuickUpdateError } = warController.memberUpdater;
  return (
    <PageFrame
      title="War"
      scrollRef={setScroller}
      // At the lower edge, as the notice would otherwise move the list while the user clicks one enemy after the other.
      footer={
        lastQuickUpdateError &&
        warController.factions.length > 0 && (
          <StaleNotice text={`Some data may be out of date: ${lastQuickUpdateError.zendraErrorDetails}`} />
        )
      }
      appBarButtons={
        <span className="k-many">
          <span id="war-add">
            <IconButton
              icon={mdiShieldPlus}
              label="Add faction"
              captionIfRoom="Add"
              onTap={() => setOpenedDialog("add")}
            />
          </span>
          <span id="war-update">
            <UpdateOrStopButton state={state} />
          </span>
          <IconButton
            icon={mdiSortVariant}
            label="Sort and filter"
            captionIfRoom="Sort"
            className={
              hasActiveRangeFiltersOrWeights(
                warController.settingsWithoutUnusableStatFilters,
                warController.currentSort,
              )
                ? "k-in-force"
                : ""
            }
            onTap={() => setOpenedDialog(openedDialog === "sheet" ? "" : "sheet")}
          />
          <WarOptionsMenu state={state} open={setOpenedDialog} />
          <IconButton
            icon={mdiSwordCross}
            label="Ranked wars"
            captionIfRoom
            onTap={() => unawaited(the("Navigation").openPage("RankedWarsPage", {}), "ranked wars")}
          />
        </span>
      }
    >
      <div className="pc-head">
        {warController.showChainWidget && <ChainWidget />}
        <QuickFilters state={state} />
      </div>
      <EnemyActiveHours />
      <UserHiddenEnemiesNotice />
      {warController.initialised && scroller ? (
        <WarRoster
          scroller={scroller}
          onAddFaction={() => setOpenedDialog("add")}
          onTurnOffFilters={() => state.changeFilterAndRefresh(warController.turnOffAllFilters)}
        />
      ) : (
        <LoadingMessage />
      )}
      <WarSettingsSheet open={openedDialog === "sheet"} onClose={closeDialog} />
      {openedDialog === "add" && (
        <AddFactionDialog usesPlayerId={usesPlayerId} setUsesPlayerId={setUsesPlayerId} onClose={closeDialog} />
      )}
      {openedDialog === "hidden" && <HiddenMembersDialog onClose={closeDialog} />}
    </PageFrame>
  );
});
export default WarPage;

/** Updates the roster: a tap does a quick update, a long press a full one. A tap during a full update stops it. */
const UpdateOrStopButton = observer(({ state }: { state: WarPageState }) => {
  const { displayedRefreshRun, isQuickUpdateRunning, stopDisplayedRefreshRuns } = the("WarController").memberUpdater;
  if (displayedRefreshRun) {
    return (
      <span className="k-counted">
        <IconButton
          icon={mdiStop}
          label="Stop updating"
          captionIfRoom="Stop"
          className="k-in-force"
          onTap={stopDisplayedRefreshRuns}
        />
        <span className="k-counter">
          {displayedRefreshRun.processedCount}/{displayedRefreshRun.totalCount}
        </span>
      </span>
    );
  }
  return (
    <IconButton
      icon={mdiRefresh}
      label="Update"
      captionIfRoom
      className={isQuickUpdateRunning ? "pc-busy" : ""}
      onTap={() => !isQuickUpdateRunning && unawaited(state.runQuickUpdateAndShowResult, "war roster")}
      onLongPress={() => unawaited(state.updateFilteredMembersFully, "war roster")}
    />
  );
});

const WarOptionsMenu = observer(({ state, open }: { state: WarPageState; open(dialog: OpenedDialog): void }) => {
  const { hiddenMembers, memberUpdater } = the("WarController");
  const menuActions: MenuAction[] = [
    ...getManageSpiesActions(),
    ...(memberUpdater.displayedRefreshRun
      ? []
      : [
          {
            icon: mdiUpdate,
            label: "Full update",
            run: () => unawaited(state.updateFilteredMembersFully, "war roster"),
          },
        ]),
    {
      icon: mdiShareVariant,
      label: "Share stats",
      run: () => showDialog("ShareStatsDialog", {}),
    },
    ...(hiddenMembers.length > 0 ? [{ icon: mdiUndo, label: "Hidden targets", run: () => open("hidden") }] : []),
    ...getEnabledReviveActions(null),
  ];
  return <MenuButton icon={mdiCog} label="Options" captionIfRoom actions={menuActions} />;
});

/** Shows how many factions and members the user has hidden. */
const UserHiddenEnemiesNotice = observer(() => {
  const { factions, hiddenMembers } = the("WarController");
  const hiddenFactionCount = factions.filter(({ hidden }) => hidden).length;
  const hiddenMemberCount = hiddenMembers.length;
  return (
    <>
      {hiddenFactionCount > 0 && (
        <p className="pc-note k-orange">
          {formatCountWithUnit(hiddenFactionCount, "faction")} {hiddenFactionCount === 1 ? "is" : "are"} filtered out
        </p>
      )}
      {hiddenMemberCount > 0 && (
        <p className="pc-note">
          {formatCountWithUnit(hiddenMemberCount, "target")} {hiddenMemberCount === 1 ? "is" : "are"} hidden
        </p>
      )}
    </>
  );
});
