import { makeAutoObservable, observableRef, when } from "mobx";
import { find, the } from "../config/registry.ts";
import { type ZendraCalendarActivity, ZendraCalendarResponse } from "../models/api_v2/user_replies.ts";
import { prefs } from "../services/prefs.ts";
import { clock } from "../utils/clock.ts";
import { readJsonObject, writeJson } from "../utils/exact_json.ts";
import { errorText, log } from "../utils/log.ts";

const dayMs = 86_400_000;

/** The game's events and competitions, which the game clock marks. Fetched once a day and kept. */
export class GameCalendar {
  activities: ZendraCalendarActivity[] = [];
  /** Events without a fixed start begin for each player at a time of day of their own: milliseconds after midnight. */
  private _ownStartMs = 0;
  /** Only the newest counts: an earlier one may have asked for another player. */
  private _loads = 0;

  constructor() {
    makeAutoObservable(this, { activities: observableRef }, { autoBind: true });
  }

  /** The title of an activity that runs at this moment. */
  eventAt(ms: number): string | undefined {
    const running = this.activities.find((activity) => {
      const shift = activity.fixedStartTime === false ? this._ownStartMs : 0;
      return ms >= activity.start * 1000 + shift && ms < activity.end * 1000 + shift;
    });
    return running?.title;
  }

  async load() {
    const load = ++this._loads;
    let stored: ZendraCalendarResponse | null = null;
    const text = await prefs.getZendraCalendarModel();
    try {
      if (text !== "") stored = ZendraCalendarResponse.fromJson(readJsonObject(text));
    } catch (error) {
      log(`The stored calendar can't be read: ${errorText(error)}`);
    }
    this._take(stored, await prefs.getZendraCalendarOwnStart());
    const isFresh = clock.since(await prefs.getZendraCalendarLastUpdate()) < dayMs;
    const isWhole = this.activities.every((activity) => activity.fixedStartTime !== null);
    if (stored && isFresh && isWhole) return;
    // The game answers only whoever has a key.
    await when(() => the("UserController").isApiKeyValid);
    if (load !== this._loads) return;
    const fresh = await find("ApiCallsV2")?.getZendraCalendar_v2();
    if (!fresh) return;
    const own = await find("ApiCallsV2")?.getUserCalendar_v2();
    if (load !== this._loads) return;
    if (!own) {
      // The next start or return asks again.
      this._take(fresh, this._ownStartMs);
      return;
    }
    const [, hours, minutes] = /^(\d\d?):(\d\d)/.exec(own.calendar.startTime) ?? [];
    const ownStartMs = (Number(hours ?? 0) * 60 + Number(minutes ?? 0)) * 60_000;
    this._take(fresh, ownStartMs);
    await prefs.setZendraCalendarOwnStart(ownStartMs);
    await prefs.setZendraCalendarModel(writeJson(ZendraCalendarResponse.toJson(fresh)));
    await prefs.setZendraCalendarLastUpdate(clock.now());
  }

  /** Another player has a start time of their own. */
  async takePlayer() {
    await prefs.setZendraCalendarLastUpdate(0);
    await this.load();
  }

  private _take(calendar: ZendraCalendarResponse | null, ownStartMs: number) {
    this._ownStartMs = ownStartMs;
    if (calendar) this.activities = [...calendar.calendar.competitions, ...calendar.calendar.events];
  }
}
