/*
 * Shows the loot page, or the reason why it can't show any loot times. One LootPageState holds the
 * data: timers, pull-to-refresh, retries and the "try again" button call its load methods, and the
 * observer components render from what it stores. Until the first bosses arrive, the page shows a
 * loading or error message. After that the list stays, and a failed reload only adds a notice
 * above it. The toolbar changes the user's settings, while the filter and the attack order are
 * applied in the state's getters.
 */
import "./loot.css";
import { mdiAlarm, mdiClockOutline, mdiFilterVariant, mdiKnifeMilitary } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useEffect, useMemo, useState } from "react";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { analytics } from "../../services/analytics.ts";
import { taskTicker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { CardGrid } from "../../widgets/common/card_grid.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { PullToRefreshListener } from "../../widgets/common/pull_to_refresh.tsx";
import {
  EmptyMessage,
  ErrorMessage,
  LoadingMessage,
  StaleNotice,
  TryAgainButton,
} from "../../widgets/common/status_messages.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import { useIsPageVisible } from "../../widgets/common/use_is_page_visible.ts";
import { useRetryEvery30Seconds } from "../../widgets/common/use_retries.ts";
import { BossCard } from "./boss_card.tsx";
import { LootFilterDialog } from "./loot_filter_dialog.tsx";
import { hasRangersAttackStarted, LootPageState } from "./loot_page_state.ts";
import { LootRangersCard } from "./loot_rangers_card.tsx";

/** How often the bosses are reloaded, in seconds. Their times change whenever somebody defeats one. */
const bossRefreshSeconds = 300;

interface PageStateProps {
  pageState: LootPageState;
}

/** Lists the bosses (NPCs) that players attack for loot, or says why their loot times are unknown. */
export default function LootPage() {
  const { hasCloud, hasCloudDatabase } = platform().config;
  // Everything with state and timers sits in a component of its own, so without a database no
  // LootPageState is created and no load starts.
  if (hasCloudDatabase) return <LootPageWithDatabase />;
  const reason = hasCloud
    ? 'Loot times come from a database, but "cloud" in the configuration file has no "databaseUrl".'
    : "Loot times need a server that this app doesn't have.";
  return (
    <PageFrame title="Loot">
      <EmptyMessage icon={mdiKnifeMilitary} text={reason} />
    </PageFrame>
  );
}

const LootPageWithDatabase = observer(() => {
  // The initializer function keeps one state for as long as the page is mounted. A plain `new
  // LootPageState()` as argument would construct another one on every render.
  const [pageState] = useState(() => new LootPageState());
  // Kept in state instead of a plain ref, because the page must render again once the element
  // exists: the list and the pull-to-refresh listener need it and are left out while it is null.
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  // Wraps the element in the shape of a ref. The memo keeps the same object until the element
  // changes, so the listener doesn't get a new ref on every render.
  const scrollerRef = useMemo(() => ({ current: scroller }), [scroller]);
  const isVisible = useIsPageVisible();
  // A change of player reruns the effect below, which loads that player's reminders and restarts
  // the timers.
  const { playerId } = the("UserController");
  // biome-ignore lint/correctness/useExhaustiveDependencies: each player has reminders of their own
  useEffect(() => {
    // Nothing is loaded or timed while the page is hidden. The cleanup of the previous run has
    // already stopped the timers by then.
    if (!isVisible) return;
    analytics.logScreenView("loot");
    unawaited(pageState.loadRemindersAndStaleData, "loot");
    // The check every second is cheap: refreshScheduleIfDue returns at once while an attack is
    // ahead or the last request is less than 60 seconds old. The methods can be passed without a
    // wrapper because LootPageState binds them to itself.
    const stopTimers = [
      taskTicker.runEverySeconds(1, pageState.refreshScheduleIfDue),
      taskTicker.runEverySeconds(bossRefreshSeconds, pageState.load),
    ];
    // Runs when the page is hidden, the player changes or the page is closed. Without it, each
    // return to the page would add another pair of timers.
    return () => {
      for (const stop of stopTimers) stop();
    };
  }, [isVisible, pageState, playerId]);
  // isLoaded stays true after the first success, because the stored bosses are never reset to
  // null. A loadError can therefore occur together with a usable list, and only the combination of
  // both values tells which view to show.
  const { isLoaded, loadError, shownRangersSchedule } = pageState;
  // Retries only while no boss is loaded. If a single boss failed, the next regular refresh is soon enough.
  useRetryEvery30Seconds(isVisible && !isLoaded && loadError !== null, pageState.load);
  // The card of the Loot Rangers doesn't wait for isLoaded. The state marks the schedule as active
  // before it fetches the bosses one by one, so the card can appear above the loading message.
  return (
    <PageFrame
      title="Loot"
      scrollRef={setScroller}
      fixedContent={isLoaded && loadError && <StaleNotice text={`The times may be older: ${loadError}`} />}
      appBarButtons={isLoaded && <LootPageActions pageState={pageState} />}
    >
      {isLoaded && scroller && (
        <PullToRefreshListener scrollerRef={scrollerRef} startRefresh={() => unawaited(pageState.load, "loot")} />
      )}
      {shownRangersSchedule && (
        <div className="lt-top">
          <LootRangersCard schedule={shownRangersSchedule} pageState={pageState} />
        </div>
      )}
      {isLoaded ? (
        scroller && <BossList pageState={pageState} scroller={scroller} />
      ) : loadError ? (
        <LoadErrorMessage pageState={pageState} />
      ) : (
        <LoadingMessage />
      )}
    </PageFrame>
  );
});

const LootPageActions = observer(({ pageState }: PageStateProps) => {
  const settings = the("SettingsProvider");
  const [isFiltering, setIsFiltering] = useState(false);
  const showsCountdowns = settings.lootTimerType === "timer";
  // shownBosses is a filtered copy of bosses, so a shorter list means that some are hidden. With 6
  // bosses and 2 of them filtered out, 4 < 6 colors the filter button.
  const areBossesHidden = pageState.shownBosses.length < pageState.bosses.length;
  return (
    <>
      <IconButton
        icon={mdiFilterVariant}
        label="Filter out NPCs"
        captionIfRoom="Filter"
        color={areBossesHidden ? "var(--mui-fill-caution)" : undefined}
        onTap={() => setIsFiltering(true)}
      />
      <IconButton
        icon={mdiClockOutline}
        label={showsCountdowns ? "Show clock times" : "Show countdowns"}
        captionIfRoom={showsCountdowns ? "Times" : "Countdowns"}
        onTap={() => {
          // CountdownOrClockTime and the note for an attack read the same setting, so this one
          // switch applies to the list and to the card above it.
          settings.lootTimerType = showsCountdowns ? "dateTime" : "timer";
        }}
      />
      <IconButton
        icon={mdiAlarm}
        label="Loot alerts"
        captionIfRoom="Alerts"
        onTap={() => {
          const pageProps = { isRangersScheduleOnLootPage: pageState.shownRangersSchedule !== null };
          unawaited(the("Navigation").openPage("LootNotificationsAndroid", pageProps), "loot options");
        }}
      />
      {isFiltering && <LootFilterDialog bosses={pageState.bosses} onClose={() => setIsFiltering(false)} />}
    </>
  );
});

const BossList = observer(({ pageState, scroller }: PageStateProps & { scroller: HTMLElement }) => {
  const { shownRangersSchedule, bosses, shownBosses, reminders } = pageState;
  // A scheduled time of 0 means that no next attack is set, unless one has begun early. The listed
  // order is then that of the last attack, and the note says "previous". With a time above 0, or
  // during an early attack, the word is left out.
  const isPreviousAttackOrder = useClockValue(
    (now) =>
      shownRangersSchedule !== null &&
      shownRangersSchedule.scheduledAttackAtMs === 0 &&
      !hasRangersAttackStarted(shownRangersSchedule, now),
  );
  return (
    <>
      {shownBosses.length < bosses.length && <p className="lt-note k-orange">Some NPCs are filtered out</p>}
      {shownRangersSchedule && (
        <p className="lt-note k-quiet">
          NPCs sorted by {isPreviousAttackOrder && "previous "}Loot Rangers' attack order
        </p>
      )}
      <CardGrid scroller={scroller} items={shownBosses} getId={({ id }) => id}>
        {(boss) => <BossCard boss={boss} allLootReminders={reminders} />}
      </CardGrid>
    </>
  );
});

/**
 * Shown only while no boss has been loaded. A new load doesn't clear loadError when it starts, so
 * the message stays until a load succeeds or fails with another text.
 */
const LoadErrorMessage = observer(({ pageState }: PageStateProps) => (
  <ErrorMessage title="There was an error contacting the database, please try again later!">
    <p>If this problem reoccurs, please let us know!</p>
    <p className="k-t12 k-quiet">{pageState.loadError}</p>
    <TryAgainButton sendRequest={pageState.load} requestLogName="loot" />
  </ErrorMessage>
));
