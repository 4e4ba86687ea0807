import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { find, the } from "../../config/registry.ts";
import { FirebaseUserModel } from "../../models/profile/firebase_user_model.ts";
import type { OwnProfileBasic } from "../../models/profile/own_profile_basic.ts";
import type { CloudFields } from "../../platform/cloud.ts";
import { platform } from "../../platform/platform.ts";
import { isFailure } from "../../platform/platform_error.ts";
import { prefs } from "../../services/prefs.ts";
import { PrefsDatabase } from "../../services/prefs_database.ts";
import { clock } from "../../utils/clock.ts";
import { readJsonObject, toPlain, writeJson } from "../../utils/exact_json.ts";
import { isMap } from "../../utils/is_map.ts";
import { errorText, keepOutOfLogs, log } from "../../utils/log.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { whenLeaving } from "../../utils/when_leaving.ts";

const players = "players";

/** Since then another device of the player may have changed the document. */
const freshMs = 10_000;

/** What this device keeps of the document. */
const copies = [
  "_local_user_model_snapshot",
  "kuvo_activeRestocks",
  "kuvo_restocksEnabled",
  "kuvo_fcmToken",
  "kuvo_alertsToRecover",
] as const;

/** The document has these from its first moment on; later they are the server's or the player's. */
const firstFields = [
  "energyLastCheckFull",
  "nerveLastCheckFull",
  "drugsInfluence",
  "medicalInfluence",
  "boosterInfluence",
  "racingSent",
  "refillsTime",
  "factionAssistMessage",
] as const;

/** What a player who lost their identity gets back. */
const recovered = [
  "discrete",
  "vibration",
  "travelNotification",
  "foreignRestockNotification",
  "foreignRestockNotificationOnlyCurrentCountry",
  "abroadStayNotification",
  "abroadStayIntervals",
  "abroadStayIncludeHospital",
  "energyNotification",
  "nerveNotification",
  "lifeNotification",
  "hospitalNotification",
  "drugsNotification",
  "medicalNotification",
  "boosterNotification",
  "racingNotification",
  "messagesNotification",
  "eventsNotification",
  "eventsFilter",
  "refillsNotification",
  "refillsTime",
  "refillsRequested",
  "stockMarketNotification",
  "stockMarketShares",
  "factionAssistMessage",
  "retalsNotification",
  "retalsNotificationHost",
  "retalsNotificationDonor",
  "forumsSubscriptionsNotification",
  "lootAlerts",
  "lootRangersNotification",
  "lootAlertAheadSeconds",
  "lootRangersAheadSeconds",
] as const;

interface Change {
  /** The fields that it writes, by what the document holds until then. */
  fields(user: FirebaseUserModel): CloudFields;
  /** `entries`: of a map only those that are named. */
  how: "update" | "entries";
}

function changed(user: FirebaseUserModel, { fields, how }: Change): FirebaseUserModel {
  const fresh = fields(user);
  if (how === "update") return { ...user, ...fresh };
  const watched = { ...user.restockActiveAlerts, ...(fresh.restockActiveAlerts as CloudFields) };
  const left = Object.entries(watched).filter(([, since]) => since !== null);
  return { ...user, ...fresh, restockActiveAlerts: Object.fromEntries(left) as Record<string, number> };
}

const timesNow = (names: Iterable<string>) => Object.fromEntries([...names].map((name) => [name, clock.now()]));

/** The alert server has heard who plays here and how this device is reached. */
const isKnownThere = () => the("SettingsProvider").lastAppUse > 0;

async function pushToken(): Promise<string> {
  const token = await platform()
    .push.token()
    .catch((error) => log(`TOKEN ERROR! ${errorText(error)}`));
  if (token) {
    keepOutOfLogs(token);
    log("Push token obtained");
  }
  // What the document holds from now on: an address that comes later is a new one.
  unawaited(prefs.setFCMToken(token ?? ""), "push token");
  return token || "error";
}

