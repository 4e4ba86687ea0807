import "./loot.css";
import { mdiAlarm, mdiClockOutline, mdiFilterVariant } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useEffect, useMemo, useState } from "react";
import { the } from "../../config/registry.ts";
import { analytics } from "../../services/analytics.ts";
import { ticker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { CardGrid } from "../../widgets/common/card_grid.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { PullToRefresh } from "../../widgets/common/pull_to_refresh.tsx";
import { ErrorMessage, Loading, StaleNotice, TryAgainButton } from "../../widgets/common/states.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import { useIsPageVisible } from "../../widgets/common/use_is_page_visible.ts";
import { useRetries } from "../../widgets/common/use_retries.ts";
import { LootFilterDialog } from "./loot_filter_dialog.tsx";
import { isUnderWay, LootPageState } from "./loot_page_state.ts";
import { LootRangersCard } from "./loot_rangers_card.tsx";
import { NpcCard } from "./npc_card.tsx";

/** Anybody may beat a boss at any time. */
const refreshSeconds = 300;

interface Props {
  state: LootPageState;
}

/** When a boss can be attacked for the best loot. */
const LootPage = observer(() => {
  const [state] = useState(() => new LootPageState());
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const pulled = useMemo(() => ({ current: scroller }), [scroller]);
  const isSeen = useIsPageVisible("loot");
  const { playerId } = the("UserController");
  // biome-ignore lint/correctness/useExhaustiveDependencies: each player has reminders of their own
  useEffect(() => {
    if (!isSeen) return;
    analytics.screen("loot");
    unawaited(state.open, "loot");
    const stops = [ticker.every(1, state.follow), ticker.every(refreshSeconds, state.load)];
    return () => {
      for (const stop of stops) stop();
    };
  }, [isSeen, state, playerId]);
  const { isLoaded, fault, plan } = state;
  // Beside others, a boss of whom the game never tells waits for the next refresh.
  useRetries(isSeen && !isLoaded && fault !== null && fault !== "off", state.load);
  return (
    <PageFrame
      title="Loot"
      scrollRef={setScroller}
      fixedContent={isLoaded && fault && <StaleNotice text={`The times may be older: ${fault}`} />}
      actions={isLoaded && <Actions state={state} />}
    >
      {isLoaded && scroller && <PullToRefresh scroller={pulled} onRefresh={() => unawaited(state.load, "loot")} />}
      {plan && (
        <div className="lt-top">
          <LootRangersCard plan={plan} state={state} />
        </div>
      )}
      {isLoaded ? (
        scroller && <Bosses state={state} scroller={scroller} />
      ) : fault ? (
        <Fault state={state} />
      ) : (
        <Loading />
      )}
    </PageFrame>
  );
});
export default LootPage;

const Actions = observer(({ state }: Props) => {
  const settings = the("SettingsProvider");
  const [isFiltering, setIsFiltering] = useState(false);
  const counts = settings.lootTimerType === "timer";
  const hidesSome = state.shown.length < state.bosses.length;
  return (
    <>
      <IconButton
        path={mdiFilterVariant}
        label="Filter out NPCs"
        caption="Filter"
        color={hidesSome ? "var(--mui-fill-caution)" : undefined}
        onTap={() => setIsFiltering(true)}
      />
      <IconButton
        path={mdiClockOutline}
        label={counts ? "Show clock times" : "Show countdowns"}
        caption={counts ? "Times" : "Countdowns"}
        onTap={() => {
          settings.lootTimerType = counts ? "dateTime" : "timer";
        }}
      />
      <IconButton
        path={mdiAlarm}
        label="Loot alerts"
        caption="Alerts"
        onTap={() => {
          const given = { hasSchedule: state.plan !== null };
          unawaited(the("Navigation").open("LootNotificationsAndroid", given), "loot options");
        }}
      />
      {isFiltering && <LootFilterDialog bosses={state.bosses} onClose={() => setIsFiltering(false)} />}
    </>
  );
});

const Bosses = observer(({ state, scroller }: Props & { scroller: HTMLElement }) => {
  const { plan, bosses, shown, reminders } = state;
  const isPrevious = useClockValue((now) => plan !== null && plan.next === 0 && !isUnderWay(plan, now));
  return (
    <>
      {shown.length < bosses.length && <p className="lt-note k-orange">Some NPCs are filtered out</p>}
      {plan && <p className="lt-note k-quiet">NPCs sorted by {isPrevious && "previous "}Loot Rangers' attack order</p>}
      <CardGrid scroller={scroller} items={shown} idOf={({ id }) => id}>
        {(boss) => <NpcCard boss={boss} reminders={reminders} />}
      </CardGrid>
    </>
  );
});

const Fault = observer(({ state }: Props) =>
  state.fault === "off" ? (
    <ErrorMessage title="Loot times come from the cloud, which is switched off." />
  ) : (
    <ErrorMessage title="There was an error contacting the database, please try again later!">
      <p>If this problem reoccurs, please let us know!</p>
      <p className="k-t12 k-quiet">{state.fault}</p>
      <TryAgainButton run={state.load} requestName="loot" />
    </ErrorMessage>
  ),
);
