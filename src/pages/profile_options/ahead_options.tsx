import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { getAheadSetting, type TimedNotification } from "../../providers/own_status/profile_notification.ts";
import type { NotificationType } from "../../services/exact_alarms.ts";
import { SelectRow } from "../../widgets/common/form.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";

type TimeOptions = readonly (readonly [value: number, label: string])[];

interface AheadPageOptions {
  event: TimedNotification;
  title: string;
  /** Names the event at the end of the page's introduction: "before ...". */
  eventText: string;
  secondsOptions: TimeOptions;
  minutesOptions: TimeOptions;
}

const shortOptionsInSeconds: TimeOptions = [
  [20, "20 seconds"],
  [40, "40 seconds"],
  [60, "1 minute"],
  [120, "2 minutes"],
  [300, "5 minutes"],
];
const shortOptionsInMinutes: TimeOptions = [
  [0, "Same minute"],
  [1, "1 minute before"],
  [2, "2 minutes before"],
  [5, "5 minutes before"],
  [10, "10 minutes before"],
];
const longOptionsInMinutes: TimeOptions = [
  [1, "1 minute"],
  [10, "10 minutes"],
  [30, "30 minutes"],
  [60, "1 hour"],
  [360, "6 hours"],
];
const convertToSeconds = (minutes: TimeOptions): TimeOptions =>
  minutes.map(([value, label]) => [value * 60, label] as const);

const hospital: AheadPageOptions = {
  event: "hospital",
  title: "Hospital notification",
  eventText: "hospital release",
  secondsOptions: [...shortOptionsInSeconds, [600, "10 minutes"]],
  minutesOptions: shortOptionsInMinutes,
};
const jail: AheadPageOptions = {
  event: "jail",
  title: "Jail notification",
  eventText: "jail release",
  secondsOptions: shortOptionsInSeconds,
  minutesOptions: shortOptionsInMinutes,
};
const raceStart: AheadPageOptions = {
  event: "raceStart",
  title: "Race start notification",
  eventText: "a races starts",
  secondsOptions: convertToSeconds(longOptionsInMinutes),
  minutesOptions: longOptionsInMinutes,
};
const war: AheadPageOptions = {
  event: "rankedWar",
  title: "War notification",
  eventText: "a ranked war starts",
  secondsOptions: convertToSeconds(longOptionsInMinutes),
  minutesOptions: longOptionsInMinutes,
};

/** Adds a stored value that is no longer offered to the choices, so that the page still shows it. */
const includeStoredValue = (choices: TimeOptions, stored: number, unit: string): TimeOptions =>
  choices.some(([value]) => value === stored) ? choices : [...choices, [stored, `${stored} ${unit}`]];

/** Creates a page with settings for how long before an event its notification, alarm or timer goes off. */
const createAheadOptionsPage = (page: AheadPageOptions) =>
  observer(() => {
    const settings = the("SettingsProvider");
    const renderRow = (label: string, kind: NotificationType, choices: TimeOptions, unit: string) => {
      const setting = getAheadSetting(page.event, kind);
      return (
        <SelectRow
          label={label}
          value={settings[setting]}
          options={includeStoredValue(choices, settings[setting], unit)}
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
            Here you can specify your preferred notification trigger time before {page.eventText}
          </p>
          {renderRow("Notification", "notification", page.secondsOptions, "seconds")}
          {renderRow("Alarm", "alarm", page.minutesOptions, "minutes")}
          {renderRow("Timer", "timer", page.secondsOptions, "seconds")}
        </div>
      </PageFrame>
    );
  });

export const HospitalAheadOptions = createAheadOptionsPage(hospital);
export const JailAheadOptions = createAheadOptionsPage(jail);
export const RaceStartAheadOptions = createAheadOptionsPage(raceStart);
export const WarAheadOptions = createAheadOptionsPage(war);