/**
 * The player's alert document in the cloud, by which the alert server knows them, this device and what they want to hear
 * of. Whoever shows or changes alerts shares `user`. A change shows there at once and leaves at once; one that the cloud
 * refuses goes back, and the player is told.
 */
export class FirestoreHelper {
  /** The cloud has told what the document holds; until then `user` is what this device knew last. */
  isRead = false;
  /** Why the last reading failed. */
  fault: "off" | "away" | null = null;
  private _readAt = 0;
  private _known: FirebaseUserModel | null = null;
  /** On their way, in the order of the taps: the host keeps it. */
  private _changes: readonly Change[] = [];
  private _uid = "";
  /** The alert server is hearing who plays here: changes wait together, and leave in their order. */
  private _telling: Promise<unknown> | undefined;
  /** For changes that need what the cloud holds, or a user: later ones wait with them, or they would be overtaken. */
  private _reading: Promise<unknown> | undefined;
  /** Another one for each player: what is still under way for a former one changes nothing here. */
  private _session = {};

  constructor() {
    makeAutoObservable<this, "_readAt" | "_known" | "_changes" | "_uid" | "_telling" | "_reading" | "_session">(
      this,
      {
        _readAt: false,
        _known: observableRef,
        _changes: observableRef,
        _uid: false,
        _telling: false,
        _reading: false,
        _session: false,
      },
      { autoBind: true },
    );
    platform().on("cloud.user", (user) => this.setUID(user?.uid ?? ""));
    // Known by then, it lets every change leave without a question before it. One who still lacks their alerts comes later.
    unawaited(async () => (await prefs.getAlertsToRecover()) || this.ownId(), "cloud user");
    whenLeaving(this._hurry);
  }

  /** Null: nothing is known yet. */
  get user(): FirebaseUserModel | null {
    return this._known && this._changes.reduce(changed, this._known);
  }

  /** The player chose something that hasn't arrived yet. */
  get isChanging(): boolean {
    return this._changes.length > 0;
  }

  /** What leaves before lost alerts are back would be overwritten by them. */
  private get _hasAlerts(): boolean {
    const { isCreating, lacksAlerts } = the("AuthRecovery");
    return this._uid !== "" && !isCreating && !lacksAlerts;
  }

  /** Whose document it is. */
  setUID(uid: string) {
    this._uid = uid;
  }

  async ownId(): Promise<string> {
    if (this._uid) return this._uid;
    const user = await platform().cloud.currentUser();
    if (!user) throw new Error("Nobody is signed in to the cloud");
    this.setUID(user.uid);
    return user.uid;
  }

  /** Another player, or none. */
  forget() {
    this._session = {};
    this._reading = undefined;
    this._telling = undefined;
    this._known = null;
    this._changes = [];
    this.isRead = false;
    this.fault = null;
  }

  /**
   * For whoever shows alerts: first as this device knew them last, then, once there is a user, as the cloud has them. It
   * never fails.
   */
  async refresh() {
    const session = this._session;
    const read = the("AuthRecovery")
      .userReady()
      .then(() => this._read());
    const told = read.then(
      () => null,
      (error) => {
        log(`Alerts: ${errorText(error)}`);
        return isFailure(error, "notConfigured") ? "off" : "away";
      },
    );
    const copy = this._known ?? (await this.loadLocalSnapshot());
    const set = (values: Partial<Pick<this, "fault">> & { _known?: FirebaseUserModel | null }) => {
      if (session === this._session) runInAction(() => Object.assign(this, values));
    };
    if (!this._known) set({ _known: copy });
    set({ fault: await told });
  }

  async getUserProfile({ force = false } = {}): Promise<FirebaseUserModel> {
    if (!this.isRead || force) await this._read();
    return this.user ?? FirebaseUserModel.empty();
  }

