/*
 * Draws the card of a boss from its release time, `hospout`, and the clock. The two give the
 * current loot level, which splits the level numbers into three parts: lower levels become a line
 * of past times, the current one a "now" line, and higher ones rows with a time and a reminder
 * button. The parent passes one set of reminders for all bosses, in which a row finds its own by
 * an id made from boss id and level.
 */
import {
  mdiAccount,
  mdiAccountCowboyHat,
  mdiAccountTieHat,
  mdiCrystalBall,
  mdiDuck,
  mdiHumanCane,
  mdiRobotAngry,
  mdiSwordCross,
} from "@mdi/js";
import { observer } from "mobx-react-lite";
import { Fragment } from "react";
import type { LootModel } from "../../models/loot/loot_model.ts";
import type { RemindersForEventKind } from "../../providers/notifications/reminders.ts";
import { getLevelStartMs, getLootLevel, lootLevelNumbers } from "../../services/loot_levels.ts";
import { GameLinkButton } from "../../widgets/common/game_link_button.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import { ReminderButton } from "../../widgets/notifications/reminder_button.tsx";
import { getLevelReminderId } from "./loot_reminders.ts";
import { CountdownOrClockTime, formatClockTime } from "./loot_time.tsx";

/** Lowest loot level that is highlighted as worth an attack. */
const minHighlightedLevel = 4;
/**
 * Ten minutes. The comparison is strict, so a level that starts in exactly 600,000 ms doesn't
 * count as near yet.
 */
const nearLevelThresholdMs = 600_000;

/**
 * Keyed by boss id. A boss that isn't listed gets the plain account icon, so a new boss works
 * without an entry here.
 */
const bossIcons: Record<string, string> = {
  4: mdiAccountTieHat,
  15: mdiAccountCowboyHat,
  17: mdiHumanCane,
  19: mdiRobotAngry,
  20: mdiCrystalBall,
  21: mdiDuck,
};

interface BossCardProps {
  boss: LootModel;
  allLootReminders: RemindersForEventKind;
}

/** Card of a boss: current loot level, and the times of the next levels. */
export const BossCard = observer(({ boss, allLootReminders }: BossCardProps) => {
  const { id, name, hospout, status } = boss;
  const level = useClockValue((now) => getLootLevel(hospout, now));
  const isWorthAttacking = level >= minHighlightedLevel;
  // Leaves out the current level, which has its own line. At level 3 this gives 1 and 2, and
  // `slice(level)` further down skips three entries and starts at 4. That split fits only while
  // `lootLevelNumbers` counts up from 1 without gaps.
  const reachedLevels = lootLevelNumbers.filter((one) => one < level);
  return (
    <article className={`lt-npc ${isWorthAttacking ? "good" : ""}`} aria-label={name}>
      <div className="lt-side">
        <GameLinkButton gamePath={`profiles.php?XID=${id}`} accessibleName={`Profile of ${name}`} className="lt-face">
          <Icon path={bossIcons[id] ?? mdiAccount} />
        </GameLinkButton>
        <GameLinkButton
          gamePath={`page.php?sid=attack&user2ID=${id}`}
          accessibleName={`Attack ${name}`}
          className={`lt-attack ${isWorthAttacking ? "k-red" : ""}`}
        >
          <Icon path={mdiSwordCross} />
          Attack
        </GameLinkButton>
      </div>
      <div className="k-grow">
        <h3 className="lt-who">
          <b className="k-cut">{name}</b> <small className="k-grow">[{id}]</small>
          {level === 0 && status === "hospitalized" ? (
            <b className="lt-held k-red">[HOSPITALIZED]</b>
          ) : (
            <ReachedLevelMarks level={level} />
          )}
        </h3>
        {reachedLevels.length > 0 && (
          <p className="lt-past">
            {reachedLevels.map((one) => (
              <Fragment key={one}>
                {one > 1 && " · "}
                <span>
                  Level {one} at {formatClockTime(getLevelStartMs(hospout, one))}
                </span>
              </Fragment>
            ))}
          </p>
        )}
        {level > 0 && <p className="lt-now k-green">Level {level} (now)</p>}
        {lootLevelNumbers.slice(level).map((one) => (
          <UpcomingLevelRow key={one} boss={boss} level={one} allLootReminders={allLootReminders} />
        ))}
      </div>
    </article>
  );
});

/**
 * One mark per loot level: blank above the current level, "good" for reached levels from
 * `minHighlightedLevel` up, "on" for lower reached ones. At level 4 that is three "on", one "good"
 * and blanks after it. Hidden from screen readers because the card also states a level above 0 as
 * text.
 */
const ReachedLevelMarks = ({ level }: { level: number }) => (
  <span className="lt-marks" aria-hidden="true">
    {lootLevelNumbers.map((one) => (
      <i key={one} className={one > level ? "" : one >= minHighlightedLevel ? "good" : "on"} />
    ))}
  </span>
);

/** A future loot level with its time and reminder button. */
const UpcomingLevelRow = observer(({ boss, level, allLootReminders }: BossCardProps & { level: number }) => {
  const startsAt = getLevelStartMs(boss.hospout, level);
  // Also true once the start has passed, as the difference is then negative. The row turns orange
  // only if the level is high enough too, so a near level 2 stays plain.
  const isLevelNear = useClockValue((now) => startsAt - now < nearLevelThresholdMs);
  return (
    <div className={`lt-level ${isLevelNear && level >= minHighlightedLevel ? "k-orange" : ""}`}>
      <span className="k-grow">Level {level}</span>{" "}
      <span>
        <CountdownOrClockTime moment={startsAt} />
      </span>
      <ReminderButton
        reminders={allLootReminders}
        eventId={getLevelReminderId(boss.id, level)}
        eventName={`for level ${level} of ${boss.name}`}
      />
    </div>
  );
});
