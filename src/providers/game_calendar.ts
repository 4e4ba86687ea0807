import { makeAutoObservable, observableRef, when } from "mobx";
import { find, the } from "../config/registry.ts";
import { type ZendraCalendarActivity, ZendraCalendarResponse } from "../models/api_v2/user_responses.ts";
import { prefs } from "../services/prefs.ts";
import { clock } from "../utils/clock.ts";
import { readJsonObject, writeJson } from "../utils/exact_json.ts";
import { errorText, log } from "../utils/log.ts";

const dayMs = 86_400_000;

/** The game's events and competitions, which the game clock highlights. Fetched once a day and stored. */
export class GameCalendar {
  activities: ZendraCalendarActivity[] = [];
  /**
   * The user's own start time for events, in milliseconds after midnight. Events without a fixed start begin at a
   * different time of day for each player.
   */
  private _userEventStartMsAfterMidnight = 0;
  /**
   * Number of `loadThenUpdateOutdatedCalendar` calls so far. An older call stops when a newer one has begun, as the
   * user may have changed.
   */
  private _loadCount = 0;

  constructor() {
    makeAutoObservable(this, { activities: observableRef }, { autoBind: true });
  }

  /** Returns the title of the event or competition that runs at this time (epoch milliseconds). */
  getEventTitleAt(ms: number): string | undefined {
    const currentActivity = this.activities.find((activity) => {
      const shiftMs = activity.fixedStartTime === false ? this._userEventStartMsAfterMidnight : 0;
      return ms >= activity.start * 1000 + shiftMs && ms < activity.end * 1000 + shiftMs;
    });
    return currentActivity?.title;
  }

  /**
   * Loads the stored calendar, and fetches a new one if that is missing, incomplete or more than a day old. The fetch
   * waits until the user has a valid API key, which may take forever: callers that must go on don't await it.
   */
  async loadThenUpdateOutdatedCalendar() {
    const loadNumber = ++this._loadCount;
    let storedCalendar: ZendraCalendarResponse | null = null;
    const text = await prefs.getZendraCalendarModel();
    try {
      if (text !== "") storedCalendar = ZendraCalendarResponse.fromJson(readJsonObject(text));
    } catch (error) {
      log(`The stored calendar can't be read: ${errorText(error)}`);
    }
    this._setCalendarInMemory(storedCalendar, await prefs.getZendraCalendarOwnStart());
    const isFresh = clock.getMsSince(await prefs.getZendraCalendarLastUpdate()) < dayMs;
    const isComplete = this.activities.every((activity) => activity.fixedStartTime !== null);
    if (storedCalendar && isFresh && isComplete) return;
    // Waits for a valid API key, without which the game rejects requests.
    await when(() => the("UserController").isApiKeyValid);
    if (loadNumber !== this._loadCount) return;
    const fetchedCalendar = await find("ApiCallsV2")?.getZendraCalendar_v2();
    if (!fetchedCalendar) return;
    const userCalendar = await find("ApiCallsV2")?.getUserCalendar_v2();
    if (loadNumber !== this._loadCount) return;
    if (!userCalendar) {
      // Stores nothing without the user's start time, so that the next start or return to the app fetches it again.
      this._setCalendarInMemory(fetchedCalendar, this._userEventStartMsAfterMidnight);
      return;
    }
    const [, hours, minutes] = /^(\d\d?):(\d\d)/.exec(userCalendar.calendar.startTime) ?? [];
    const userStartMs = (Number(hours ?? 0) * 60 + Number(minutes ?? 0)) * 60_000;
    this._setCalendarInMemory(fetchedCalendar, userStartMs);
    await prefs.setZendraCalendarOwnStart(userStartMs);
    await prefs.setZendraCalendarModel(writeJson(ZendraCalendarResponse.toJson(fetchedCalendar)));
    await prefs.setZendraCalendarLastUpdate(clock.now());
  }

  /** Fetches the calendar again after a change of players: start times differ between players. */
  async reloadForNewPlayer() {
    await prefs.setZendraCalendarLastUpdate(0);
    await this.loadThenUpdateOutdatedCalendar();
  }

  private _setCalendarInMemory(calendar: ZendraCalendarResponse | null, ownStartMs: number) {
    this._userEventStartMsAfterMidnight = ownStartMs;
    if (calendar) this.activities = [...calendar.calendar.competitions, ...calendar.calendar.events];
  }
}