  /** Null: there is no document yet. */
  private async _read(): Promise<CloudFields | null> {
    const session = this._session;
    const found = await platform().cloud.readDocument(players, this._uid || (await this.ownId()));
    const user = found ? FirebaseUserModel.fromMap(found) : FirebaseUserModel.empty();
    if (session !== this._session) return found;
    runInAction(() => {
      this._known = user;
      this._readAt = clock.now();
      this.isRead = true;
      this.fault = null;
    });
    if (found) this._save();
    return found;
  }

  /** Who the player is. What else stands in the document stays. */
  async uploadUsersProfileDetail(profile: OwnProfileBasic): Promise<FirebaseUserModel> {
    const { name, level, life, playerId, faction, userApiKey: apiKey } = profile;
    const session = this._session;
    const token = await pushToken();
    const found = await this._read();
    // A recovery makes it with the key alone, or with the alerts that it found.
    const isDescribed = found?.uid != null;
    const first = FirebaseUserModel.toMap(isDescribed ? FirebaseUserModel.fromMap(found) : FirebaseUserModel.empty());
    const own = { name, level, life: life?.current ?? null, playerId };
    const fields: CloudFields = {
      uid: this._uid,
      ...own,
      apiKey,
      // Those that are there may have changed since they were read.
      ...Object.fromEntries(firstFields.filter((key) => found?.[key] == null).map((key) => [key, first[key] ?? null])),
      platform: "android",
      version: platform().config.version,
      faction: faction?.factionId ?? 0,
      token,
      tokenErrors: 0,
    };
    // Removed meanwhile, the key and its document would come back and stay.
    if (the("UserController").apiKey === apiKey) {
      await platform().cloud.writeDocument(players, this._uid, fields, "merge");
      runInAction(() => {
        if (session !== this._session || !this._known) return;
        this._known = { ...this._known, name, level, playerId, life: { ...this._known.life, current: own.life } };
        this._save();
      });
    }
    return this.user ?? FirebaseUserModel.empty();
  }

  /** False: the alert server doesn't know that the player is still there. */
  async uploadLastActiveTimeAndTokensToFirebase(ms: number): Promise<boolean> {
    const { apiKey } = the("UserController");
    try {
      const fields = { lastActive: ms, active: true, ...(apiKey && { apiKey }) };
      await platform().cloud.writeDocument(players, this._uid || (await this.ownId()), fields, "update");
      return true;
    } catch (error) {
      log(`Error in uploadLastActiveTime: ${errorText(error)}`);
      return false;
    }
  }

  /** The document as this device knew it last. Null: there is none, or it is another player's. */
  async loadLocalSnapshot(): Promise<FirebaseUserModel | null> {
    try {
      const text = await prefs.getLocalUserModelSnapshot();
      const copy = text === "" ? null : FirebaseUserModel.fromMap(toPlain(readJsonObject(text)) as CloudFields);
      return copy?.playerId === the("UserController").playerId ? copy : null;
    } catch (error) {
      log(`Snapshot load failed: ${errorText(error)}`);
      return null;
    }
  }

  private _save(user = this._known) {
    const { playerId } = the("UserController");
    if (!user || !playerId) return;
    const { restockActiveAlerts, foreignRestockNotification } = user;
    const kept = platform().settings.putAll([
      ["_local_user_model_snapshot", writeJson({ playerId, ...FirebaseUserModel.toMap(user) } as never)],
      ["kuvo_activeRestocks", writeJson(restockActiveAlerts)],
      ["kuvo_restocksEnabled", foreignRestockNotification],
    ]);
    unawaited(kept, "Snapshot save failed");
  }

