import { makeAutoObservable, runInAction } from "mobx";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { prefs } from "../../services/prefs.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { SelectRow } from "../../widgets/common/form.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { Loading } from "../../widgets/common/states.tsx";

type Kind = "notification" | "alarm" | "timer";
type Choices = readonly (readonly [value: number, label: string])[];
type Access = { read(): Promise<number>; write(value: number): Promise<void> };

interface AheadPage extends Record<Kind, Access> {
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
  title: "Hospital notification",
  before: "hospital release",
  seconds: [...upToFiveMinutes, [600, "10 minutes"]],
  minutes: fewMinutes,
  notification: { read: prefs.getHospitalNotificationAhead, write: prefs.setHospitalNotificationAhead },
  alarm: { read: prefs.getHospitalAlarmAhead, write: prefs.setHospitalAlarmAhead },
  timer: { read: prefs.getHospitalTimerAhead, write: prefs.setHospitalTimerAhead },
};
const jail: AheadPage = {
  title: "Jail notification",
  before: "jail release",
  seconds: upToFiveMinutes,
  minutes: fewMinutes,
  notification: { read: prefs.getJailNotificationAhead, write: prefs.setJailNotificationAhead },
  alarm: { read: prefs.getJailAlarmAhead, write: prefs.setJailAlarmAhead },
  timer: { read: prefs.getJailTimerAhead, write: prefs.setJailTimerAhead },
};
const raceStart: AheadPage = {
  title: "Race start notification",
  before: "a races starts",
  seconds: inSeconds(upToHours),
  minutes: upToHours,
  notification: { read: prefs.getRaceStartNotificationAhead, write: prefs.setRaceStartNotificationAhead },
  alarm: { read: prefs.getRaceStartAlarmAhead, write: prefs.setRaceStartAlarmAhead },
  timer: { read: prefs.getRaceStartTimerAhead, write: prefs.setRaceStartTimerAhead },
};
const war: AheadPage = {
  title: "War notification",
  before: "a ranked war starts",
  seconds: inSeconds(upToHours),
  minutes: upToHours,
  notification: { read: prefs.getRankedWarNotificationAhead, write: prefs.setRankedWarNotificationAhead },
  alarm: { read: prefs.getRankedWarAlarmAhead, write: prefs.setRankedWarAlarmAhead },
  timer: { read: prefs.getRankedWarTimerAhead, write: prefs.setRankedWarTimerAhead },
};

class AheadOptionsState {
  /** Null until they are read. */
  values: Record<Kind, number> | null = null;
  private readonly _page: AheadPage;

  constructor(page: AheadPage) {
    this._page = page;
    makeAutoObservable<this, "_page">(this, { _page: false }, { autoBind: true });
    unawaited(this._restorePreferences(), page.title);
  }

  private async _restorePreferences() {
    const { notification, alarm, timer, minutes } = this._page;
    const values = { notification: await notification.read(), alarm: await alarm.read(), timer: await timer.read() };
    // Older versions stored 0 for the shortest time.
    if (values.alarm === 0) values.alarm = minutes[0]![0];
    runInAction(() => {
      this.values = values;
    });
  }

  change(kind: Kind, value: number) {
    this.values![kind] = value;
    unawaited(this._page[kind].write(value), this._page.title);
  }
}

/** A time that is not offered any more is shown all the same. */
const withStored = (choices: Choices, stored: number, unit: string): Choices =>
  choices.some(([value]) => value === stored) ? choices : [...choices, [stored, `${stored} ${unit}`]];

/** How long before an event its alert comes: four pages of one design. */
const aheadOptions = (page: AheadPage) =>
  observer(() => {
    const [{ values, change }] = useState(() => new AheadOptionsState(page));
    const row = (label: string, kind: Kind, choices: Choices, unit: string, help?: string) => (
      <SelectRow
        label={label}
        value={values![kind]}
        options={withStored(choices, values![kind], unit)}
        onChange={(value) => change(kind, value)}
        help={help}
      />
    );
    return (
      <PageFrame title={page.title}>
        {values ? (
          <div className="k-form">
            <p style={{ padding: "4px 0 12px" }}>
              Here you can specify your preferred notification trigger time before {page.before}
            </p>
            {row("Notification", "notification", page.seconds, "seconds")}
            {row("Alarm", "alarm", page.minutes, "minutes", "(alarms are set on the minute)")}
            {row("Timer", "timer", page.seconds, "seconds")}
          </div>
        ) : (
          <Loading />
        )}
      </PageFrame>
    );
  });

export const HospitalAheadOptions = aheadOptions(hospital);
export const JailAheadOptions = aheadOptions(jail);
export const RaceStartAheadOptions = aheadOptions(raceStart);
export const WarAheadOptions = aheadOptions(war);
