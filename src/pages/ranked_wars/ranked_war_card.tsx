/*
 * Draws one ranked war as a card whose content depends on the status: an active war with a target
 * gets a progress bar, a finished one its end time and, if known, its winner. `RankedWarCard`
 * works out the scores and gives each side its lead, so `FactionSide` doesn't need the opponent's
 * data. Each side also has a button that adds the faction to the roster in `WarController` or
 * removes it, and the button's look follows that roster.
 */
import { mdiMinusCircleOutline, mdiPlusCircleOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import type { WarFaction } from "../../models/chaining/ranked_wars_model.ts";
import { createFormatterForGivenTime } from "../../providers/create_formatter_for_time.ts";
import { getWarProgressFraction, type WarStatus, type WarWithId } from "../../providers/war/ranked_wars_state.ts";
import { getGameUrl, openLink } from "../../services/open_link.ts";
import { clock } from "../../utils/clock.ts";
import { msToClampedDate } from "../../utils/days.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { formatInteger } from "../../utils/numbers.ts";
import { pauseAfterButtonChange } from "../../utils/pause.ts";
import { showToast } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FillBar } from "../../widgets/common/fill_bar.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { useLongPress } from "../../widgets/common/use_long_press.ts";
import { addFactionToWarAndGetToast } from "../../widgets/war/add_faction.ts";
import { removeFactionWithUndo } from "../../widgets/war/remove_faction.ts";

interface Props {
  war: WarWithId;
  status: WarStatus;
}

/** Card of a ranked war: scores, progress and links to both factions. */
export const RankedWarCard = observer(({ war: [id, rankedWar], status }: Props) => {
  const { factions, war } = rankedWar;
  // Missing factions give an empty list, and entries after the second are ignored. The card relies
  // on there being at most two, because `1 - index` then finds the opponent: scores of 1200 and
  // 900 give leads of 300 and -300.
  const factionEntries = [...(factions ?? [])].slice(0, 2);
  // The faction map has string keys, so numeric IDs are converted before the lookup, here and for
  // the winner.
  const isUserWar = factions?.has(String(the("UserController").factionId));
  const factionScores = factionEntries.map(([, { score }]) => score ?? 0);
  // Without a winner the lookup finds nothing, and the card leaves out the winner line.
  const winningFaction = factions?.get(String(war?.winner));
  return (
    <article className={`k-card rw-card ${isUserWar ? "rw-ours" : ""}`}>
      <p className="k-quiet">
        War #{id}, {status === "upcoming" ? "starts" : "started"} <WarDayAndTimeText epochSeconds={war?.start} />
      </p>
      <div className="rw-sides">
        {factionEntries.map(([factionId, warFaction], index) => (
          <FactionSide
            key={factionId}
            id={factionId}
            faction={warFaction}
            signedScoreLead={factionScores[index]! - (factionScores[1 - index] ?? 0)}
            isLeft={index === 0}
          />
        ))}
      </div>
      {status === "active" && Boolean(war?.target) && (
        <>
          <p>
            Progress: {formatInteger(Math.abs(factionScores[0]! - factionScores[1]!))}/{formatInteger(war!.target!)}
          </p>
          <FillBar
            className="rw-progress"
            fraction={getWarProgressFraction(rankedWar)}
            color="var(--mui-fill-okay)"
            accessibleName="Progress"
          >
            {(getWarProgressFraction(rankedWar) * 100).toFixed(0)}%
          </FillBar>
        </>
      )}
      {status === "finished" && (
        <>
          {winningFaction && (
            <p>
              Winner: <b>{HtmlParser.fix(winningFaction.name ?? "")}</b>
            </p>
          )}
          <p className="k-quiet">
            Finished <WarDayAndTimeText epochSeconds={war?.end} />
          </p>
        </>
      )}
    </article>
  );
});

/**
 * Six days in milliseconds. The comparison is strict and uses the absolute distance, so a war five
 * days ago or five days ahead gets a weekday, while one exactly six days away gets a date.
 */
