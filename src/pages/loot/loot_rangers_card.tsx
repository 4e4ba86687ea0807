/*
 * Tells when the Loot Rangers attack next and in which order, and lets the user join in or set a
 * reminder. The schedule comes from the page, and the clock decides whether the card shows a
 * running attack, a planned one or none. The attack button passes the targets on to an attack
 * series, while the reminder button works on the page state's reminders under one fixed id. Times
 * follow the user's choice between countdowns and clock times.
 */
import { mdiInformationOutline, mdiSwordCross } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { LootRangersSchedule } from "../../models/loot/loot_model.ts";
import { startAttackWithLootRangers } from "../../providers/chain/attack_series.ts";
import { clock } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { TitledCard } from "../../widgets/common/card.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import { ReminderButton } from "../../widgets/notifications/reminder_button.tsx";
import { hasRangersAttackStarted, type LootPageState } from "./loot_page_state.ts";
import { rangersAttackReminderId } from "./loot_reminders.ts";
import { CountdownOrClockTime, formatCountdownOrClockTime } from "./loot_time.tsx";

/**
 * Dividing the remaining time by this and rounding down gives whole minutes. With 90 seconds left,
 * 1.5 becomes 1 and the button is highlighted. With 59 seconds left the result is 0, so the
 * highlight ends for the last minute.
 */
const minuteMs = 60_000;

/** Opens the browser, in which the user attacks the scheduled bosses one after another. */
function attackBossesWithRangers(schedule: LootRangersSchedule) {
  // Evaluated at the tap, so the note fits that moment and not the last render. The button exists
  // only if an attack is running or has a time, so the second text never formats a time of 0.
  const attackNote = hasRangersAttackStarted(schedule, clock.now())
    ? "The attack is under way!"
    : `Attacks due to commence ${formatCountdownOrClockTime(schedule.scheduledAttackAtMs)}!`;
  // Both arrays come from the same list, so equal indexes belong to the same boss. Sorting or
  // filtering only one of them would pair ids with wrong names.
  const [ids, names] = [
    schedule.npcsInAttackOrder.map(({ id }) => id),
    schedule.npcsInAttackOrder.map(({ name }) => name),
  ];
  unawaited(startAttackWithLootRangers({ ids, names, note: attackNote }), "loot attack");
}

interface Props {
  /**
   * The page renders the card only for a schedule that is active and lists at least one boss.
   */
  schedule: LootRangersSchedule;
  pageState: LootPageState;
}

/** Card with the time and targets of the Loot Rangers' next attack. */
export const LootRangersCard = observer(({ schedule, pageState }: Props) => {
  // Follows the clock, so the card switches to the running attack at the planned time even if no
  // newer schedule has arrived.
  const isAttackRunning = useClockValue((now) => hasRangersAttackStarted(schedule, now));
  // Highlights the attack button one to two minutes before the attack.
  const isAttackNear = useClockValue((now) => Math.floor((schedule.scheduledAttackAtMs - now) / minuteMs) === 1);
  // An attack that began early may have a scheduled time of 0, so the time alone isn't enough. The
  // order and both buttons stay visible during such an attack.
  const hasNextAttack = schedule.scheduledAttackAtMs > 0 || isAttackRunning;
  // The running attack is tested first, because hasNextAttack is true for it as well and would
  // otherwise show a countdown stuck at zero.
  return (
    <TitledCard
      title="Loot Rangers"
      isTitleHighlighted={isAttackRunning}
      stateColor={isAttackRunning ? "var(--mui-fill-danger)" : undefined}
      actions={
        <IconButton
          icon={mdiInformationOutline}
          label="Who are the Loot Rangers?"
          onTap={() => unawaited(the("Navigation").openPage("LootRangersExplanationDialog", {}), "loot rangers")}
        />
      }
    >
      <div className="lt-plan">
        <div>
          {isAttackRunning ? (
            <p className="lt-next k-red">ATTACK ONGOING NOW</p>
          ) : hasNextAttack ? (
            <p className="lt-next">
              Next attack <CountdownOrClockTime moment={schedule.scheduledAttackAtMs} />
            </p>
          ) : (
            <>
              <p className="lt-next k-orange">Next attack not set!</p>
              {schedule.resumeConditionText && (
                <p className="k-orange">Looting will resume after {schedule.resumeConditionText}</p>
              )}
            </>
          )}
          {hasNextAttack && (
            <p className="k-quiet">Order: {schedule.npcsInAttackOrder.map(({ name }) => name).join(", ")}</p>
          )}
        </div>
        {hasNextAttack && (
          <div className="lt-deeds">
            <Button
              variant="contained"
              color={isAttackNear ? "error" : "primary"}
              startIcon={<Icon path={mdiSwordCross} />}
              onClick={() => attackBossesWithRangers(schedule)}
            >
              Attack
            </Button>
            <ReminderButton
              hasCaption
              reminders={pageState.reminders}
              eventId={rangersAttackReminderId}
              eventName="for the next attack"
            />
          </div>
        )}
      </div>
    </TitledCard>
  );
});
