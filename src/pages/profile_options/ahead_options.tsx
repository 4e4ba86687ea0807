import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { aheadSetting, type TimedNotification } from "../../providers/own_status/profile_notification.ts";
import type { NotificationType } from "../../services/exact_alarms.ts";
import { SelectRow } from "../../widgets/common/form.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";

type Choices = readonly (readonly [value: number, label: string])[];

interface AheadPage {
  event: TimedNotification;
  title: string;
  /** Ends the page's first sentence. */
  before: string;
  seconds: Choices;
  minutes: Choices;
}

const upToFiveMinutes: Choices = [
  [20, "20 seconds"],
  [40, "40 seconds"],
  [60, "1 minute"],
  [120, "2 minutes"],
  [300, "5 minutes"],
];
const fewMinutes: Choices = [
  [0, "Same minute"],
  [1, "1 minute before"],
  [2, "2 minutes before"],
  [5, "5 minutes before"],
  [10, "10 minutes before"],
];
const upToHours: Choices = [
  [1, "1 minute"],
  [10, "10 minutes"],
  [30, "30 minutes"],
  [60, "1 hour"],
  [360, "6 hours"],
];
const inSeconds = (minutes: Choices): Choices => minutes.map(([value, label]) => [value * 60, label] as const);

const hospital: AheadPage = {
  event: "hospital",
  title: "Hospital notification",
  before: "hospital release",
  seconds: [...upToFiveMinutes, [600, "10 minutes"]],
  minutes: fewMinutes,
};
const jail: AheadPage = {
  event: "jail",
  title: "Jail notification",
  before: "jail release",
  seconds: upToFiveMinutes,
  minutes: fewMinutes,
};
const raceStart: AheadPage = {
  event: "raceStart",
  title: "Race start notification",
  before: "a races starts",
  seconds: inSeconds(upToHours),
  minutes: upToHours,
};
const war: AheadPage = {
  event: "rankedWar",
  title: "War notification",
  before: "a ranked war starts",
  seconds: inSeconds(upToHours),
  minutes: upToHours,
};

/** A time that is not offered any more is shown all the same. */
const withStored = (choices: Choices, stored: number, unit: string): Choices =>
  choices.some(([value]) => value === stored) ? choices : [...choices, [stored, `${stored} ${unit}`]];

/** How long before an event its alert comes: four pages of one design. */
const aheadOptions = (page: AheadPage) =>
  observer(() => {
    const settings = the("SettingsProvider");
    const row = (label: string, kind: NotificationType, choices: Choices, unit: string) => {
      const setting = aheadSetting(page.event, kind);
      return (
        <SelectRow
          label={label}
          value={settings[setting]}
          options={withStored(choices, settings[setting], unit)}
          onChange={(value) => {
            settings[setting] = value;
          }}
        />
      );
    };
    return (
      <PageFrame title={page.title}>
        <div className="k-form">
          <p style={{ padding: "4px 0 12px" }}>
            Here you can specify your preferred notification trigger time before {page.before}
          </p>
          {row("Notification", "notification", page.seconds, "seconds")}
          {row("Alarm", "alarm", page.minutes, "minutes")}
          {row("Timer", "timer", page.seconds, "seconds")}
        </div>
      </PageFrame>
    );
  });

export const HospitalAheadOptions = aheadOptions(hospital);
export const JailAheadOptions = aheadOptions(jail);
export const RaceStartAheadOptions = aheadOptions(raceStart);
export const WarAheadOptions = aheadOptions(war);