  /** Takes the alerts over from another document, or from `FirebaseUserModel.toMap`. False: there are none in it. */
  async applyAlertsFromPayload(payload: CloudFields): Promise<boolean> {
    if (!this._uid || the("UserController").apiKey === "") return false;
    const fields: CloudFields = Object.fromEntries(
      recovered.filter((key) => key in payload).map((key) => [key, payload[key] ?? null]),
    );
    const { restockActiveAlerts: watched } = payload;
    const names = isMap(watched) ? Object.keys(watched) : [];
    if (names.length > 0) fields.restockActiveAlerts = timesNow(names);
    if (Object.keys(fields).length === 0) return false;
    await platform().cloud.writeDocument(players, this._uid, fields, "merge");
    unawaited(this._read(), "recovered alerts");
    return true;
  }

  /** The document, and what this device keeps of it. */
  async deleteUserProfile() {
    this.forget();
    for (const key of copies) unawaited(PrefsDatabase.remove(key), key);
    await platform().cloud.deleteDocument(players, this._uid || (await this.ownId()));
  }

  /** False: it went back, and the player was told. */
  private _change(fields: CloudFields, how: Change["how"] = "update") {
    if (!this._hasAlerts) this._readFirst();
    return this._carryOut({ fields: () => fields, how });
  }

  /** For what is written whole: made from this device's copy, it would undo what the player chose on another one. */
  private _changeWhole(fields: Change["fields"], how: Change["how"] = "update") {
    const isFresh = this.isRead && this._hasAlerts && clock.since(this._readAt) < freshMs;
    if (!isFresh) this._readFirst();
    return this._carryOut({ fields, how });
  }

  private _readFirst() {
    if (this._reading) return;
    const read = async () => {
      // Right after the key was entered, the cloud doesn't know the player yet.
      await the("AuthRecovery").userReady();
      await this._read();
    };
    const reading = read().finally(() => {
      if (this._reading === reading) this._reading = undefined;
    });
    this._reading = reading;
  }

  private async _carryOut(change: Change): Promise<boolean> {
    const session = this._session;
    this._changes = [...this._changes, change];
    let isDone = false;
    try {
      if (this._reading) await this._reading;
      if (session !== this._session) return false;
      const earlier = this._changes.slice(0, this._changes.indexOf(change));
      const fields = change.fields(earlier.reduce(changed, this._known ?? FirebaseUserModel.empty()));
      change.fields = () => fields;
      await this._write(fields, change.how);
      isDone = true;
    } catch (error) {
      log(`Alerts: ${errorText(error)}`);
      if (session === this._session) sayRefused(error);
    }
    runInAction(() => {
      if (session !== this._session) return;
      this._changes = this._changes.filter((one) => one !== change);
      if (!isDone) return;
      this._known = changed(this._known ?? FirebaseUserModel.empty(), change);
      this._save();
      // The cloud answers again: what it holds takes the place of this device's copy.
      if (this.fault) unawaited(this.refresh(), "alerts");
    });
    return isDone;
  }

  /** What still waits for the cloud's lists goes by those that are known. A page that stays corrects it with the answer. */
  private _hurry() {
    let user = this._known;
    if (!(this._reading || this._telling) || !user) return;
    for (const change of this._changes) {
      const fields = change.fields(user);
      if (this._hasAlerts) unawaited(platform().cloud.writeDocument(players, this._uid, fields, change.how), "alerts");
      // This device's copy, with the choice in it, may come back before the page writes it again.
      else change.fields = () => fields;
      user = changed(user, change);
    }
    if (!this._hasAlerts) this._save(user);
  }

  private async _write(fields: CloudFields, how: Change["how"]) {
    const session = this._session;
    // A part of the document isn't enough: what is switched on there would never arrive.
    if (this._telling || !isKnownThere()) await this._tell();
    if (session !== this._session) throw new Error("Another player has signed in");
    try {
      await this._send(fields, how);
    } catch (error) {
      if (!isFailure(error, "missing") || session !== this._session) throw error;
      the("SettingsProvider").updateLastUsed(0);
      await this._tell();
      if (session !== this._session) throw error;
      await this._send(fields, how);
    }
  }

