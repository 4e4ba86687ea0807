import { OwnProfileBasic, ownProfileBasicFromJson } from "../../src/models/profile/own_profile_basic.ts";
import type { HomeWidgets, WidgetValues } from "../../src/platform/home_widgets.ts";
import { platform } from "../../src/platform/platform.ts";
import { ApiCallsV1 } from "../../src/providers/api/api_calls_v1.ts";
import { ApiError } from "../../src/providers/api/api_error.ts";
import { BackgroundPrefs } from "../../src/services/background_prefs.ts";
import { TimeFormatter } from "../../src/services/time_formatter.ts";
import { clock } from "../../src/utils/clock.ts";
import { errorText, log } from "../../src/utils/log.ts";
import { pauseForSeconds } from "../../src/utils/pause.ts";
import { getMainWidgetValues, type TimeDisplaySettings } from "./main_widget.ts";
import { getRankedWarValues, noWarValues } from "./ranked_war_widget.ts";

const retryDelaySeconds = 5;
/**
 * Maximum age of values that need no refresh. Otherwise users who often return to the app would use up the game's
 * request limit.
 */
const maxFreshAgeMs = 60_000;

interface RefreshRun {
  /** Identifies the user and the placed widgets. */
  userAndWidgetsKey: string;
  startedAt: number;
  isFinished: boolean;
  /** Whether the game has rejected the user's API key. */
  isKeyRejected: boolean;
  whenFinished: Promise<void>;
}
/** The latest refresh. Keyed by the platform's widget service, as tests create several. */
const latestRefreshRunByWidgetService = new WeakMap<HomeWidgets, RefreshRun>();

/** Whether the game has rejected the user's API key in the latest refresh. */
export const wasKeyRejectedInLatestRefresh = () =>
  latestRefreshRunByWidgetService.get(platform().widgets)?.isKeyRejected === true;

export async function getInstalledWidgetsInfo() {
  const placedWidgets = await platform().widgets.getRecentlyOpenWidgets();
  return {
    mainWidgetInstalled: placedWidgets.includes("HomeWidgetZendraKuvo"),
    rankedWarWidgetInstalled: placedWidgets.includes("HomeWidgetRankedWar"),
  };
}
type InstalledWidgetsInfo = Awaited<ReturnType<typeof getInstalledWidgetsInfo>>;

export async function readStoredPlayer(): Promise<OwnProfileBasic> {
  const storedProfile = await BackgroundPrefs.getOwnDetails();
  try {
    return storedProfile === "" ? OwnProfileBasic.createEmptyRecord() : ownProfileBasicFromJson(storedProfile);
  } catch {
    return OwnProfileBasic.createEmptyRecord();
  }
}

export async function readTimeSettings(): Promise<TimeDisplaySettings> {
  const timeFormat = (await BackgroundPrefs.getDefaultTimeFormat()) === "24" ? "h24" : "h12";
  return {
    timeFormat,
    timeZone: (await BackgroundPrefs.getDefaultTimeZone()) === "zendra" ? "zendraTime" : "localTime",
  };
}

const createMainWidgetErrorValues = (text: string): WidgetValues => ({
  main_layout_visibility: false,
  error_layout_visibility: true,
  error_message: text,
});

/** Returns the error's text for the widgets. Notes in the run if the game has rejected the API key. */
function getErrorTextAndNoteRejectedKey(error: ApiError, run: RefreshRun): string {
  if (error.isKeyRejected) run.isKeyRejected = true;
  return `API error: ${error.zendraErrorDetails}`;
}

/**
 * Sends a request again at once if the game rejects the API key. A single wrong response must not stop the refreshes.
 */
async function confirmKeyRejection<T>(sendRequest: () => Promise<T | ApiError>): Promise<T | ApiError> {
  const reply = await sendRequest();
  return reply instanceof ApiError && reply.isKeyRejected ? sendRequest() : reply;
}

/** Fetches the data of the main widget and returns its new values, which the caller saves. */
async function refreshMainKuvoWidgetData(
  apiKey: string,
  timeSettings: TimeDisplaySettings,
  run: RefreshRun,
): Promise<WidgetValues> {
  const fetchInfo = () => confirmKeyRejection(() => ApiCallsV1.getAppWidgetInfo(apiKey));
  let reply = await fetchInfo();
  if (reply instanceof ApiError && reply.errorId === 100) {
    log("Widget timed out, retrying once after 5 seconds");
    await pauseForSeconds(retryDelaySeconds);
    reply = await fetchInfo();
  }
  if (reply instanceof ApiError) return createMainWidgetErrorValues(getErrorTextAndNoteRejectedKey(reply, run));
  const values = getMainWidgetValues(reply, timeSettings, await BackgroundPrefs.getActiveShortcutsList());
  return {
    main_layout_visibility: true,
    error_layout_visibility: false,
    ...values,
    ...getUpdateTimeValues(timeSettings),
  };
}

