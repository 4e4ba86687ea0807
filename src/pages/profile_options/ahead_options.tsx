/*
 * Builds the four settings pages for how long before an event the user is told about it. Each page
 * is a configuration object passed to `createLeadTimePage`, which returns a component with one row
 * each for notification, alarm and timer. A row derives its settings key from the event and the
 * notification type, then reads and writes that key on the shared `SettingsProvider`.
 * Notifications and timers count in seconds but alarms in minutes, so each list of options has to
 * match the unit of its row.
 */
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import {
  type EventWithNumericAheadTime,
  getNameOfAheadSetting,
} from "../../providers/own_status/profile_notifications.ts";
import type { NotificationType } from "../../services/exact_alarms.ts";
import { SelectRow } from "../../widgets/common/form.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";

type LeadTimeValuesAndLabels = readonly (readonly [value: number, label: string])[];

interface LeadTimePageConfig {
  /**
   * Together with the notification type, selects the setting that a row reads and writes.
   */
  event: EventWithNumericAheadTime;
  title: string;
  /** Names the event at the end of the page's introduction: "before ...". */
  eventText: string;
  /** Lead times in seconds, for notifications and timers. */
  notificationAndTimerOptions: LeadTimeValuesAndLabels;
  /** Lead times in minutes, for alarms. */
  alarmOptions: LeadTimeValuesAndLabels;
}

const shortLeadTimesInSeconds: LeadTimeValuesAndLabels = [
  [20, "20 seconds"],
  [40, "40 seconds"],
  [60, "1 minute"],
  [120, "2 minutes"],
  [300, "5 minutes"],
];
/**
 * Only for alarms. The 0 sets the alarm to the minute of the event itself.
 */
const shortLeadTimesInMinutes: LeadTimeValuesAndLabels = [
  [0, "Same minute"],
  [1, "1 minute before"],
  [2, "2 minutes before"],
  [5, "5 minutes before"],
  [10, "10 minutes before"],
];
const longLeadTimesInMinutes: LeadTimeValuesAndLabels = [
  [1, "1 minute"],
  [10, "10 minutes"],
  [30, "30 minutes"],
  [60, "1 hour"],
  [360, "6 hours"],
];
/**
 * Multiplies the values and keeps the labels, so [10, "10 minutes"] becomes [600, "10 minutes"].
 * This lets the long lead times be written once for both units.
 */
const convertOptionsToSeconds = (minutes: LeadTimeValuesAndLabels): LeadTimeValuesAndLabels =>
  minutes.map(([value, label]) => [value * 60, label] as const);

/**
 * The only page with short lead times that also offers 600 seconds; the jail page ends at 300.
 */
const hospitalLeadTimePageConfig: LeadTimePageConfig = {
  event: "hospital",
  title: "Hospital notification",
  eventText: "hospital release",
  notificationAndTimerOptions: [...shortLeadTimesInSeconds, [600, "10 minutes"]],
  alarmOptions: shortLeadTimesInMinutes,
};
const jailLeadTimePageConfig: LeadTimePageConfig = {
  event: "jail",
  title: "Jail notification",
  eventText: "jail release",
  notificationAndTimerOptions: shortLeadTimesInSeconds,
  alarmOptions: shortLeadTimesInMinutes,
};
const raceStartLeadTimePageConfig: LeadTimePageConfig = {
  event: "raceStart",
  title: "Race start notification",
  eventText: "a races starts",
  notificationAndTimerOptions: convertOptionsToSeconds(longLeadTimesInMinutes),
  alarmOptions: longLeadTimesInMinutes,
};
const warLeadTimePageConfig: LeadTimePageConfig = {
  event: "rankedWar",
  title: "War notification",
  eventText: "a ranked war starts",
  notificationAndTimerOptions: convertOptionsToSeconds(longLeadTimesInMinutes),
  alarmOptions: longLeadTimesInMinutes,
};

/** Adds the stored value to the options if it is no longer one of them, so that the page still shows it. */
const addStoredValueIfMissing = (
  options: LeadTimeValuesAndLabels,
  storedValue: number,
  unit: string,
): LeadTimeValuesAndLabels =>
  options.some(([value]) => value === storedValue) ? options : [...options, [storedValue, `${storedValue} ${unit}`]];

/** Creates a page with settings for how long before an event its notification, alarm or timer goes off. */
const createLeadTimePage = (pageConfig: LeadTimePageConfig) =>
  observer(() => {
    const settings = the("SettingsProvider");
    // A plain function that is called during the page's render, not a component, so the settings
    // it reads are tracked by the page's `observer`. `unit` is used only in the label of a stored
    // value that isn't among the options: a stored 90 in a row of seconds is added at the end as
    // "90 seconds".
    const renderRow = (
      label: string,
      notificationType: NotificationType,
      timeOptions: LeadTimeValuesAndLabels,
      unit: string,
    ) => {
      // The key is computed once and used for the shown value, the added option and the write, so
      // that these can't refer to different settings.
      const settingKey = getNameOfAheadSetting(pageConfig.event, notificationType);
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
          {renderRow("Notification", "notification", pageConfig.notificationAndTimerOptions, "seconds")}
          {renderRow("Alarm", "alarm", pageConfig.alarmOptions, "minutes")}
          {renderRow("Timer", "timer", pageConfig.notificationAndTimerOptions, "seconds")}
        </div>
      </PageFrame>
    );
  });

/**
 * The pages are created once, when the module loads. Calling `createLeadTimePage` during a render
 * would give React a new component type each time, and it would mount the page again.
 */
export const HospitalAheadOptions = createLeadTimePage(hospitalLeadTimePageConfig);
export const JailAheadOptions = createLeadTimePage(jailLeadTimePageConfig);
export const RaceStartAheadOptions = createLeadTimePage(raceStartLeadTimePageConfig);
export const WarAheadOptions = createLeadTimePage(warLeadTimePageConfig);
