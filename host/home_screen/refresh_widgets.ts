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
import { getMainWidgetValues, type TimeSettings } from "./main_widget.ts";
import { getRankedWarValues, noWarValues } from "./ranked_war_widget.ts";

const retryDelaySeconds = 5;
/**
 * Maximum age of values that need no refresh. Otherwise users who often return to the app would use up the game's
 * request limit.
 */
const maxRecentMs = 60_000;

interface RefreshRun {
  /** Identifies the player and the placed widgets. */
  subject: string;
  at: number;
  isOver: boolean;
  done: Promise<void>;
}
/** The latest refresh, by platform. */
const latestRuns = new WeakMap<HomeWidgets, RefreshRun>();

export async function getInstalledWidgetsInfo() {
  const placed = await platform().widgets.placed();
  return {
    mainWidgetInstalled: placed.includes("HomeWidgetZendraKuvo"),
    rankedWarWidgetInstalled: placed.includes("HomeWidgetRankedWar"),
  };
}
type InstalledWidgetsInfo = Awaited<ReturnType<typeof getInstalledWidgetsInfo>>;

export async function readStoredPlayer(): Promise<OwnProfileBasic> {
  const details = await BackgroundPrefs.getOwnDetails();
  try {
    return details === "" ? OwnProfileBasic.empty() : ownProfileBasicFromJson(details);
  } catch {
    return OwnProfileBasic.empty();
  }
}

async function readTimeSettings(): Promise<TimeSettings> {
  const format = (await BackgroundPrefs.getDefaultTimeFormat()) === "24" ? "h24" : "h12";
  return { format, zone: (await BackgroundPrefs.getDefaultTimeZone()) === "zendra" ? "zendraTime" : "localTime" };
}

const createErrorValues = (text: string): WidgetValues => ({
  main_layout_visibility: false,
  error_layout_visibility: true,
  error_message: text,
});

async function refreshMainKuvoWidgetData(apiKey: string, times: TimeSettings): Promise<WidgetValues> {
  let reply = await ApiCallsV1.getAppWidgetInfo(apiKey);
  if (reply instanceof ApiError && reply.errorId === 100) {
    log("Widget timed out, retrying once after 5 seconds");
    await pause(retryDelaySeconds);
    reply = await ApiCallsV1.getAppWidgetInfo(apiKey);
  }
  if (reply instanceof ApiError) return createErrorValues(`API error: ${reply.zendraErrorDetails}`);
  const values = getMainWidgetValues(reply, times, await BackgroundPrefs.getActiveShortcutsList());
  return { main_layout_visibility: true, error_layout_visibility: false, ...values, ...getUpdateTime(times) };
}

async function refreshRankedWarWidgetData(player: OwnProfileBasic, times: TimeSettings): Promise<WidgetValues> {
  const reply = await ApiCallsV1.getAppWidgetRankedWars(player.userApiKey);
  // The error is shown beside the former values, as the war goes on.
  if (reply instanceof ApiError) return { rw_error: `API error: ${reply.zendraErrorDetails}` };
  return { rw_error: "", ...getRankedWarValues(reply, player, times.zone) };
}

const getUpdateTime = ({ format, zone }: TimeSettings) => ({
  last_updated: new TimeFormatter(clock.date(), format, zone).formatHour,
});

async function refreshWidgets(placed: InstalledWidgetsInfo, player: OwnProfileBasic, isLatest: () => boolean) {
  const { widgets } = platform();
  /** Saves the values, unless a newer refresh has begun meanwhile, e.g. for another player. */
  const save = async (values: WidgetValues) => void (isLatest() && (await widgets.save(values)));
  const attempt = async (work: Promise<WidgetValues>) => {
    try {
      await save(await work);
    } catch (error) {
      log(`ERROR AT API WIDGET: ${errorText(error)}`);
    }
  };
  const playerId = player.userApiKey === "" ? 0 : (player.playerId ?? 0);
  const knownPlayerId = await widgets.read("player");
  if (knownPlayerId !== playerId && isLatest()) await widgets.forget();
  if (player.userApiKey === "") {
    const error = "No API key found!";
    await save({ ...createErrorValues(error), ...noWarValues, rw_error: error, player: playerId, reloading: false });
    return;
  }
  await save({ player: playerId });
  const times = await readTimeSettings();
  await Promise.all([
    placed.mainWidgetInstalled && attempt(refreshMainKuvoWidgetData(player.userApiKey, times)),
    placed.rankedWarWidgetInstalled && attempt(refreshRankedWarWidgetData(player, times)),
  ]);
  await save({ reloading: false });
}

/**
 * Refreshes the values of the placed widgets. Simultaneous calls share one refresh. `acceptRecent`: does nothing if the
 * last refresh was less than a minute ago.
 */
export async function fetchAndPersistWidgetData(acceptRecent = false): Promise<void> {
  const placed = await getInstalledWidgetsInfo();
  if (!placed.mainWidgetInstalled && !placed.rankedWarWidgetInstalled) return;
  const player = await readStoredPlayer();
  const subject = JSON.stringify([player.userApiKey, placed]);
  const { widgets } = platform();
  const lastRun = latestRuns.get(widgets);
  if (
    lastRun?.subject === subject &&
    (!lastRun.isOver || (acceptRecent && clock.getElapsedMs(lastRun.at) < maxRecentMs))
  )
    return lastRun.done;
  const run: RefreshRun = { subject, at: clock.now(), isOver: false, done: Promise.resolve() };
  latestRuns.set(widgets, run);
  run.done = refreshWidgets(placed, player, () => latestRuns.get(widgets) === run).finally(() => {
    run.isOver = true;
  });
  return run.done;
}
