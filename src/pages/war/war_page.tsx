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
import { hasActiveSettings } from "../../providers/war/war_filters.ts";
import { formatCount } from "../../utils/numbers.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ChainWidget } from "../../widgets/chaining/chain_widget.tsx";
import { useIsTabVisible, useOnLeaveTab } from "../../widgets/chaining/chaining_tab.ts";
import { startGuidedTour, type TourStep } from "../../widgets/common/guided_tour.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { type MenuAction, MenuButton } from "../../widgets/common/menu_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { Loading, StaleNotice } from "../../widgets/common/states.tsx";
import { getReviveActions } from "../../widgets/revive/revive_buttons.tsx";
import { manageSpiesAction } from "../../widgets/spies/spies_source.tsx";
import { EnemyActivity } from "./enemy_activity.tsx";
import { AddFactionDialog, HiddenMembersDialog } from "./faction_dialogs.tsx";
import { QuickFilters } from "./quick_filters.tsx";
import { WarPageState } from "./war_page_state.ts";
import { WarRoster } from "./war_roster.tsx";
import { WarSettingsSheet } from "./war_settings_sheet.tsx";

const tour: readonly TourStep[] = [
  {
    id: "war",
    target: "#war-add",
    title: "Welcome to War!",
    text: "The first thing you'll want to do is to add an enemy faction to your list. You can do so by tapping this icon.\n\nIf you don't know the faction's ID, you can optionally insert one of its members' ID (look for the 'person' icon).\n\nMake sure to have a look at the Tips section in the main menu for more information and tricks!",
  },
  {
    id: "war",
    target: "#war-update",
    title: "Updating targets!",
    text: "There are a couple of ways to update war targets.\n\nWith a short tap, you can perform a quick update with minimal target information (some stats and life information won't be available).\n\nA long-press will start a slower but full update of all targets.\n\nAlternatively, you can update targets individually.",
  },
];
const tourDelayMs = 1000;

type Opened = "" | "add" | "hidden" | "sheet";

/** The enemy's factions: whom can the player hit now? */
const WarPage = observer(() => {
  const war = the("WarController");
  const [page] = useState(() => new WarPageState());
  const [opened, open] = useState<Opened>("");
  const [byPlayer, setByPlayer] = useState(false);
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const isInFront = useIsTabVisible();
  useEffect(() => {
    if (!isInFront) return;
    const leave = page.follow();
    const timer = window.setTimeout(() => startGuidedTour(tour), tourDelayMs);
    return () => {
      leave();
      window.clearTimeout(timer);
    };
  }, [isInFront, page]);
  useOnLeaveTab(war.updates.stop);
  const close = () => open("");
  const { lastError: problem } = war.updates;
  return (
    <PageFrame
      title="War"
      scrollRef={setScroller}
      fixedContent={
        problem &&
        war.factions.length > 0 && <StaleNotice text={`Not all here is up to date: ${problem.zendraErrorDetails}`} />
      }
      actions={
        <span className="k-many">
          <span id="war-add">
            <IconButton path={mdiShieldPlus} label="Add faction" caption="Add" onTap={() => open("add")} />
          </span>
          <span id="war-update">
            <UpdateButton page={page} />
          </span>
          <IconButton
            path={mdiSortVariant}
            label="Sort and filter"
            caption="Sort"
            className={hasActiveSettings(war.effectiveSettings, war.currentSort) ? "k-in-force" : ""}
            onTap={() => open(opened === "sheet" ? "" : "sheet")}
          />
          <Options page={page} open={open} />
          <IconButton
            path={mdiSwordCross}
            label="Ranked wars"
            caption
            onTap={() => unawaited(the("Navigation").open("RankedWarsPage", {}), "ranked wars")}
          />
        </span>
      }
    >
      <div className="pc-head">
        {war.showChainWidget && <ChainWidget />}
        <QuickFilters page={page} />
      </div>
      <EnemyActivity />
      <LeftOut />
      {war.initialised && scroller ? (
        <WarRoster scroller={scroller} onAddFaction={() => open("add")} onShowAll={() => page.filter(war.showAll)} />
      ) : (
        <Loading />
      )}
      <WarSettingsSheet open={opened === "sheet"} onClose={close} />
      {opened === "add" && <AddFactionDialog byPlayer={byPlayer} setByPlayer={setByPlayer} onClose={close} />}
      {opened === "hidden" && <HiddenMembersDialog onClose={close} />}
    </PageFrame>
  );
});
export default WarPage;

/** A tap updates quickly, a long press fully; while that runs, a tap ends it. */
const UpdateButton = observer(({ page }: { page: WarPageState }) => {
  const { currentRun: running, isQuickRunning, stop } = the("WarController").updates;
  if (running) {
    return (
      <span className="k-counted">
        <IconButton path={mdiStop} label="Stop updating" caption="Stop" className="k-in-force" onTap={stop} />
        <span className="k-counter">
          {running.doneCount}/{running.totalCount}
        </span>
      </span>
    );
  }
  return (
    <IconButton
      path={mdiRefresh}
      label="Update"
      caption
      className={isQuickRunning ? "pc-busy" : ""}
      onTap={() => !isQuickRunning && unawaited(page.updateQuickly, "war roster")}
      onLongPress={() => unawaited(page.updateFully, "war roster")}
    />
  );
});

const Options = observer(({ page, open }: { page: WarPageState; open(what: Opened): void }) => {
  const { hiddenMembers, updates } = the("WarController");
  const actions: MenuAction[] = [
    manageSpiesAction,
    ...(updates.currentRun
      ? []
      : [{ path: mdiUpdate, label: "Full update", run: () => unawaited(page.updateFully, "war roster") }]),
    {
      path: mdiShareVariant,
      label: "Share stats",
      run: () => unawaited(the("Navigation").openDialog("ShareStatsDialog", {}), "share stats"),
    },
    ...(hiddenMembers.length > 0 ? [{ path: mdiUndo, label: "Hidden targets", run: () => open("hidden") }] : []),
    ...getReviveActions(null),
  ];
  return <MenuButton path={mdiCog} label="Options" caption actions={actions} />;
});

/** Whom the roster leaves out beside its filters. */
const LeftOut = observer(() => {
  const { factions, hiddenMembers } = the("WarController");
  const away = factions.filter(({ hidden }) => hidden).length;
  const hidden = hiddenMembers.length;
  return (
    <>
      {away > 0 && (
        <p className="pc-note k-orange">
          {formatCount(away, "faction")} {away === 1 ? "is" : "are"} filtered out
        </p>
      )}
      {hidden > 0 && (
        <p className="pc-note">
          {formatCount(hidden, "target")} {hidden === 1 ? "is" : "are"} hidden
        </p>
      )}
    </>
  );
});