const maxDistanceForWeekdayMs = 6 * 86_400_000;

/**
 * Shows a war's time with its weekday, or with its date if it is six days away or more, when a weekday would be
 * ambiguous.
 */
const WarDayAndTimeText = observer(({ epochSeconds }: { epochSeconds: number | null | undefined }) => {
  // War times are in seconds, dates in milliseconds. A missing time counts as 0, the start of
  // 1970, and so takes the date form.
  const warTime = msToClampedDate((epochSeconds ?? 0) * 1000);
  const { formatDayWeek, formatDayMonth, formatHour } = createFormatterForGivenTime(warTime);
  const isWithinSixDays = Math.abs(warTime.getTime() - clock.now()) < maxDistanceForWeekdayMs;
  return `${isWithinSixDays ? formatDayWeek : `on ${formatDayMonth}`} @ ${formatHour}`;
});

interface FactionSideProps {
  id: string;
  faction: WarFaction;
  /** This faction's score minus the opponent's. */
  signedScoreLead: number;
  isLeft: boolean;
}

/**
 * One faction's half of the card. A short tap and a long press open the same profile page and
 * differ in the tap kind handed to `openLink`. An equal score gets no colour.
 */
const FactionSide = observer(({ id, faction, signedScoreLead, isLeft }: FactionSideProps) => {
  const name = HtmlParser.fix(faction.name ?? "");
  const openFactionPage = (tap: "short" | "long") => openLink(getGameUrl(`factions.php?step=profile&ID=${id}`), tap);
  const longPressHandlers = useLongPress(() => openFactionPage("long"));
  const leadColorClass = signedScoreLead > 0 ? "k-green" : signedScoreLead < 0 ? "k-red" : "";
  // Created once and placed before or after the faction's text, so that the two buttons sit at the
  // outer ends of the card.
  const toggleButton = <AddOrRemoveEnemyFactionButton id={id} name={name} />;
  return (
    <>
      {isLeft && toggleButton}
      <button type="button" className="k-tap" onClick={() => openFactionPage("short")} {...longPressHandlers}>
        <b>{name}</b>
        Score: <span className={leadColorClass}>{formatInteger(faction.score ?? 0)}</span>
        <br />
        Chain: {formatInteger(faction.chain ?? 0)}
      </button>
      {!isLeft && toggleButton}
    </>
  );
});

/** Adds the faction to the enemy factions on the user's War page, or removes it from them. */
const AddOrRemoveEnemyFactionButton = observer(({ id, name }: { id: string; name: string }) => {
  // `id` is a string key from the war's data, whereas roster IDs are numbers; without the
  // conversion the strict comparison would never match.
  const rosterFaction = the("WarController").factions.find(({ ID }) => ID === Number(id));
  const [isAddingFaction, setIsAddingFaction] = useState(false);
  // The button stays disabled while the faction is added and during the pause that follows. By
  // then it has become a remove button, so the second tap of a double tap would otherwise take the
  // faction out again. `finally` enables it after a failure too, and the error still reaches
  // `unawaited`.
  const addToRoster = async () => {
    setIsAddingFaction(true);
    try {
      showToast(await addFactionToWarAndGetToast(id));
      await pauseAfterButtonChange();
    } finally {
      setIsAddingFaction(false);
    }
  };
  return (
    <IconButton
      icon={rosterFaction ? mdiMinusCircleOutline : mdiPlusCircleOutline}
      label={rosterFaction ? `Remove ${name} from War page` : `Add ${name} to War page`}
      className={`${rosterFaction ? "k-red" : "k-green"} ${isAddingFaction ? "pc-busy" : ""}`}
      disabled={isAddingFaction}
      onTap={() => (rosterFaction ? removeFactionWithUndo(rosterFaction) : unawaited(addToRoster, "enemy faction"))}
    />
  );
});
