/*
 * Renders one retaliation target as a player card with an attack button, strength and life
 * details, and a countdown to the end of the chance to retaliate. The details may still be null,
 * in which case the card shows what the Retal itself offers and falls back to defaults for the
 * rest. Tapping the attack button reads the currently open targets from RetalsController and hands
 * this player and those after it to startAttackSeries. The countdown is a component of its own, so
 * its ticking doesn't render the whole card again.
 */
import { mdiTimerSand } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { defaultRespectAndLatestResult } from "../../models/chaining/fight_results.ts";
import { OtherProfileKuvo } from "../../models/profile/other_profile_kuvo.ts";
import { startAttackSeries } from "../../providers/chain/attack_series.ts";
import type { Retal } from "../../providers/retals/retals_controller.ts";
import { getExactOrEstimatedFairFight } from "../../providers/strength/strength.ts";
import { getHospitalOrJailEndSeconds } from "../../providers/war/release_reminders.ts";
import { clock } from "../../utils/clock.ts";
import { padToTwoDigits } from "../../utils/numbers.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import { LifeOrReleaseTimeBar } from "../../widgets/player_card/life_bar.tsx";
import { AbroadOrFlyingMark } from "../../widgets/player_card/location_mark.tsx";
import { isPanicTarget } from "../../widgets/player_card/panic_target_actions.ts";
import { CardRow, PlayerCard } from "../../widgets/player_card/player_card.tsx";
import {
  AttackPlayerButton,
  FactionNameWithToast,
  LastActionAgeAndStatus,
  LastRespectGainAndFairFight,
} from "../../widgets/player_card/player_card_elements.tsx";
import { ToggleTargetButton } from "../../widgets/player_card/toggle_target_button.tsx";
import { StatsLine } from "../../widgets/stats/stats_line.tsx";

/** Starts an attack series with this player and the retaliation targets below in the list. */
function startAttackSeriesFrom(retal: Retal, tapKind: "chainShort" | "chainLong") {
  // Read at the moment of the tap, not when the card was rendered, so targets that have expired
  // since then are left out of the series.
  const openRetals = the("RetalsController").getOpenRetalsAt(clock.now());
  // With players 7, 8 and 9 open and 8 tapped, the index is 1 and the series is 8, 9. A missing
  // player gives -1, which must not reach slice: slice(-1) would start at the last target in the
  // list, a different player from the one tapped.
  const startIndex = openRetals.findIndex(({ playerId }) => playerId === retal.playerId);
  // Attacks only this player if the target has expired at the moment of the tap.
  return startAttackSeries(startIndex === -1 ? [retal] : openRetals.slice(startIndex), { tapKind, warMembers: true });
}

/** Card of a retaliation target, with the time left for the attack. */
export const RetalCard = observer(({ retal }: { retal: Retal }) => {
  const { playerId, name, expiresAtSeconds, playerDetails } = retal;
  // The empty object lets the destructuring work while playerDetails is null; profile is then
  // undefined, and the faction and level are left out.
  const { profile } = playerDetails ?? {};
  const fightResults = playerDetails?.expectedRespectAndLatestResult ?? defaultRespectAndLatestResult;
  // Null without a profile. The release time then becomes 0, and the jailed and abroad flags are
  // both false.
  const playerStatus = profile ? OtherProfileKuvo.getStatus(profile) : null;
  const state = playerStatus?.state;
  return (
    <PlayerCard name={name} isPanicTarget={isPanicTarget(playerId)}>
      <CardRow position="first">
        <AttackPlayerButton
          name={name}
          playerState={state}
          onAttack={(tap) => unawaited(startAttackSeriesFrom(retal, tap), "attack")}
        />
        {profile?.factionName && (
          <FactionNameWithToast
            playerName={name}
            factionName={profile.factionName}
            position={profile.factionPosition}
          />
        )}
        <span className="pc-end pc-tight">
          <span className="pc-level">{profile && `L${profile.level}`}</span>
          <ToggleTargetButton name={name} id={String(playerId)} />
        </span>
      </CardRow>
      <CardRow>
        <LastRespectGainAndFairFight
          {...fightResults}
          fairFight={getExactOrEstimatedFairFight(playerId, fightResults.fairFight)}
        />
        <LifeOrReleaseTimeBar
          currentLife={profile?.lifeCurrent}
          maximumLife={profile?.lifeMaximum}
          releaseEpochSeconds={playerStatus ? getHospitalOrJailEndSeconds({ status: playerStatus }) : 0}
          isJailed={state === "Jail"}
          isAbroad={state === "Traveling" || state === "Abroad"}
        />
      </CardRow>
      <CardRow>
        <StatsLine player={{ playerId, playerName: name }} profileSummary={playerDetails?.profileSummary} />
        <span className="pc-end">
          <AbroadOrFlyingMark status={playerStatus} />
          <LastActionAgeAndStatus
            isBrief
            lastAction={profile ? OtherProfileKuvo.getLastActionWithNullTimestamp(profile) : null}
          />
        </span>
      </CardRow>
      <ExpiryCountdown expiresAtSeconds={expiresAtSeconds} />
    </PlayerCard>
  );
});

function ExpiryCountdown({ expiresAtSeconds }: { expiresAtSeconds: number }) {
  // Rounding the current time down to whole seconds keeps the value unchanged within a second, and
  // the lower bound of 0 stops the countdown from going negative after the expiry. With 61 seconds
  // left it shows 01:01 in green; at exactly 60 it's still green, and at 59 it shows 00:59 in
  // orange.
  const secondsLeft = useClockValue((now) => Math.max(0, expiresAtSeconds - Math.floor(now / 1000)));
  return (
    <p className={`r-expiry ${secondsLeft < 60 ? "k-orange" : "k-green"}`} role="timer">
      <Icon path={mdiTimerSand} size="s" />
      EXPIRES IN {padToTwoDigits(secondsLeft / 60)}:{padToTwoDigits(secondsLeft % 60)}
    </p>
  );
}
