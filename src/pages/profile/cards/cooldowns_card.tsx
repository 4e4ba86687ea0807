/*
 * Collects a line for each running cooldown, plus one each for the education course and the virus,
 * and shows them in a card, or a short text if there are none. Cooldowns arrive as seconds left
 * and are turned into an end time by adding them to the page's server time; course and virus
 * arrive as end times in epoch seconds. Both become epoch milliseconds before they reach the line
 * component, which derives the clock time, the time left and the emphasis from that one value.
 */
import { mdiBug, mdiFlash, mdiMedicalBag, mdiPill, mdiSchoolOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import { the } from "../../../config/registry.ts";
import type { TimeZoneSetting } from "../../../models/clock_settings.ts";
import { getTimeParts } from "../../../services/time_formatter.ts";
import { msToClampedDate } from "../../../utils/days.ts";
import { padToTwoDigits } from "../../../utils/numbers.ts";
import { ReminderColumnHeading, TitledCard } from "../../../widgets/common/card.tsx";
import { Icon } from "../../../widgets/common/icon.tsx";
import { useClockValue } from "../../../widgets/common/use_clock_value.ts";
import { IconWithLevelTicksBelow } from "../../../widgets/profile/icon_with_level.tsx";
import type { CardProps } from "./card_props.ts";
import { DashboardReminderButton } from "./dashboard_reminder_button.tsx";
import { LinePlaceholder, useShouldReserveLine } from "./line_placeholder.tsx";

const minuteSeconds = 60;
const hourSeconds = 3600;

/** Name, event of the reminder, icon, and the remaining seconds from which the icon shows the next higher step. */
const cooldownKinds = [
  ["drug", "drugs", mdiPill, [10 * minuteSeconds, hourSeconds, 2 * hourSeconds, 5 * hourSeconds]],
  ["medical", "medical", mdiMedicalBag, [90 * minuteSeconds, 3 * hourSeconds, 4.5 * hourSeconds, 6 * hourSeconds]],
  ["booster", "booster", mdiFlash, [6 * hourSeconds, 12 * hourSeconds, 18 * hourSeconds, 24 * hourSeconds]],
] as const;

/**
 * Steps run from 1 to 5 with four thresholds, and a threshold counts as soon as it is reached. A
 * drug cooldown with 3 hours left passes 10 minutes, 1 hour and 2 hours but not 5 hours, which
 * gives step 4.
 */
const getCooldownIconStep = (secondsLeft: number, stepThresholds: readonly number[]): number =>
  1 + stepThresholds.filter((threshold) => secondsLeft >= threshold).length;

/** Formats the time left until `endTime`: "in 02h 05m". */
export function formatTimeLeft(endTime: Date, serverTime: Date): string {
  // Rounds down to whole minutes, so 2 h 5 min 59 s reads "in 02h 05m". An end time that has
  // passed gives a negative number and gets the same text as the last minute. Hours aren't wrapped
  // into days: 1500 minutes become "in 25h 00m".
  const minutes = Math.floor((endTime.getTime() - serverTime.getTime()) / 60_000);
  if (minutes < 1) return "in a few seconds";
  return `in ${padToTwoDigits(Math.floor(minutes / 60))}h ${padToTwoDigits(minutes % 60)}m`;
}

/** Whether `endTime` is at least a day away. Cooldown lines then emphasize the date instead of the hours left. */
const isAtLeastOneDayAway = (endTime: Date, serverTime: Date) =>
  endTime.getTime() - serverTime.getTime() >= 24 * hourSeconds * 1000;

/** Adds the weekday to a time at least a day away: "14:05 LT in 3 days (Friday)". */
function addWeekdayIfFar(endTime: Date, serverTime: Date, text: string, timeZone: TimeZoneSetting): string {
  // A text with "tomorrow" already names the day, so the weekday would add nothing.
  return isAtLeastOneDayAway(endTime, serverTime) && !text.includes("tomorrow")
    ? `${text} (${getTimeParts(endTime, timeZone).weekday})`
    : text;
}

/** Shows the time left of drug, medical and booster cooldowns, of the education course and of the virus. */
export const CooldownsCard = observer(({ page }: CardProps) => {
  const { profile, virus, serverTime } = page;
  const miscProfile = page.miscProfile.value;
  const { educationBarEnabled, virusBarEnabled } = the("SettingsProvider");
  // Stays 0 if the setting is off or no course is known. The current time is never below 0, so the
  // clock check below then fails and no extra flag is needed.
  const courseEnd = (educationBarEnabled && miscProfile?.education.current?.until) || 0;
  const virusEnd = (virusBarEnabled && virus?.until) || 0;
  const isCourseRunning = useClockValue((now) => Math.floor(now / 1000) < courseEnd);
  const isVirusRunning = useClockValue((now) => Math.floor(now / 1000) < virusEnd);
  // The hook comes before `&&` so that it runs on every render; behind the setting, a toggle would
  // change the number of hook calls, which React doesn't allow.
  const shouldReserveCourseLine = useShouldReserveLine(page, "education") && educationBarEnabled;
  const shouldReserveVirusLine = useShouldReserveLine(page, "virus") && virusBarEnabled;

  const cooldownLines: ReactNode[] = [];
  for (const [name, event, icon, stepThresholds] of cooldownKinds) {
    const seconds = profile?.cooldowns?.[name] ?? 0;
    if (seconds < 1) continue;
    // The line subtracts the page's server time again, so 7500 seconds show as "in 02h 05m".
    const endAt = serverTime.getTime() + seconds * 1000;
    cooldownLines.push(
      <CooldownsCardLine
        key={name}
        page={page}
        event={event}
        name={name.charAt(0).toUpperCase() + name.slice(1)}
        endAt={endAt}
        icon={<IconWithLevelTicksBelow path={icon} level={getCooldownIconStep(seconds, stepThresholds)} />}
      />,
    );
  }
  if (isCourseRunning) {
    cooldownLines.push(
      <CooldownsCardLine
        key="course"
        page={page}
        event="education"
        name="Education"
        endAt={courseEnd * 1000}
        icon={<Icon path={mdiSchoolOutline} className="k-quiet" />}
      />,
    );
  } else if (shouldReserveCourseLine) cooldownLines.push(<LinePlaceholder key="course" className="p-wait" />);
  if (isVirusRunning) {
    cooldownLines.push(
      <CooldownsCardLine
        key="virus"
        page={page}
        event="virus"
        name="Virus"
        endAt={virusEnd * 1000}
        icon={<Icon path={mdiBug} className="k-quiet" />}
      />,
    );
  } else if (shouldReserveVirusLine) cooldownLines.push(<LinePlaceholder key="virus" className="p-wait" />);
  // A line that is switched off counts as loaded, since nothing waits for it. Not loaded is `null`
  // for the misc profile but `undefined` for the virus, so a virus of `null` counts as loaded.
  const isEverythingLoaded =
    (!educationBarEnabled || miscProfile !== null) && (!virusBarEnabled || virus !== undefined);
  const emptyText = isEverythingLoaded ? "Nothing to report, well done!" : "Nothing to report so far";
  return (
    <TitledCard title="Cooldowns" actions={<ReminderColumnHeading />}>
      {cooldownLines.length > 0 ? cooldownLines : emptyText}
    </TitledCard>
  );
});

interface CooldownsCardLineProps extends CardProps {
  event: "drugs" | "medical" | "booster" | "education" | "virus";
  name: string;
  /** When the cooldown, course or virus ends, in epoch milliseconds. */
  endAt: number;
  icon: ReactNode;
}

const CooldownsCardLine = observer(({ page, event, name, endAt, icon }: CooldownsCardLineProps) => {
  const endTime = msToClampedDate(endAt);
  const { serverTime } = page;
  return (
    <div className={isAtLeastOneDayAway(endTime, serverTime) ? "p-wait p-far" : "p-wait"} data-line={event}>
      {icon}
      <span>
        {name}{" "}
        <small>
          @ {addWeekdayIfFar(endTime, serverTime, page.formatTime(endTime), the("SettingsProvider").currentTimeZone)}
          <span className="k-heard">, </span>
        </small>
      </span>
      <b>{formatTimeLeft(endTime, serverTime)}</b>
      <DashboardReminderButton event={event} />
    </div>
  );
});
