/*
 * Fetches new data for the widgets on the home screen and stores it for them.
 * `fetchAndPersistWidgetData` decides whether a new run is needed or an earlier one will do, and
 * `refresh` carries it out for the stored player. The `latest` map links the two: it lets callers
 * share a run, and it lets a run notice that a newer one has replaced it, after which it saves
 * nothing more. Each widget is fetched separately, so one can fail without holding up the other.
 */
import { OwnProfileBasic, ownProfileBasicFromJson } from "../../src/models/profile/own_profile_basic.ts";
import type { HomeWidgets, WidgetValues } from "../../src/platform/home_widgets.ts";
import { platform } from "../../src/platform/platform.ts";
import { ApiCallsV1 } from "../../src/providers/api/api_calls_v1.ts";
import { ApiError } from "../../src/providers/api/api_error.ts";
import { BackgroundPrefs } from "../../src/services/background_prefs.ts";
import { TimeFormatter } from "../../src/services/time_formatter.ts";
import { clock } from "../../src/utils/clock.ts";
import { errorText, log } from "../../src/utils/log.ts";
import { pause } from "../../src/utils/pause.ts";
import { mainWidgetValues, type Times } from "./main_widget.ts";
import { noWar, rankedWarValues } from "./ranked_war_widget.ts";

const secondTryAfter = 5;
/**
 * Maximum age of values that need no refresh. Otherwise users who often return to the app would use up the game's
 * request limit.
 */
const freshMs = 60_000;

interface Run {
  /** Identifies the player and the placed widgets. */
  about: string;
  /**
   * When the run began, not when it ended, so the age of its values includes the time taken by the
   * requests.
   */
  at: number;
  isOver: boolean;
  done: Promise<void>;
}
/** The latest refresh, by platform. */
const latest = new WeakMap<HomeWidgets, Run>();

export async function getInstalledWidgetsInfo() {
  const placed = await platform().widgets.placed();
  return {
    mainWidgetInstalled: placed.includes("HomeWidgetZendraKuvo"),
    rankedWarWidgetInstalled: placed.includes("HomeWidgetRankedWar"),
  };
}
type InstalledWidgetsInfo = Awaited<ReturnType<typeof getInstalledWidgetsInfo>>;

/**
 * Empty or unreadable details give an empty record instead of an error. A failure to load them
 * isn't caught, as that call stands before the `try`.
 */
export async function storedPlayer(): Promise<OwnProfileBasic> {
  const details = await BackgroundPrefs.getOwnDetails();
  try {
    return details === "" ? OwnProfileBasic.empty() : ownProfileBasicFromJson(details);
  } catch {
    return OwnProfileBasic.empty();
  }
}

/**
 * Anything stored other than "24" means the 12-hour clock, and anything other than "zendra" means
 * local time.
 */
async function playersTimes(): Promise<Times> {
  const format = (await BackgroundPrefs.getDefaultTimeFormat()) === "24" ? "h24" : "h12";
  return { format, zone: (await BackgroundPrefs.getDefaultTimeZone()) === "zendra" ? "zendraTime" : "localTime" };
}

/**
 * Switches from the main layout to the error layout. The other keys aren't mentioned, so this set
 * carries no new player data.
 */
const mainError = (text: string): WidgetValues => ({
  main_layout_visibility: false,
  error_layout_visibility: true,
  error_message: text,
});

async function refreshMainKuvoWidgetData(apiKey: string, times: Times): Promise<WidgetValues> {
  let reply = await ApiCallsV1.getAppWidgetInfo(apiKey);
  // Only error 100 leads to a second try, and only once. Any other error, or an error in the
  // second reply, goes straight into the widget.
  if (reply instanceof ApiError && reply.errorId === 100) {
    log("Widget timed out, retrying once after 5 seconds");
    await pause(secondTryAfter);
    reply = await ApiCallsV1.getAppWidgetInfo(apiKey);
  }
  if (reply instanceof ApiError) return mainError(`API error: ${reply.zendraErrorDetails}`);
  const values = mainWidgetValues(reply, times, await BackgroundPrefs.getActiveShortcutsList());
  return { main_layout_visibility: true, error_layout_visibility: false, ...values, ...updatedNow(times) };
}

