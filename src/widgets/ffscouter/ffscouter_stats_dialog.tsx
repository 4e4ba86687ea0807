/*
 * Shows one of five views, chosen by the load state that an FFScouterStatsState holds for the
 * player. The state object is created once per mounted view and handed to the consent and error
 * views, whose buttons call its methods. The observer around the switch then renders again when
 * the state changes, so the buttons don't pass any result back themselves. Only the view with the
 * stats gets plain data instead of the state object.
 */
import { mdiAccountPlusOutline, mdiCogOutline, mdiInformationOutline, mdiShieldOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import {
  type FFScouterDistribution,
  type FFScouterPlayerStats,
  hasDistributionValues,
} from "../../models/ffscouter/player_stats.ts";
import { ffScouterErrorCodeByName } from "../../providers/ffscouter/ffscouter_comm.ts";
import { TimeFormatter } from "../../services/time_formatter.ts";
import { clock } from "../../utils/clock.ts";
import { formatBigNumbers } from "../../utils/numbers.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FillBar } from "../common/fill_bar.tsx";
import { Icon } from "../common/icon.tsx";
import { LoadingMessage } from "../common/status_messages.tsx";
import "./ffscouter.css";
import { FFScouterStatsState } from "./ffscouter_stats_state.ts";

interface Props {
  /**
   * The player's id is also the React key of the view below, so another player gets a fresh state
   * object instead of the previous player's stats.
   */
  payload: { playerId: number };
  /** Called after the user has disabled FFScouter in this tab. */
  onDisable(): void;
}

/**
 * Content of the FFScouter tab in the stats dialog: FFScouter's estimate of how strong a player is, or a request for
 * the user's consent.
 */
export const FFScouterStatsDialog = ({ payload: { playerId }, onDisable }: Props) => (
  <section className="k-score">
    <h2>FFSCOUTER</h2>
    <StatsOrLoadStateView key={playerId} playerId={playerId} onDisable={onDisable} />
  </section>
);

const StatsOrLoadStateView = observer(({ playerId, onDisable }: { playerId: number; onDisable(): void }) => {
  // The initialiser runs on the first render only, and later values of playerId are not read here.
  // Without the key set by the parent, the view would stay with the first player.
  const [state] = useState(() => new FFScouterStatsState(playerId));
  const { statsOrLoadState } = state;
  // Each case narrows the type, which is why message, code and stats can be read only in their own
  // branches.
  switch (statsOrLoadState.is) {
    case "loading":
      return <LoadingMessage text="Fetching from FFScouter" />;
    case "closed":
      return <p className="k-quiet">FFScouter is switched off at the moment. Please try again later.</p>;
    case "consent":
      return <ConsentRequest state={state} onDisable={onDisable} />;
    case "error":
      return <RequestErrorMessage state={state} message={statsOrLoadState.message} code={statsOrLoadState.code} />;
    case "stats":
      return <BattleScoreAndStatDistribution stats={statsOrLoadState.stats} />;
  }
});

/**
 * The first button opens the information through the state object and reloads the stats as part of
 * the same call. The second one leaves the tab's fate to the parent.
 */
const ConsentRequest = ({ state, onDisable }: { state: FFScouterStatsState; onDisable(): void }) => (
  <div className="k-none">
    <Icon path={mdiShieldOutline} size="xl" />
    <b>FFScouter requires your consent before use</b>
    <p>Please review the terms, data policy and conditions before enabling</p>
    <div className="k-line">
      <Button
        variant="contained"
        startIcon={<Icon path={mdiInformationOutline} />}
        onClick={() => unawaited(state.openInfoAndReloadStats({}), "FFScouter")}
      >
        Review & Enable
      </Button>
      <Button
        onClick={() => {
          // FFScouter is disabled before the parent hears of it, because onDisable promises that
          // this has already happened.
          state.disableFFScouter();
          onDisable();
        }}
      >
        Disable
      </Button>
    </div>
  </div>
);

/**
 * The code decides which way out is offered. Null offers a plain retry, the code for an
 * unregistered key offers registration, and any other code leads to the setup with advice about
 * the key.
 */
const RequestErrorMessage = ({
  state,
  message,
  code,
}: {
  state: FFScouterStatsState;
  message: string;
  code: number | null;
}) => {
  const isKeyUnregistered = code === ffScouterErrorCodeByName.keyNotRegistered;
  // Shared by both setup buttons. The flag goes along so that the state object can tell a missing
  // registration from another problem with the key.
  const openSetup = () =>
    unawaited(state.openInfoAndReloadStats({ openKeySetup: true, isKeyUnregistered }), "FFScouter");
  return (
    <div className="k-none">
      <b className="k-red" role="alert">
        {message}
      </b>
      {code === null ? (
        <Button variant="outlined" onClick={() => unawaited(state.fetchStats(), "battle score")}>
          Try again
        </Button>
      ) : isKeyUnregistered ? (
        <>
          <p>Your API key is not registered with FFScouter. You can register it directly from Zendra Kuvo.</p>
          <Button variant="contained" startIcon={<Icon path={mdiAccountPlusOutline} />} onClick={openSetup}>
            Register Key
          </Button>
        </>
      ) : (
        <>
          <p>Make sure you have registered your key with FFScouter.</p>
          <p>
            If you have, make sure you are using the correct key or that an alternative key has been provided in Zendra
            Kuvo Settings.
          </p>
          <Button variant="outlined" startIcon={<Icon path={mdiCogOutline} />} onClick={openSetup}>
            Open FFScouter Setup
          </Button>
        </>
      )}
    </div>
  );
};

const daySeconds = 86_400;

/**
 * Each part depends on its own field, so a player with an estimate but no date or distribution
 * still gets a score. The ready-made text for the score wins. If it is null or empty, the number
 * is formatted instead, and "N/A" appears only when that is null too. An estimate of 0 is still a
 * number and is shown as one.
 */
function BattleScoreAndStatDistribution({ stats }: { stats: FFScouterPlayerStats }) {
  const { bsEstimate, bsEstimateHuman, fairFight, lastUpdated, distribution } = stats;
  // Converts seconds to milliseconds for Date. This is null exactly when lastUpdated is null,
  // which is what the non-null assertion in the markup below relies on. The age there counts whole
  // days: 200,000 seconds are 2.3 days and show as 2.
  const updatedAt = lastUpdated === null ? null : new Date(lastUpdated * 1000);
  return (
    <>
      <h3>BATTLE SCORE ESTIMATE</h3>
      <div>
        <b className="k-big">{bsEstimateHuman || (bsEstimate === null ? "N/A" : formatBigNumbers(bsEstimate))}</b>
        {fairFight !== null && (
          <p>
            Fair Fight: <b>{fairFight.toFixed(2)}</b>
          </p>
        )}
      </div>
      {updatedAt && (
        <>
          <h3>Last updated</h3>
          <div className="k-quiet">
            <b>
              {new TimeFormatter(updatedAt, "h24", "localTime").formatDayMonth} {updatedAt.getFullYear()}
            </b>
            <p className="k-t12">{Math.trunc((clock.getEpochSeconds() - lastUpdated!) / daySeconds)} days ago</p>
          </div>
        </>
      )}
      {distribution && hasDistributionValues(distribution) && <StatDistribution distribution={distribution} />}
    </>
  );
}

/**
 * The keys must be in lower case, because the lookup lowers the name first. Both spellings of
 * defense lead to the same label.
 */
const statLabels = new Map([
  ["strength", "Strength"],
  ["speed", "Speed"],
  ["defense", "Defense"],
  ["defence", "Defense"],
  ["dexterity", "Dexterity"],
]);
/**
 * A stat that isn't in the map keeps its name with a capital first letter, so "luck" becomes
 * "Luck". "DEFENCE" is found in the map and becomes "Defense".
 */
const getStatLabel = (stat: string) =>
  statLabels.get(stat.toLowerCase()) ?? stat.charAt(0).toUpperCase() + stat.slice(1);

function StatDistribution({
  distribution: { distributionHuman, statsPercentage },
}: {
  distribution: FFScouterDistribution;
}) {
  // Sorts a copy, since sort works in place and would otherwise reorder the data in the stats
  // object. The largest share comes first: 20, 50 and 30 become 50, 30 and 20. Without percentages
  // the list is empty, and only the text above it can appear. Shares are percentages, so the bar
  // divides them by 100.
  const statShares = [...(statsPercentage ?? [])].sort(([, one], [, other]) => other - one);
  return (
    <>
      <h3>STAT DISTRIBUTION</h3>
      <div>
        {distributionHuman && <b>{distributionHuman}</b>}
        {statShares.map(([stat, share]) => (
          <div key={stat} className="k-share">
            <b>{getStatLabel(stat)}</b>
            <span className="k-quiet">{share}%</span>
            <FillBar
              size="thin"
              fraction={share / 100}
              color="var(--mui-palette-primary-main)"
              accessibleName={getStatLabel(stat)}
            />
          </div>
        ))}
      </div>
    </>
  );
}
