/*
 * Renders one attack as a three-row card: the opponent with level or outcome, the time with the
 * respect gained, and the last results with the fair fight value. Two flags decide most of what is
 * shown: attackInitiated tells whether the user was the attacker, and attackWon is read as the
 * attacker's success, whoever that was. An opponent without a name is shown as anonymous and gets
 * neither a profile link nor a target button.
 */
import { mdiEyeOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { Attack } from "../../models/chaining/attack_model.ts";
import type { TimeFormatSetting } from "../../models/clock_settings.ts";
import { getGameUrl, openLink } from "../../services/open_link.ts";
import { formatClockTime, getTimeParts } from "../../services/time_formatter.ts";
import { msToClampedDate } from "../../utils/days.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { useLongPress } from "../../widgets/common/use_long_press.ts";
import { CardRow, PlayerCard } from "../../widgets/player_card/player_card.tsx";
import { FactionIconWithToast, FairFightValue } from "../../widgets/player_card/player_card_elements.tsx";
import { ToggleTargetButton } from "../../widgets/player_card/toggle_target_button.tsx";

/** Maximum number of results against the same opponent that are shown as dots. The first, larger dot is the latest. */
const maxAttackResultDots = 10;

/** Formats an attack's time as "05 March 14:07", in the local time zone. */
function formatAttackTime(seconds: number, timeFormat: TimeFormatSetting): string {
  // The attack's time is in seconds, whereas JavaScript dates count milliseconds.
  const attackTime = msToClampedDate(seconds * 1000);
  // The day is taken in the device's time zone, as is the clock time below. Both must use the same
  // zone, or an attack near midnight would be shown with the wrong day.
  const dayText = attackTime.toLocaleDateString("en-GB", { day: "2-digit", month: "long" });
  return `${dayText} ${formatClockTime(getTimeParts(attackTime, "localTime"), timeFormat)}`;
}

/** Card of a recent opponent, with the latest attack and earlier results. */
export const AttackCard = observer(({ attack }: { attack: Attack }) => {
  const { targetName, targetId, attackInitiated, attackWon, seriesResults } = attack;
  // An attack without modifiers counts as 1. Whole numbers are shown with one decimal, so 1
  // becomes "1.0" and 3 becomes "3.0", while 2.75 stays as it is.
  const fairFight = attack.modifiers?.fairFight ?? 1;
  // The opponent is the other side of the fight: the defender if the user attacked, otherwise the
  // attacker. The attacker's faction id is converted so that both branches give a number.
  const opponentFaction = attackInitiated
    ? { factionId: attack.defenderFaction, factionName: attack.defenderFactionname }
    : { factionId: Number(attack.attackerFaction), factionName: attack.attackerFactionname };
  return (
    <PlayerCard name={targetName || "anonymous"}>
      <CardRow position="first">
        {targetName ? (
          <ProfileButton name={targetName} id={targetId} />
        ) : (
          <i className="pc-name t-anonymous">anonymous</i>
        )}
        <span className="pc-end pc-tight">
          <LevelOrOutcome attack={attack} />
          {opponentFaction.factionName && (
            <FactionIconWithToast playerName={targetName} faction={{ ...opponentFaction, position: null }} />
          )}
          {targetName && <ToggleTargetButton name={targetName} id={targetId} />}
        </span>
      </CardRow>
      <CardRow>
        <span className="k-quiet">
          {attack.timestampEnded !== null &&
            formatAttackTime(attack.timestampEnded, the("SettingsProvider").currentTimeFormat)}
        </span>
        <span className="pc-end">Respect: {renderRespect(attack)}</span>
      </CardRow>
      <CardRow position="last">
        Last results:
        <span className="t-dots" role="img" aria-label={seriesResults.map((won) => (won ? "won" : "lost")).join(", ")}>
          {seriesResults.slice(0, maxAttackResultDots).map((isWon, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the dots never change their order
            <i key={index} style={{ background: isWon ? "#4CAF50" : "#F44336" }} />
          ))}
        </span>
        <span className="pc-end">
          Fair Fight:{" "}
          <FairFightValue
            value={fairFight}
            text={Number.isInteger(fairFight) ? fairFight.toFixed(1) : String(fairFight)}
          />
        </span>
      </CardRow>
    </PlayerCard>
  );

  // Gives the gain in bold with two decimals after a won attack, so 3.456 becomes "3.46". A lost
  // fight on either side gives a red 0.
  function renderRespect({ respectGain }: Attack) {
    // A successful defence brings no respect but isn't a defeat, so its 0 stays plain.
    if (!attackWon && !attackInitiated) return "0";
    return attackInitiated && attackWon ? <b>{Number(respectGain).toFixed(2)}</b> : <b className="k-red">0</b>;
  }
});

/** Shows the opponent's level after the user has attacked and won; otherwise "[defended]" or "[lost]". */
function LevelOrOutcome({ attack: { attackInitiated, attackWon, targetLevel } }: { attack: Attack }) {
  // A level of 0 or below is treated as unknown and shown as a question mark.
  if (attackInitiated && attackWon)
    return <span className="pc-level">Level {targetLevel > 0 ? targetLevel : "?"}</span>;
  // The user was attacked and the attacker didn't win.
  if (!attackInitiated && !attackWon) return <span className="pc-level">[defended]</span>;
  // Two cases remain: the user's own attack failed, or someone else's attack on the user
  // succeeded.
  return <span className="pc-level k-red">[lost]</span>;
}

/**
 * A tap opens the profile in the default way, and a long press passes "long" to openLink for the
 * same address.
 */
function ProfileButton({ name, id }: { name: string; id: string }) {
  const url = getGameUrl(`profiles.php?XID=${id}`);
  const longPressHandlers = useLongPress(() => openLink(url, "long"));
  return (
    <button type="button" className="k-tap pc-name" onClick={() => openLink(url)} {...longPressHandlers}>
      <Icon path={mdiEyeOutline} accessibleName="Profile of" />
      <span className="k-cut">{name}</span>
      <span className="k-quiet k-t12 t-id">[{id}]</span>
    </button>
  );
}
