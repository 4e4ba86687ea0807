import { mdiBug, mdiFlash, mdiMedicalBag, mdiPill, mdiSchoolOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import { the } from "../../../config/registry.ts";
import type { TimeZoneSetting } from "../../../models/clock_settings.ts";
import { partsOf } from "../../../services/time_formatter.ts";
import { dateAt } from "../../../utils/days.ts";
import { two } from "../../../utils/numbers.ts";
import { AlertCaption, Card } from "../../../widgets/common/card.tsx";
import { Icon } from "../../../widgets/common/icon.tsx";
import { useOnClock } from "../../../widgets/common/use_now.ts";
import { SteppedIcon } from "../../../widgets/profile/stepped_icon.tsx";
import { AlertButton } from "./alert_button.tsx";
import type { CardProps } from "./card_props.ts";
import { LatePlace, useKeepsPlace } from "./late_line.tsx";

const minute = 60;
const hour = 3600;

/** With the seconds from which on each further step counts. */
const cooldowns = [
  ["drug", "drugs", mdiPill, [10 * minute, hour, 2 * hour, 5 * hour]],
  ["medical", "medical", mdiMedicalBag, [90 * minute, 3 * hour, 4.5 * hour, 6 * hour]],
  ["booster", "booster", mdiFlash, [6 * hour, 12 * hour, 18 * hour, 24 * hour]],
] as const;

const stepOf = (seconds: number, steps: readonly number[]): number =>
  1 + steps.filter((step) => seconds >= step).length;

/** "in 02h 05m" */
export function timeLeft(end: Date, serverTime: Date): string {
  const minutes = Math.floor((end.getTime() - serverTime.getTime()) / 60_000);
  if (minutes < 1) return "in a few seconds";
  return `in ${two(Math.floor(minutes / 60))}h ${two(minutes % 60)}m`;
}

/** From then on the day counts, not the hours. */
const isFar = (end: Date, serverTime: Date) => end.getTime() - serverTime.getTime() >= 24 * hour * 1000;

/** The clock time of an end, from a day on with its weekday: "14:05 LT in 3 days (Friday)". */
function clockTime(end: Date, serverTime: Date, text: string, zone: TimeZoneSetting): string {
  return isFar(end, serverTime) && !text.includes("tomorrow") ? `${text} (${partsOf(end, zone).weekday})` : text;
}

/** What the player has to wait for. */
export const CooldownsCard = observer(({ page }: CardProps) => {
  const { profile, misc, virus, serverTime } = page;
  const { educationBarEnabled, virusBarEnabled } = the("SettingsProvider");
  const courseEnd = (educationBarEnabled && misc?.education.current?.until) || 0;
  const virusEnd = (virusBarEnabled && virus?.until) || 0;
  const isLearning = useOnClock((now) => Math.floor(now / 1000) < courseEnd);
  const isCoding = useOnClock((now) => Math.floor(now / 1000) < virusEnd);
  const keepsCourse = useKeepsPlace(page, "education") && educationBarEnabled;
  const keepsVirus = useKeepsPlace(page, "virus") && virusBarEnabled;

  const lines: ReactNode[] = [];
  for (const [name, event, icon, steps] of cooldowns) {
    const seconds = profile?.cooldowns?.[name] ?? 0;
    if (seconds < 1) continue;
    const end = serverTime.getTime() + seconds * 1000;
    lines.push(
      <Line
        key={name}
        page={page}
        event={event}
        name={name.charAt(0).toUpperCase() + name.slice(1)}
        end={end}
        icon={<SteppedIcon path={icon} step={stepOf(seconds, steps)} />}
      />,
    );
  }
  if (isLearning) {
    lines.push(
      <Line
        key="course"
        page={page}
        event="education"
        name="Education"
        end={courseEnd * 1000}
        icon={<Icon path={mdiSchoolOutline} className="k-quiet" />}
      />,
    );
  } else if (keepsCourse) lines.push(<LatePlace key="course" className="p-wait" />);
  if (isCoding) {
    lines.push(
      <Line
        key="virus"
        page={page}
        event="virus"
        name="Virus"
        end={virusEnd * 1000}
        icon={<Icon path={mdiBug} className="k-quiet" />}
      />,
    );
  } else if (keepsVirus) lines.push(<LatePlace key="virus" className="p-wait" />);
  const isAllKnown = (!educationBarEnabled || misc !== null) && (!virusBarEnabled || page.virusKnown);
  const none = isAllKnown ? "Nothing to report, well done!" : "Nothing to report so far";
  return (
    <Card title="Cooldowns" actions={<AlertCaption />}>
      {lines.length > 0 ? lines : none}
    </Card>
  );
});

interface LineProps extends CardProps {
  event: "drugs" | "medical" | "booster" | "education" | "virus";
  name: string;
  /** Milliseconds since the epoch. */
  end: number;
  icon: ReactNode;
}

const Line = observer(({ page, event, name, end, icon }: LineProps) => {
  const time = dateAt(end);
  const { serverTime } = page;
  return (
    <div className={isFar(time, serverTime) ? "p-wait p-far" : "p-wait"} data-line={event}>
      {icon}
      <span>
        {name}{" "}
        <small>
          @ {clockTime(time, serverTime, page.timeText(time), the("SettingsProvider").currentTimeZone)}
          <span className="k-heard">, </span>
        </small>
      </span>
      <b>{timeLeft(time, serverTime)}</b>
      <AlertButton event={event} />
    </div>
  );
});
