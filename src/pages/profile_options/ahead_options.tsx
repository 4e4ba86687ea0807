import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import {
  getAheadSettingName,
  type NotificationWithAheadTime,
} from "../../providers/own_status/profile_notification.ts";
import type { NotificationType } from "../../services/exact_alarms.ts";
import { SelectRow } from "../../widgets/common/form.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";

type AheadTimeOptions = readonly (readonly [value: number, label: string])[];

interface AheadTimePageConfig {
  event: NotificationWithAheadTime;
  title: string;
  /** Names the event at the end of the page's introduction: "before ...". */
  eventText: string;
  secondsOptions: AheadTimeOptions;
  minutesOptions: AheadTimeOptions;
}

const shortAheadTimesInSeconds: AheadTimeOptions = [
  [20, "20 seconds"],
  [40, "40 seconds"],
  [60, "1 minute"],
  [120, "2 minutes"],
  [300, "5 minutes"],
];
const shortAheadTimesInMinutes: AheadTimeOptions = [
  [0, "Same minute"],
  [1, "1 minute before"],
  [2, "2 minutes before"],
  [5, "5 minutes before"],
  [10, "10 minutes before"],
];
const longAheadTimesInMinutes: AheadTimeOptions = [
  [1, "1 minute"],
  [10, "10 minutes"],
  [30, "30 minutes"],
  [60, "1 hour"],
  [360, "6 hours"],
];
const convertOptionsToSeconds = (minutes: AheadTimeOptions): AheadTimeOptions =>
  minutes.map(([value, label]) => [value * 60, label] as const);

const hospitalPageConfig: AheadTimePageConfig = {
  event: "hospital",
  title: "Hospital notification",
  eventText: "hospital release",
  secondsOptions: [...shortAheadTimesInSeconds, [600, "10 minutes"]],
  minutesOptions: shortAheadTimesInMinutes,
};
const jailPageConfig: AheadTimePageConfig = {
  event: "jail",
  title: "Jail notification",
  eventText: "jail release",
  secondsOptions: shortAheadTimesInSeconds,
  minutesOptions: shortAheadTimesInMinutes,
};
const raceStartPageConfig: AheadTimePageConfig = {
  event: "raceStart",
  title: "Race start notification",
  eventText: "a races starts",
  secondsOptions: convertOptionsToSeconds(longAheadTimesInMinutes),
  minutesOptions: longAheadTimesInMinutes,
};
const warPageConfig: AheadTimePageConfig = {
  event: "rankedWar",
  title: "War notification",
  eventText: "a ranked war starts",
  secondsOptions: convertOptionsToSeconds(longAheadTimesInMinutes),
  minutesOptions: longAheadTimesInMinutes,
};

/** Adds the stored value to the choices if it is no longer one of them, so that the page still shows it. */
const addStoredValueIfMissing = (choices: AheadTimeOptions, storedValue: number, unit: string): AheadTimeOptions =>
  choices.some(([value]) => value === storedValue) ? choices : [...choices, [storedValue, `${storedValue} ${unit}`]];

/** Creates a page with settings for how long before an event its notification, alarm or timer goes off. */
const createAheadOptionsPage = (pageConfig: AheadTimePageConfig) =>
  observer(() => {
    const settings = the("SettingsProvider");
    const renderRow = (
      label: string,
      notificationType: NotificationType,
      timeOptions: AheadTimeOptions,
      unit: string,
    ) => {
      const settingKey = getAheadSettingName(pageConfig.event, notificationType);
      return (
        <SelectRow
          label={label}
          value={settings[settingKey]}
          options={addStoredValueIfMissing(timeOptions, settings[settingKey], unit)}
          onChange={(value) => {
            settings[settingKey] = value;
          }}
        />
      );
    };
    return (
      <PageFrame title={pageConfig.title}>
        <div className="k-form">
          <p style={{ padding: "4px 0 12px" }}>
            Here you can specify your preferred notification trigger time before {pageConfig.eventText}
          </p>
          {renderRow("Notification", "notification", pageConfig.secondsOptions, "seconds")}
          {renderRow("Alarm", "alarm", pageConfig.minutesOptions, "minutes")}
          {renderRow("Timer", "timer", pageConfig.secondsOptions, "seconds")}
        </div>
      </PageFrame>
    );
  });

export const HospitalAheadOptions = createAheadOptionsPage(hospitalPageConfig);
export const JailAheadOptions = createAheadOptionsPage(jailPageConfig);
export const RaceStartAheadOptions = createAheadOptionsPage(raceStartPageConfig);
export const WarAheadOptions = createAheadOptionsPage(warPageConfig);