  private async _send(fields: CloudFields, how: Change["how"]) {
    await platform().cloud.writeDocument(players, this._uid || (await this.ownId()), fields, how);
  }

  private _tell(): Promise<unknown> {
    if (this._telling) return this._telling;
    const telling = this._tellNow().finally(() => {
      if (this._telling === telling) this._telling = undefined;
    });
    this._telling = telling;
    return telling;
  }
  private async _tellNow() {
    await the("AuthRecovery").userReady();
    await find("DrawerPageState")?.tellCloud();
    if (!isKnownThere()) throw new Error("The alert server doesn't know yet who plays");
  }

  // What the player switches. Fields that no member of the record is named after are the server's notes.

  toggleDiscreet = (on: boolean) => this._change({ discrete: on });
  /** Follows a choice that the device keeps, so a failure is no news for the player. */
  async setVibrationPattern(name: string) {
    await this._send({ vibration: name }, "update");
    runInAction(() => {
      if (this._known) this._known = { ...this._known, vibration: name };
    });
  }
  subscribeToTravelNotification = (on: boolean) => this._change({ travelNotification: on });
  changeForeignRestockNotificationOnlyCurrentCountry = (on: boolean) =>
    this._change({ foreignRestockNotificationOnlyCurrentCountry: on });
  subscribeToAbroadStayNotification = (on: boolean) =>
    this._change({ abroadStayNotification: on, ...(!on && { abroadLandingTs: 0, abroadIntervalsSent: [] }) });
  /** `choose` gives the minutes from those until now. */
  setAbroadStayIntervals = (choose: (minutes: readonly number[]) => number[]) =>
    this._changeWhole(({ abroadStayIntervals }) => ({
      abroadStayIntervals: choose(abroadStayIntervals).sort((one, other) => one - other),
      abroadIntervalsSent: [],
    }));
  setAbroadStayIncludeHospital = (on: boolean) => this._change({ abroadStayIncludeHospital: on });
  subscribeToEnergyNotification = (on: boolean) => this._change({ energyNotification: on });
  subscribeToNerveNotification = (on: boolean) => this._change({ nerveNotification: on, nerveLastCheckFull: true });
  subscribeToLifeNotification = (on: boolean) => this._change({ lifeNotification: on, lifeLastCheckFull: true });
  subscribeToHospitalNotification = (on: boolean) => this._change({ hospitalNotification: on });
  subscribeToDrugsNotification = (on: boolean) => this._change({ drugsNotification: on, drugsInfluence: false });
  subscribeToMedicalNotification = (on: boolean) => this._change({ medicalNotification: on, medicalInfluence: false });
  subscribeToBoosterNotification = (on: boolean) => this._change({ boosterNotification: on, boosterInfluence: false });
  subscribeToRacingNotification = (on: boolean) => this._change({ racingNotification: on, racingSent: true });
  subscribeToMessagesNotification = (on: boolean) => this._change({ messagesNotification: on });
  subscribeToEventsNotification = (on: boolean) => this._change({ eventsNotification: on });
  subscribeToRefillsNotification = (on: boolean) =>
    this._changeWhole(({ refillsTime }) => ({ refillsNotification: on, refillsTime }));
  setRefillTime = (hour: number) => this._change({ refillsTime: hour });
  subscribeToStockMarketNotification = (on: boolean) => this._change({ stockMarketNotification: on });
  toggleFactionAssistMessage = (on: boolean) => this._change({ factionAssistMessage: on });
  /** `host`: the player's key may read the faction's attacks. */
  toggleRetaliationNotification = (on: boolean, { host = true } = {}) =>
    this._change({ retalsNotification: on, retalsNotificationHost: on && host });
  toggleRetaliationDonor = (on: boolean) => this._change({ retalsNotificationDonor: on });
  subscribeToForumsSubcriptionsNotification = (on: boolean) =>
    this._change({ forumsSubscriptionsNotification: on, forumsSubscriptionsNotified: [] });
  subscribeToLootRangersNotification = (on: boolean) => this._change({ lootRangersNotification: on });
  setLootAlertAheadSeconds = (seconds: number) => this._change({ lootAlertAheadSeconds: seconds });
  setLootRangersAheadSeconds = (seconds: number) => this._change({ lootRangersAheadSeconds: seconds });

