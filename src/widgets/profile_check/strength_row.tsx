/*
 * Lays out the first row of the card: the strength on the left, then flight, last action, stats
 * button and list button. The strength comes from the best source that `getPlayerStrength` picks.
 * If that is a spy, the single stats replace the overall text and the training comparison. For the
 * game's own characters only a label and the list button remain.
 */
import { observer } from "mobx-react-lite";
import { find } from "../../config/registry.ts";
import { battleStatNames, type Spy } from "../../providers/spies/spy.ts";
import type { ProfileWithSummary } from "../../providers/strength/profile_cache.ts";
import { getPlayerStrength } from "../../providers/strength/strength.ts";
import { getStatTone } from "../../services/strength_tone.ts";
import { UserHelper } from "../../services/user_helper.ts";
import { formatBigNumbers } from "../../utils/numbers.ts";
import { FFScouterFlightInfo } from "../ffscouter/ffscouter_flight_info.tsx";
import { LastActionAgeAndStatus } from "../player_card/player_card_elements.tsx";
import { ProfileCheckAddButton } from "../player_lists/profile_check_add_button.tsx";
import { SpiesSourceIcon } from "../spies/spies_source.tsx";
import { OverallStrengthText, StatsDialogButton } from "../stats/stats_line.tsx";
import { AbbreviatedTrainingComparison } from "../stats/training_comparison_line.tsx";

/** Player ids of the game's non-player characters. */
const npcIds = [4, 10, 15, 17, 19, 20];

/** Shows how strong a player is and whether they are online, with a button for the user's lists. */
export const StrengthAndOnlineStatusRow = observer(
  ({ playerData: { profile, summary } }: { playerData: ProfileWithSummary }) => {
    const { playerId, name: playerName, factionId, lastActionStatus: status, lastActionRelative: relative } = profile;
    const strength = getPlayerStrength({ playerId, playerName, estimate: summary.estimate });
    // Looked up only if the strength is based on a spy. If nothing is found, the row falls back to
    // the overall strength.
    const spy = strength.source === "spy" ? find("SpiesController")?.findSpy(String(playerId), playerName) : undefined;
    // A spy takes precedence over the id list: player 4 shows as "NPC!" without one, but with the
    // spied stats and the full row otherwise.
    const isNpc = npcIds.includes(playerId) && !spy;
    return (
      <div className="ck-first">
        <span className="ck-strength">
          {isNpc ? "NPC!" : spy ? <SpiedStatsText spy={spy} /> : <OverallStrengthText strength={strength} />}
          {!isNpc && !spy && summary.trainingComparison && (
            <AbbreviatedTrainingComparison training={summary.trainingComparison} />
          )}
        </span>
        {!isNpc && (
          <>
            <FFScouterFlightInfo
              playerId={playerId}
              status={{ state: profile.statusState, description: profile.statusDescription }}
            />
            <LastActionAgeAndStatus isBrief lastAction={{ status, relative, timestamp: null }} />
            <StatsDialogButton
              playerId={playerId}
              playerName={playerName}
              profileSummary={summary}
              tone={strength.tone}
            />
          </>
        )}
        <span data-tour="player-lists">
          <ProfileCheckAddButton playerId={playerId} playerName={playerName} factionId={factionId} />
        </span>
      </div>
    );
  },
);

/**
 * Needs a key for each name in `battleStatNames`, as the spied stats are labelled from here.
 */
const statAbbreviations = { strength: "STR", speed: "SPD", defense: "DEF", dexterity: "DEX" } as const;

/** Shows each spied stat, coloured by how it compares with the user's own. */
function SpiedStatsText({ spy }: { spy: Spy }) {
  return (
    <>
      <SpiesSourceIcon source={spy.source} size="s" />
      {battleStatNames.map((stat) => {
        // -1 marks a stat that the spy doesn't know. It is shown as "?", for example "SPD ?", and
        // isn't compared, since it would otherwise pass for a very low value. A stat of 0 is a
        // real value and gets a colour.
        const { value } = spy[stat];
        return (
          <span key={stat}>
            {statAbbreviations[stat]}{" "}
            {value === -1 ? (
              "?"
            ) : (
              <b className={`k-${getStatTone(value, UserHelper[stat])} k-keeps-color`}>{formatBigNumbers(value)}</b>
            )}
          </span>
        );
      })}
    </>
  );
}