async function refreshRankedWarWidgetData(player: OwnProfileBasic, times: Times): Promise<WidgetValues> {
  const reply = await ApiCallsV1.getAppWidgetRankedWars(player.userApiKey);
  // The error is shown beside the former values, as the war goes on.
  if (reply instanceof ApiError) return { rw_error: `API error: ${reply.zendraErrorDetails}` };
  // The empty text removes an error left by an earlier refresh.
  return { rw_error: "", ...rankedWarValues(reply, player, times.zone) };
}

const updatedNow = ({ format, zone }: Times) => ({
  last_updated: new TimeFormatter(clock.date(), format, zone).formatHour,
});

async function refresh(placed: InstalledWidgetsInfo, player: OwnProfileBasic, isLatest: () => boolean) {
  const { widgets } = platform();
  /** Saves the values, unless a newer refresh has begun meanwhile, e.g. for another player. */
  const save = async (values: WidgetValues) => void (isLatest() && (await widgets.save(values)));
  // Catches whatever goes wrong in one widget's work. Otherwise `Promise.all` would reject at
  // once, and the final save that ends the reloading state would be skipped.
  const attempt = async (work: Promise<WidgetValues>) => {
    try {
      await save(await work);
    } catch (error) {
      log(`ERROR AT API WIDGET: ${errorText(error)}`);
    }
  };
  // Without an API key the id is 0, so signing out counts as a change of player too.
  const playerId = player.userApiKey === "" ? 0 : (player.playerId ?? 0);
  const known = await widgets.read("player");
  // Must come before the first save, so that a former player's values are dropped before new ones
  // arrive.
  if (known !== playerId && isLatest()) await widgets.forget();
  if (player.userApiKey === "") {
    const error = "No API key found!";
    await save({ ...mainError(error), ...noWar, rw_error: error, player: playerId, reloading: false });
    return;
  }
  // Saved before the requests, so if they fail, the next refresh still recognises the player and
  // keeps the values.
  await save({ player: playerId });
  const times = await playersTimes();
  await Promise.all([
    placed.mainWidgetInstalled && attempt(refreshMainKuvoWidgetData(player.userApiKey, times)),
    placed.rankedWarWidgetInstalled && attempt(refreshRankedWarWidgetData(player, times)),
  ]);
  // Comes after both widgets are done, whether they succeeded or not.
  await save({ reloading: false });
}

/**
 * Refreshes the values of the placed widgets. Simultaneous calls share one refresh. `acceptRecent`: does nothing if the
 * last refresh was less than a minute ago.
 */
export async function fetchAndPersistWidgetData(orFresh = false): Promise<void> {
  const placed = await getInstalledWidgetsInfo();
  if (!placed.mainWidgetInstalled && !placed.rankedWarWidgetInstalled) return;
  const player = await storedPlayer();
  // A different key or a newly placed widget changes this text, so an earlier run is not reused
  // for it.
  const about = JSON.stringify([player.userApiKey, placed]);
  const { widgets } = platform();
  // There is no `await` from here until the new run is in the map, so two calls can't both find it
  // missing and start their own.
  const last = latest.get(widgets);
  // A run still under way is shared in any case. A finished one is reused only on request and if
  // it began under 60 seconds ago: after 59 seconds its promise is returned, after 60 a new run
  // starts.
  if (last?.about === about && (!last.isOver || (orFresh && clock.since(last.at) < freshMs))) return last.done;
  const run: Run = { about, at: clock.now(), isOver: false, done: Promise.resolve() };
  latest.set(widgets, run);
  // `finally` marks the run as over even if it fails. Otherwise later calls with the same key
  // would keep getting its rejected promise and never start another.
  run.done = refresh(placed, player, () => latest.get(widgets) === run).finally(() => {
    run.isOver = true;
  });
  return run.done;
}