  addToEventsFilter = (kind: string) =>
    this._changeWhole(({ eventsFilter }) => ({ eventsFilter: [...eventsFilter, kind] }));
  removeFromEventsFilter = (kind: string) =>
    this._changeWhole(({ eventsFilter }) => ({ eventsFilter: eventsFilter.filter((one) => one !== kind) }));
  addToRefillsRequested = (kind: string) =>
    this._changeWhole(({ refillsRequested }) => ({ refillsRequested: [...new Set([...refillsRequested, kind])] }));
  removeFromRefillsRequested = (kind: string) =>
    this._changeWhole(({ refillsRequested }) => ({ refillsRequested: refillsRequested.filter((one) => one !== kind) }));
  toggleNpcAlert = (on: boolean, id: string, level: number) =>
    this._changeWhole(({ lootAlerts }) => {
      const others = lootAlerts.filter((one) => one !== `${id}:${level}`);
      return { lootAlerts: on ? [...others, `${id}:${level}`] : others };
    });

  /** A stock has one entry, the newest last; null removes it. */
  addStockMarketShare = (acronym: string, entry: string | null) =>
    this._changeWhole(({ stockMarketShares }) => {
      const others = stockMarketShares.filter((one) => !one.startsWith(`${acronym}-`));
      return { stockMarketShares: entry === null ? others : [...others, entry] };
    });

  /** From now on: a restock of before is no news. */
  subscribeToForeignRestockNotification = (on: boolean) =>
    this._changeWhole(({ restockActiveAlerts }) => {
      const watched = Object.keys(restockActiveAlerts);
      return { foreignRestockNotification: on, ...(watched.length > 0 && { restockActiveAlerts: timesNow(watched) }) };
    }, "entries");
  /** Watches foreign stocks, "jap-Tea", since that time in ms; null ends it. What isn't named stays as it is. */
  updateActiveRestockAlerts = (entries: Record<string, number | null>) =>
    this._change({ restockActiveAlerts: entries }, "entries");
}

/** The alerts that are one switch, with the operation that turns it. */
export const alertSwitches = {
  energyNotification: "subscribeToEnergyNotification",
  nerveNotification: "subscribeToNerveNotification",
  lifeNotification: "subscribeToLifeNotification",
  hospitalNotification: "subscribeToHospitalNotification",
  drugsNotification: "subscribeToDrugsNotification",
  medicalNotification: "subscribeToMedicalNotification",
  boosterNotification: "subscribeToBoosterNotification",
  factionAssistMessage: "toggleFactionAssistMessage",
  forumsSubscriptionsNotification: "subscribeToForumsSubcriptionsNotification",
  travelNotification: "subscribeToTravelNotification",
  foreignRestockNotification: "subscribeToForeignRestockNotification",
  abroadStayNotification: "subscribeToAbroadStayNotification",
  lootRangersNotification: "subscribeToLootRangersNotification",
  racingNotification: "subscribeToRacingNotification",
  messagesNotification: "subscribeToMessagesNotification",
  eventsNotification: "subscribeToEventsNotification",
  refillsNotification: "subscribeToRefillsNotification",
} as const satisfies Partial<Record<keyof FirebaseUserModel, keyof FirestoreHelper>>;

function sayRefused(error: unknown) {
  const text = isFailure(error, "notConfigured")
    ? "This can't be changed: the cloud is switched off."
    : "This can't be changed now, please try again later!";
  showToast({ text, color: toastColors.orange, about: "alerts" });
}
