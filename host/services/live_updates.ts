import { join } from "node:path";
import type { LiveUpdate, LiveUpdateKind, LiveUpdates } from "../../src/platform/live_updates.ts";
import type { NotificationChannel } from "../../src/platform/notifications.ts";
import { formatHoursAndMinutes } from "../../src/services/travel/flights.ts";
import { clock, taskTicker } from "../../src/utils/clock.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import type { HostContext } from "../context.ts";
import { JsonFileStore } from "../files/json_file_store.ts";
import { getNotificationService } from "./notifications.ts";
import { getSchedule } from "./schedule.ts";

/** What is stored for each kind of live update. */
interface StoredKindState {
  /** The update on display. */
  shown?: LiveUpdate;
  /** The last update that the user dismissed or that has ended. `at`: when, in epoch milliseconds. */
  over?: Pick<LiveUpdate, "subject" | "to"> & { at: number };
}

/** How long an ended update is remembered. No flight or race takes longer. */
const endedUpdateMemoryMs = 6 * 3_600_000;
/** Maximum difference between two times for the same event, as the game corrects its times slightly. */
const maxSameEventTimeDifferenceMs = 180_000;

const notificationPurpose = "live update";
const notificationFieldsByKind = {
  travel: { id: 1, icon: "notification_travel", color: 0xff2196f3, payload: "liveTravel" },
  racing: { id: 2, icon: "notification_racing", color: 0xffef6c00, payload: "racing" },
};
const liveUpdateKindNames = Object.keys(notificationFieldsByKind) as LiveUpdateKind[];
const liveUpdateChannel: NotificationChannel = {
  id: "Live updates",
  name: "Live updates",
  description: "The flight or race that is under way, without a sound",
  importance: "low",
  sound: false,
};

/** Stores the live updates, changes their texts in time and ends them, with or without a client. */
class LiveUpdateService implements LiveUpdates {
  private readonly _hostContext: HostContext;
  private readonly _store: JsonFileStore<StoredKindState>;

  constructor(context: HostContext) {
    this._hostContext = context;
    this._store = new JsonFileStore(join(context.folder, "host", "live_updates.json"));
    getSchedule(context).setHandler<LiveUpdateKind>(notificationPurpose, (kind) => this._showNextStageOrEnd(kind));
    const removeListeners = [
      context.addHostEventListener("notification.gone", (one) => {
        const kind =
          one.purpose === notificationPurpose &&
          liveUpdateKindNames.find((each) => notificationFieldsByKind[each].id === one.id);
        if (kind) unawaited(this._endAndRememberAsOver(kind, "dismissed"), notificationPurpose);
      }),
      taskTicker.runEverySeconds(60, () =>
        Promise.all(liveUpdateKindNames.map((kind) => this._updateDesktopCountdown(kind))),
      ),
    ];
    context.onShutdown(() => removeListeners.map((stop) => stop()));
  }

  async show(kind: LiveUpdateKind, update: LiveUpdate) {
    const { shown, over } = await this._readKindState(kind);
    const isAlreadyOver =
      !update.isTest &&
      over?.subject === update.subject &&
      Math.abs((over.to ?? 0) - (update.to ?? 0)) < maxSameEventTimeDifferenceMs &&
      clock.getMsSince(over.at) < endedUpdateMemoryMs;
    if (isAlreadyOver) return "over";
    await this._showUpdate(kind, update, shown);
    return shown ? "updated" : "started";
  }

  async end(kind: LiveUpdateKind) {
    if (!(await this._readKindState(kind)).shown) return;
    await this._store.updateValues((all) => void all.set(kind, { over: all.get(kind)?.over }));
    await getSchedule(this._hostContext).removeEntry(notificationPurpose, kind);
    await getNotificationService(this._hostContext).cancel(notificationPurpose, notificationFieldsByKind[kind].id);
    this._hostContext.emitToHostAndClient("liveUpdate", { kind, update: null });
  }

  async getShownUpdate(kind: LiveUpdateKind) {
    return (await this._readKindState(kind)).shown ?? null;
  }

  private async _readKindState(kind: LiveUpdateKind): Promise<StoredKindState> {
    return (await this._store.readValues()).get(kind) ?? {};
  }

  private async _showUpdate(kind: LiveUpdateKind, update: LiveUpdate, previousUpdate?: LiveUpdate) {
    const { title, body, from, to, flight } = update;
    await this._store.updateValues((all) => {
      // Forgets the ended update when another one is shown. Most races have the same texts, so the next race would
      // otherwise count as ended.
      const endedUpdate = update.isTest ? all.get(kind)?.over : undefined;
      all.set(kind, { shown: update, over: endedUpdate });
    });
    await getSchedule(this._hostContext).setEntry(
      notificationPurpose,
      kind,
      (update.afterwards && to) ?? update.until,
      kind,
    );
    const countdown = { from, to, flight };
    const notification = {
      purpose: notificationPurpose,
      ...notificationFieldsByKind[kind],
      title,
      body,
      channel: liveUpdateChannel,
      ongoing: true,
      live: countdown,
    };
    const notificationService = getNotificationService(this._hostContext);
    // Sends a new push only if the text has changed.
    if (previousUpdate?.title === title && previousUpdate.body === body)
      await notificationService.updateSilently(notification);
    else await notificationService.show(notification);
    this._hostContext.emitToHostAndClient("liveUpdate", { kind, update });
  }

  /** Shows the texts for after the landing, or ends the update when its time is up. */
  private async _showNextStageOrEnd(kind: LiveUpdateKind) {
    const { shown } = await this._readKindState(kind);
    if (!shown) return;
    const { afterwards, ...rest } = shown;
    if (!afterwards || clock.now() >= shown.until) {
      await this._endAndRememberAsOver(kind, "ended");
      return;
    }
    await this._showUpdate(kind, { ...rest, ...afterwards }, shown);
  }

  private async _endAndRememberAsOver(kind: LiveUpdateKind, how: "dismissed" | "ended") {
    const { shown } = await this._readKindState(kind);
    if (!shown) return;
    const { subject, to, isTest } = shown;
    // Remembers the update as over, unless it has no end time: such an update may only have ended for lack of news.
    const mustRemember = !isTest && (how === "dismissed" || to !== undefined);
    if (mustRemember)
      await this._store.updateValues((all) => void all.set(kind, { shown, over: { subject, to, at: clock.now() } }));
    await this.end(kind);
  }

  /** Updates the remaining time in the text of the desktop notification. */
  private async _updateDesktopCountdown(kind: LiveUpdateKind) {
    const { shown } = await this._readKindState(kind);
    const remainingMs = (shown?.to ?? 0) - clock.now();
    if (!shown || remainingMs <= 0) return;
    const { id } = notificationFieldsByKind[kind];
    const text = `${shown.body} (${formatHoursAndMinutes(remainingMs)})`;
    await getNotificationService(this._hostContext).updateDesktopText(
      { purpose: notificationPurpose, id },
      shown.title,
      text,
    );
  }
}

export const createLiveUpdateService = (context: HostContext): LiveUpdates => new LiveUpdateService(context);