/** Fetches the data of the ranked-war widget and returns its new values, which the caller saves. */
async function refreshRankedWarWidgetData(
  player: OwnProfileBasic,
  timeSettings: TimeDisplaySettings,
  run: RefreshRun,
): Promise<WidgetValues> {
  const reply = await confirmKeyRejection(() => ApiCallsV1.getAppWidgetRankedWars(player.userApiKey));
  // Changes only the error text, so that the widget keeps showing the war's last values.
  if (reply instanceof ApiError) return { rw_error: getErrorTextAndNoteRejectedKey(reply, run) };
  return { rw_error: "", ...getRankedWarValues(reply, player, timeSettings.timeZone) };
}

const getUpdateTimeValues = ({ timeFormat, timeZone }: TimeDisplaySettings) => ({
  last_updated: new TimeFormatter(clock.date(), timeFormat, timeZone).formatHour,
});

/** Fetches and saves new values for the widgets, however old the present ones are. */
async function refreshWidgetsWithoutAgeCheck(
  installedWidgets: InstalledWidgetsInfo,
  player: OwnProfileBasic,
  run: RefreshRun,
) {
  const { widgets } = platform();
  const isLatest = () => latestRefreshRunByWidgetService.get(widgets) === run;
  /** Saves the values, unless a newer refresh has begun meanwhile, e.g. for another player. */
  const saveIfLatest = async (values: WidgetValues) => void (isLatest() && (await widgets.saveValues(values)));
  const saveOrLogError = async (work: Promise<WidgetValues>) => {
    try {
      await saveIfLatest(await work);
    } catch (error) {
      log(`ERROR AT API WIDGET: ${errorText(error)}`);
    }
  };
  const playerId = player.userApiKey === "" ? 0 : (player.playerId ?? 0);
  const knownPlayerId = await widgets.readValue("player");
  if (knownPlayerId !== playerId && isLatest()) await widgets.deletePlayerValues();
  if (player.userApiKey === "") {
    const error = "No API key found!";
    await saveIfLatest({
      ...createMainWidgetErrorValues(error),
      ...noWarValues,
      rw_error: error,
      player: playerId,
      reloading: false,
    });
    return;
  }
  await saveIfLatest({ player: playerId });
  const timeSettings = await readTimeSettings();
  await Promise.all([
    installedWidgets.mainWidgetInstalled &&
      saveOrLogError(refreshMainKuvoWidgetData(player.userApiKey, timeSettings, run)),
    installedWidgets.rankedWarWidgetInstalled && saveOrLogError(refreshRankedWarWidgetData(player, timeSettings, run)),
  ]);
  await saveIfLatest({ reloading: false });
}

/**
 * Refreshes the values of the placed widgets. Simultaneous calls share one refresh. `acceptRecent`: does nothing if the
 * last refresh was less than a minute ago.
 */
export async function fetchAndPersistWidgetData(acceptRecent = false): Promise<void> {
  const installedWidgets = await getInstalledWidgetsInfo();
  if (!installedWidgets.mainWidgetInstalled && !installedWidgets.rankedWarWidgetInstalled) return;
  const player = await readStoredPlayer();
  const userAndWidgetsKey = JSON.stringify([player.userApiKey, installedWidgets]);
  const { widgets } = platform();
  const lastRun = latestRefreshRunByWidgetService.get(widgets);
  if (
    lastRun?.userAndWidgetsKey === userAndWidgetsKey &&
    (!lastRun.isFinished || (acceptRecent && clock.getMsSince(lastRun.startedAt) < maxFreshAgeMs))
  )
    return lastRun.whenFinished;
  const newRun: RefreshRun = {
    userAndWidgetsKey,
    startedAt: clock.now(),
    isFinished: false,
    isKeyRejected: false,
    whenFinished: Promise.resolve(),
  };
  latestRefreshRunByWidgetService.set(widgets, newRun);
  newRun.whenFinished = refreshWidgetsWithoutAgeCheck(installedWidgets, player, newRun).finally(() => {
    newRun.isFinished = true;
  });
  return newRun.whenFinished;
}
