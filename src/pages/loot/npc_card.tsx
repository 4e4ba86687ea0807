/*
 * Draws one boss with its current loot level, the levels it has passed and those still to come.
 * The level follows from the boss's release time and the clock, and it splits the list of levels
 * into these three parts. Each coming level is a row with its own time and reminder button, and it
 * watches the clock by itself to highlight a start that is near.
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
import type { Reminders } from "../../providers/notifications/reminders.ts";
import { getLevelStart, getLootLevel, lootLevels } from "../../services/loot_levels.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { LinkButton } from "../../widgets/common/link_button.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import { ReminderButton } from "../../widgets/notifications/reminder_button.tsx";
import { levelSubject } from "./loot_reminders.ts";
import { clockTimeOf, When } from "./loot_time.tsx";

/** From this level on the loot is worth a fight. */
const goodLevel = 4;
/**
 * Ten minutes in milliseconds. The comparison is strict: a start exactly 600,000 ms away isn't
 * near yet, one at 599,999 ms is.
 */
const nearMs = 600_000;

/**
 * Icons by NPC id. The numeric keys are strings at run time, so the string id of a boss finds
 * them. Other ids get the general account icon.
 */
const pictures: Record<string, string> = {
  4: mdiAccountTieHat,
  15: mdiAccountCowboyHat,
  17: mdiHumanCane,
  19: mdiRobotAngry,
  20: mdiCrystalBall,
  21: mdiDuck,
};

interface Props {
  boss: LootModel;
  reminders: Reminders;
}

/** How much a boss carries by now, and when it will be more. */
export const NpcCard = observer(({ boss, reminders }: Props) => {
  const { id, name, hospout, status } = boss;
  // Computed from the clock, so the card moves on to the next level without a reload.
  const level = useClockValue((now) => getLootLevel(hospout, now));
  const isGood = level >= goodLevel;
  // Leaves out the current level, which has a line of its own. At level 3, levels 1 and 2 are
  // past, and slice(3) below starts with level 4. That works only while lootLevels counts up from
  // 1 without gaps.
  const past = lootLevels.filter((one) => one < level);
  // The hospital label needs both level 0 and the loaded status. As soon as the clock reaches
  // level 1 the marks replace it, even if the stored status is still the old one.
  return (
    <article className={`lt-npc ${isGood ? "good" : ""}`} aria-label={name}>
      <div className="lt-side">
        <LinkButton path={`profiles.php?XID=${id}`} label={`Profile of ${name}`} className="lt-face">
          <Icon path={pictures[id] ?? mdiAccount} />
        </LinkButton>
        <LinkButton
          path={`page.php?sid=attack&user2ID=${id}`}
          label={`Attack ${name}`}
          className={`lt-attack ${isGood ? "k-red" : ""}`}
        >
          <Icon path={mdiSwordCross} />
          Attack
        </LinkButton>
      </div>
      <div className="k-grow">
        <h3 className="lt-who">
          <b className="k-cut">{name}</b> <small className="k-grow">[{id}]</small>
          {level === 0 && status === "hospitalized" ? (
            <b className="lt-held k-red">[HOSPITALIZED]</b>
          ) : (
            <LevelMarks level={level} />
          )}
        </h3>
        {past.length > 0 && (
          <p className="lt-past">
            {past.map((one) => (
              <Fragment key={one}>
                {one > 1 && " · "}
                <span>
                  Level {one} at {clockTimeOf(getLevelStart(hospout, one))}
                </span>
              </Fragment>
            ))}
          </p>
        )}
        {level > 0 && <p className="lt-now k-green">Level {level} (now)</p>}
        {lootLevels.slice(level).map((one) => (
          <LevelRow key={one} boss={boss} level={one} reminders={reminders} />
        ))}
      </div>
    </article>
  );
});

/**
 * Fills the marks up to the current level. At level 4, marks 1 to 3 are "on", mark 4 is "good" and
 * higher ones stay empty. Screen readers skip them, since the card also gives the level as text.
 */
const LevelMarks = ({ level }: { level: number }) => (
  <span className="lt-marks" aria-hidden="true">
    {lootLevels.map((one) => (
      <i key={one} className={one > level ? "" : one >= goodLevel ? "good" : "on"} />
    ))}
  </span>
);

/** A level that is still to come. */
const LevelRow = observer(({ boss, level, reminders }: Props & { level: number }) => {
  // Depends only on the release time, so it stays the same until a reload brings a new one.
  const start = getLevelStart(boss.hospout, level);
  const isNear = useClockValue((now) => start - now < nearMs);
  // Being near isn't enough for the highlight: levels below goodLevel stay plain even a minute
  // before their start.
  return (
    <div className={`lt-level ${isNear && level >= goodLevel ? "k-orange" : ""}`}>
      <span className="k-grow">Level {level}</span>{" "}
      <span>
        <When moment={start} />
      </span>
      <ReminderButton
        reminders={reminders}
        eventId={levelSubject(boss.id, level)}
        eventName={`for level ${level} of ${boss.name}`}
      />
    </div>
  );
});
