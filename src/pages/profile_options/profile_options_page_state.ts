import { makeAutoObservable, observableRef } from "mobx";
import { the } from "../../config/registry.ts";
import type { StatsChartZendraStats } from "../../models/profile/stats_chart_model.ts";
import { prefs } from "../../utils/prefs.ts";
import { unawaited } from "../../utils/unawaited.ts";

const startValues = {
  showHeaderWallet: true,
  showHeaderIcons: true,
  dedicatedTravelCard: true,
  hideProfileFab: false,
  expandEvents: false,
  eventsShowNumber: 25,
  expandMessages: false,
  messagesShowNumber: 25,
  expandBasicInfo: false,
  expandNetworth: false,
};
type Values = typeof startValues;

/** What the dashboard reads anew when this page closes; everything else on it goes through `SettingsProvider`. */
const writers: { [K in keyof Values]: (value: Values[K]) => Promise<void> } = {
  showHeaderWallet: prefs.setShowHeaderWallet,
  showHeaderIcons: prefs.setShowHeaderIcons,
  dedicatedTravelCard: prefs.setDedicatedTravelCard,
  hideProfileFab: prefs.setHideProfileFab,
  expandEvents: prefs.setExpandEvents,
  eventsShowNumber: prefs.setEventsShowNumber,
  expandMessages: prefs.setExpandMessages,
  messagesShowNumber: prefs.setMessagesShowNumber,
  expandBasicInfo: prefs.setExpandBasicInfo,
  expandNetworth: prefs.setExpandNetworth,
};

export class ProfileOptionsPageState {
  restored = false;
  values: Values = startValues;
  sectionOrder: readonly string[] = [];

  constructor() {
    makeAutoObservable(this, { values: observableRef, sectionOrder: observableRef }, { autoBind: true });
    unawaited(this._restorePreferences(), "profile options");
  }

  private async _restorePreferences() {
    const values: Values = {
      showHeaderWallet: await prefs.getShowHeaderWallet(),
      showHeaderIcons: await prefs.getShowHeaderIcons(),
      dedicatedTravelCard: await prefs.getDedicatedTravelCard(),
      hideProfileFab: await prefs.getHideProfileFab(),
      expandEvents: await prefs.getExpandEvents(),
      eventsShowNumber: await prefs.getEventsShowNumber(),
      expandMessages: await prefs.getExpandMessages(),
      messagesShowNumber: await prefs.getMessagesShowNumber(),
      expandBasicInfo: await prefs.getExpandBasicInfo(),
      expandNetworth: await prefs.getExpandNetworth(),
    };
    this._restored(values, await prefs.getProfileSectionOrder());
  }
  private _restored(values: Values, sectionOrder: readonly string[]) {
    Object.assign(this, { values, sectionOrder, restored: true });
  }

  change<K extends keyof Values>(name: K, value: Values[K]) {
    this.values = { ...this.values, [name]: value };
    unawaited(writers[name](value), name);
  }

  /** `to` counts in the order without the moved card. */
  moveSection(from: number, to: number) {
    this.sectionOrder = this.sectionOrder.toSpliced(from, 1).toSpliced(to, 0, this.sectionOrder[from]!);
    unawaited(prefs.setProfileSectionOrder(this.sectionOrder), "card order");
  }
}

export function showStatsChart(on: boolean) {
  const settings = the("SettingsProvider");
  settings.setZendraStatsChartEnabled(on);
  // Switching it off and on again is the player's way to a fresh download.
  if (!on) settings.setZendraStatsChartDateTime(0);
}

/** Months and label; 0: all there is. */
export type ChartRange = readonly [months: number, label: string];

/** Each with the months that the data must span for it. */
const ranges: readonly (readonly [...ChartRange, over: number])[] = [
  [3, "3 Months", Number.NEGATIVE_INFINITY],
  [6, "6 Months", 5],
  [12, "1 Year", 11],
  [24, "2 Years", 23],
  [36, "3 Years", 35],
  [0, "All Time", 25],
];
const monthSeconds = 30 * 86_400;

/** The ranges that the player's data allows; without data all of them. */
export function chartRanges(chart: StatsChartZendraStats | null): { options: ChartRange[]; known: boolean } {
  const times = (chart?.data ?? []).flatMap(({ timestamp }) => timestamp ?? []);
  const known = times.length > 0;
  const span = known
    ? times.reduce((a, b) => Math.max(a, b)) - times.reduce((a, b) => Math.min(a, b))
    : Number.POSITIVE_INFINITY;
  const months = span / monthSeconds;
  const fitting = ranges.filter(([, , over]) => months > over);
  return { options: fitting.map(([value, label]) => [value, label] as const), known };
}
