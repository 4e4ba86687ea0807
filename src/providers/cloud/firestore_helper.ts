import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { FirebaseUserModel } from "../../models/profile/firebase_user_model.ts";
import type { OwnProfileBasic } from "../../models/profile/own_profile_basic.ts";
import type { CloudFields } from "../../platform/cloud.ts";
import { platform } from "../../platform/platform.ts";
import { hasErrorKind } from "../../platform/platform_error.ts";
import { throwOrWaitForReconnect } from "../../services/is_host_connected.ts";
import { prefs } from "../../services/prefs.ts";
import { PrefsDatabase } from "../../services/prefs_database.ts";
import type { SettingKey } from "../../services/prefs_table.ts";
import { UnsentChanges } from "../../services/unsent_changes.ts";
import { onClientHiddenOrClosed } from "../../utils/client_leave.ts";
import { readJsonObject, toPlainValue, writeJson } from "../../utils/exact_json.ts";
import { isNonArrayObject } from "../../utils/is_plain_object.ts";
import { errorText, keepOutOfLogs, log } from "../../utils/log.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import {
  type AlertChangeMethods,
  type AlertChangeName,
  alertChanges,
  type GetChangedFields,
  mapNamesToCurrentTime,
} from "./alert_changes.ts";

const playersCollectionName = "players";

/** Keys of stored values that are deleted together with the document, such as this device's copy of it. */
const keysDeletedWithDocument = [
  "_local_user_model_snapshot",
  "kuvo_activeRestocks",
  "kuvo_restocksEnabled",
  "kuvo_fcmToken",
  "kuvo_alertsToRecover",
] as const satisfies SettingKey[];

/** Changes of alerts that may not have reached the cloud, with their arguments. */
const unsentAlertChanges = new UnsentChanges<[name: AlertChangeName, ...args: unknown[]]>("kuvo_unsentAlerts");

/** Fields that are only written if the document lacks them. Afterwards the server or the user changes them. */
const fieldsWrittenIfMissing = [
  "energyLastCheckFull",
  "nerveLastCheckFull",
  "drugsInfluence",
  "medicalInfluence",
  "boosterInfluence",
  "racingSent",
  "refillsTime",
  "factionAssistMessage",
] as const;

/**
 * Fields that don't say which alerts the user wants. All others are recovered for a player who has lost their cloud user.
 */
const fieldsWithoutAlertSettings: readonly string[] = [
  "name",
  "level",
  "life",
  "energyLastCheckFull",
  "nerveLastCheckFull",
  "lifeLastCheckFull",
  "drugsInfluence",
  "medicalInfluence",
  "boosterInfluence",
  "racingSent",
  // Recovered separately, with new times.
  "restockActiveAlerts",
] satisfies (keyof FirebaseUserModel)[];
const recoverableFields = FirebaseUserModel.fieldNames.filter((name) => !fieldsWithoutAlertSettings.includes(name));

interface DocumentChange {
  getFields: GetChangedFields;
}

function applyDocumentChange(user: FirebaseUserModel, { getFields }: DocumentChange): FirebaseUserModel {
  const newFields = getFields(user);
  const restockAlerts = { ...user.restockActiveAlerts, ...(newFields.restockActiveAlerts as CloudFields | undefined) };
  const remainingAlerts = Object.entries(restockAlerts).filter(([, since]) => since !== null);
  return { ...user, ...newFields, restockActiveAlerts: Object.fromEntries(remainingAlerts) as Record<string, number> };
}

/** Returns this device's push token, or "error" if there is none. */
async function getPushTokenAndStoreLocally(): Promise<string> {
  const token = await platform()
    .push.getUserPushToken()
    .catch((error) => log(`TOKEN ERROR! ${errorText(error)}`));
  if (token) {
    keepOutOfLogs(token);
    log("Push token obtained");
  }
  // Stores the token that the document will contain, so that a later change of this device's token is noticed.
  unawaited(prefs.setFCMToken(token ?? ""), "push token");
  return token || "error";
}

/** `FirestoreHelper` also has a method for each of the user's changes of alerts, see `alertChanges`. */
export interface FirestoreHelper extends AlertChangeMethods {}

/**
 * Holds the user's document in the cloud. The alert server reads there who the user is, how this device is reached,
 * and which alerts the user wants. The whole app reads and changes alerts through this class. Views read `user`. A
 * change shows in `user` at once and is sent at once; if the cloud refuses, the change is undone and the user is
 * told. While the alert server doesn't know the user and this device yet, changes wait until both are uploaded.
 * Lists are written as a whole, so the first change of a list waits until the document has been read. Only this host
 * changes the alerts in it, and a client reloads if another one was active meanwhile. Changes that this client hasn't sent
 * by then are repeated by the next one, based on the document that it reads.
 */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the constructor adds them.
export class FirestoreHelper {
  /** Whether `user` comes from the cloud. Before that, `user` is the last copy on this device. */
  isDocumentFromCloud = false;
  /** Whether the cloud couldn't be reached when the document was last read. */
  isCloudUnreachable = false;
  /** The document without the changes in `_unconfirmedChanges`, which `user` adds. */
  private _documentBeforeUnconfirmedChanges: FirebaseUserModel | null = null;
  /** Changes on their way to the cloud, in the order of the user's taps. The host keeps this order. */
  private _unconfirmedChanges: readonly DocumentChange[] = [];
  #uid = "";
  /**
   * Set while the user's profile is being uploaded for the alert server. Changes wait for this and are then sent in
   * their order.
   */
  #runningProfileUpload: Promise<unknown> | undefined;
  /**
   * Set while the document is read for a change that depends on its content. Later changes wait as well, to keep their
   * order.
   */
  #documentReadDelayingChanges: Promise<unknown> | undefined;
  /**
   * Replaced when another player signs in. Work that was started for a previous player compares it and then changes
   * nothing.
   */
  #playerSessionMarker = {};

  constructor() {
    for (const name of Object.keys(alertChanges) as AlertChangeName[])
      Object.assign(this, { [name]: (...args: unknown[]) => this._changeAlerts(name, args) });
    makeAutoObservable<this, "_documentBeforeUnconfirmedChanges" | "_unconfirmedChanges">(
      this,
      {
        _documentBeforeUnconfirmedChanges: observableRef,
        _unconfirmedChanges: observableRef,
      },
      { autoBind: true },
    );
    platform().on("cloud.user", (user) => this.setUID(user?.uid ?? ""));
    // Finds out the cloud user's id early, so that changes can be sent without asking for it first. Skipped while lost
    // alerts are still being recovered.
    if (platform().config.hasCloud)
      unawaited(async () => (await prefs.getAlertsToRecover()) || this.getCloudUserIdOrThrow(), "cloud user");
    onClientHiddenOrClosed(this._sendPendingChangesOnLeave);
  }

  /** The document with all changes that are on their way. Null: nothing is known yet. */
  get user(): FirebaseUserModel | null {
    return (
      this._documentBeforeUnconfirmedChanges &&
      this._unconfirmedChanges.reduce(applyDocumentChange, this._documentBeforeUnconfirmedChanges)
    );
  }

  /**
   * Whether the cloud user exists and has all alerts. Changes sent earlier would be overwritten by the recovered
   * alerts.
   */
  private get _hasCloudUserWithAllAlerts(): boolean {
    const { isSettingUpNewUser, hasUnfinishedAlertRecovery } = the("AuthRecovery");
    return this.#uid !== "" && !isSettingUpNewUser && !hasUnfinishedAlertRecovery;
  }

  /** Sets the id of the cloud user, which is also the name of the document. */
  setUID(uid: string) {
    this.#uid = uid;
  }

  /** Returns the id of the cloud user. Rejects if there is none yet, and doesn't create one. */
  async getCloudUserIdOrThrow(): Promise<string> {
    if (this.#uid) return this.#uid;
    const user = await platform().cloud.getCurrentUser();
    if (!user) throw new Error("Nobody is signed in to the cloud");
    this.setUID(user.uid);
    return user.uid;
  }

  /**
   * Removes the document and all waiting changes from memory, for example after another player has signed in. The
   * document in the cloud stays unchanged.
   */
  forgetDocumentAndChanges() {
    this.#playerSessionMarker = {};
    this.#documentReadDelayingChanges = undefined;
    this.#runningProfileUpload = undefined;
    this._documentBeforeUnconfirmedChanges = null;
    this._unconfirmedChanges = [];
    unsentAlertChanges.clear();
    this.isDocumentFromCloud = false;
    this.isCloudUnreachable = false;
  }

  /** Repeats the changes that this browser's earlier clients may not have sent. Tells the user if that fails. */
  async repeatUnsentChanges() {
    // Skips changes that the app no longer has after an update.
    const unsentChanges = unsentAlertChanges.getAll().filter(([name]) => name in alertChanges);
    unsentAlertChanges.clear();
    const outcomes = await Promise.all(unsentChanges.map(([name, ...args]) => this._changeAlerts(name, args)));
    if (!outcomes.includes(false)) return;
    const text = "Your last changes of alerts couldn't be stored. Please check your alerts!";
    showToast({ text, color: toastPalette.orange, seconds: null, subject: "alerts" });
  }

  /**
   * Loads the alerts for a view: first from this device's copy, then from the cloud once there is a cloud user. Never
   * throws; `isCloudUnreachable` tells whether it failed. Does nothing if no cloud is configured.
   */
  async loadDocument() {
    if (!platform().config.hasCloud) return;
    const session = this.#playerSessionMarker;
    const hasReadFailed = this._recoverAlertsAndReadDocument().then(
      () => false,
      (error) => {
        log(`Alerts: ${errorText(error)}`);
        return true;
      },
    );
    const localCopy = this._documentBeforeUnconfirmedChanges ?? (await this.loadLocalSnapshot());
    const setIfSamePlayer = (
      values: Partial<Pick<this, "isCloudUnreachable">> & {
        _documentBeforeUnconfirmedChanges?: FirebaseUserModel | null;
      },
    ) => {
      if (session === this.#playerSessionMarker) runInAction(() => Object.assign(this, values));
    };
    if (!this._documentBeforeUnconfirmedChanges) setIfSamePlayer({ _documentBeforeUnconfirmedChanges: localCopy });
    setIfSamePlayer({ isCloudUnreachable: await hasReadFailed });
  }

  /** Returns the document. Reads it from the cloud first if that hasn't happened yet, or always with `force`. */
  async getUserProfile({ force = false } = {}): Promise<FirebaseUserModel> {
    if (!this.isDocumentFromCloud || force) await this._readDocument();
    return this.user ?? FirebaseUserModel.createEmptyRecord();
  }

  /**
   * Reads the document once there is a cloud user with all alerts. Rejects if lost alerts can't be recovered yet: the
   * new user's document would look as if the player had switched all alerts off.
   */
  private async _recoverAlertsAndReadDocument() {
    const recovery = the("AuthRecovery");
    await recovery.ensureCloudUserIfReachable();
    if (recovery.hasUnfinishedAlertRecovery) throw new Error("The alerts can't be recovered yet");
    await this._readDocument();
  }

  /** Reads the document from the cloud. Returns null if there is none yet. */
  private async _readDocument(): Promise<CloudFields | null> {
    const session = this.#playerSessionMarker;
    const storedFields = await platform().cloud.readDocument(
      playersCollectionName,
      this.#uid || (await this.getCloudUserIdOrThrow()),
    );
    const user = storedFields ? FirebaseUserModel.fromMap(storedFields) : FirebaseUserModel.createEmptyRecord();
    if (session !== this.#playerSessionMarker) return storedFields;
    runInAction(() => {
      this._documentBeforeUnconfirmedChanges = user;
      this.isDocumentFromCloud = true;
      this.isCloudUnreachable = false;
    });
    if (storedFields) this._saveLocalCopy();
    return storedFields;
  }

  /** Writes the user's profile, the app's version and the push token into the document. The alerts stay unchanged. */
  async uploadUsersProfileDetail(profile: OwnProfileBasic): Promise<FirebaseUserModel> {
    const { name, level, life, playerId, faction, userApiKey: apiKey } = profile;
    const session = this.#playerSessionMarker;
    const token = await getPushTokenAndStoreLocally();
    const storedFields = await this._readDocument();
    // Checks for `uid`, which is missing in a document that was created by a recovery. Such a document contains only
    // the API key or the recovered alerts.
    const hasProfile = storedFields?.uid != null;
    const initialValues = FirebaseUserModel.toMap(
      hasProfile ? FirebaseUserModel.fromMap(storedFields) : FirebaseUserModel.createEmptyRecord(),
    );
    const profileFields = { name, level, life: life?.current ?? null, playerId };
    const fields: CloudFields = {
      uid: this.#uid,
      ...profileFields,
      apiKey,
      // Adds only those of these fields that the document lacks. Existing values may have changed since they were read.
      ...Object.fromEntries(
        fieldsWrittenIfMissing
          .filter((key) => storedFields?.[key] == null)
          .map((key) => [key, initialValues[key] ?? null]),
      ),
      platform: "android",
      version: platform().config.version,
      faction: faction?.factionId ?? 0,
      token,
      tokenErrors: 0,
    };
    // Skips the write if the user has deleted their API key meanwhile. Otherwise the deleted document would be
    // created again.
    if (the("UserController").apiKey === apiKey) {
      await platform().cloud.writeDocument(playersCollectionName, this.#uid, fields, "merge");
      runInAction(() => {
        if (session !== this.#playerSessionMarker || !this._documentBeforeUnconfirmedChanges) return;
        this._documentBeforeUnconfirmedChanges = {
          ...this._documentBeforeUnconfirmedChanges,
          name,
          level,
          playerId,
          life: { ...this._documentBeforeUnconfirmedChanges.life, current: profileFields.life },
        };
        this._saveLocalCopy();
      });
    }
    return this.user ?? FirebaseUserModel.createEmptyRecord();
  }

  /**
   * Tells the alert server when the user last used the app. Returns false if that failed. The push token is uploaded by
   * `uploadUsersProfileDetail`, not here.
   */
  async uploadLastActiveTimeAndTokensToFirebase(lastActiveMs: number): Promise<boolean> {
    const { apiKey } = the("UserController");
    try {
      await this._writeFieldsToDocument({ lastActive: lastActiveMs, active: true, ...(apiKey && { apiKey }) });
      return true;
    } catch (error) {
      log(`Error in uploadLastActiveTime: ${errorText(error)}`);
      return false;
    }
  }

  /** Returns this device's copy of the document. Null if there is none or it belongs to another player. */
  async loadLocalSnapshot(): Promise<FirebaseUserModel | null> {
    try {
      const text = await prefs.getLocalUserModelSnapshot();
      const copy = text === "" ? null : FirebaseUserModel.fromMap(toPlainValue(readJsonObject(text)) as CloudFields);
      return copy?.playerId === the("UserController").playerId ? copy : null;
    } catch (error) {
      log(`Snapshot load failed: ${errorText(error)}`);
      return null;
    }
  }

  private _saveLocalCopy(user = this._documentBeforeUnconfirmedChanges) {
    const { playerId } = the("UserController");
    if (!user || !playerId) return;
    const { restockActiveAlerts, foreignRestockNotification } = user;
    const saving = prefs.saveTogether({
      _local_user_model_snapshot: writeJson({ playerId, ...FirebaseUserModel.toMap(user) } as never),
      kuvo_activeRestocks: writeJson(restockActiveAlerts),
      kuvo_restocksEnabled: foreignRestockNotification,
    });
    unawaited(saving, "Snapshot save failed");
  }

  /** Copies the alerts from another document into the user's. Returns false if there are none in it. */
  async applyAlertsFromPayload(payload: CloudFields): Promise<boolean> {
    if (!this.#uid || the("UserController").apiKey === "") return false;
    const fields: CloudFields = Object.fromEntries(
      recoverableFields.filter((key) => key in payload).map((key) => [key, payload[key] ?? null]),
    );
    const { restockActiveAlerts: watchedStocks } = payload;
    const names = isNonArrayObject(watchedStocks) ? Object.keys(watchedStocks) : [];
    if (names.length > 0) fields.restockActiveAlerts = mapNamesToCurrentTime(names);
    if (Object.keys(fields).length === 0) return false;
    await platform().cloud.writeDocument(playersCollectionName, this.#uid, fields, "merge");
    unawaited(this._readDocument(), "recovered alerts");
    return true;
  }

  /** Deletes the document in the cloud and this device's copy of it. */
  async deleteUserProfile() {
    this.forgetDocumentAndChanges();
    for (const key of keysDeletedWithDocument) unawaited(PrefsDatabase.remove(key), key);
    await platform().cloud.deleteDocument(playersCollectionName, this.#uid || (await this.getCloudUserIdOrThrow()));
  }

  /**
   * Makes one of the changes in `alertChanges`, which the browser keeps until the cloud has it. Reads the cloud's document
   * first if the change depends on it: this device's copy may be old. If the cloud refuses, undoes the change, informs the
   * user and returns false.
   */
  private _changeAlerts(name: AlertChangeName, args: unknown[]): Promise<boolean> {
    const createChange = alertChanges[name] as (...args: unknown[]) => CloudFields | GetChangedFields;
    const change = createChange(...args);
    const dependsOnDocument = typeof change === "function";
    if ((dependsOnDocument && !this.isDocumentFromCloud) || !this._hasCloudUserWithAllAlerts)
      this._startReadDelayingChanges();
    const outcome = this._applyAndSendChange({ getFields: dependsOnDocument ? change : () => change });
    return unsentAlertChanges.keepUntilSettled([name, ...args], outcome);
  }

  private _startReadDelayingChanges() {
    if (this.#documentReadDelayingChanges) return;
    const requiredRead = this._recoverAlertsAndReadDocument().finally(() => {
      if (this.#documentReadDelayingChanges === requiredRead) this.#documentReadDelayingChanges = undefined;
    });
    this.#documentReadDelayingChanges = requiredRead;
  }

  private async _applyAndSendChange(change: DocumentChange): Promise<boolean> {
    const session = this.#playerSessionMarker;
    this._unconfirmedChanges = [...this._unconfirmedChanges, change];
    let isChangeWritten = false;
    try {
      await this._sendChange(change, session);
      isChangeWritten = true;
    } catch (error) {
      log(`Alerts: ${errorText(error)}`);
      if (session === this.#playerSessionMarker) showChangeRefusedToast();
    }
    runInAction(() => {
      if (session !== this.#playerSessionMarker) return;
      this._unconfirmedChanges = this._unconfirmedChanges.filter((one) => one !== change);
      if (!isChangeWritten) return;
      this._documentBeforeUnconfirmedChanges = applyDocumentChange(
        this._documentBeforeUnconfirmedChanges ?? FirebaseUserModel.createEmptyRecord(),
        change,
      );
      this._saveLocalCopy();
      // Replaces this device's copy by the cloud's document, as the cloud responds again.
      if (this.isCloudUnreachable) unawaited(this.loadDocument(), "alerts");
    });
    return isChangeWritten;
  }

  /** Writes a change to the cloud, again after each loss of the connection to the host. */
  private async _sendChange(change: DocumentChange, session: object): Promise<void> {
    try {
      if (this.#documentReadDelayingChanges) await this.#documentReadDelayingChanges;
      if (session !== this.#playerSessionMarker) throw new Error("Another player has signed in");
      const earlierChanges = this._unconfirmedChanges.slice(0, this._unconfirmedChanges.indexOf(change));
      const fields = change.getFields(
        earlierChanges.reduce(
          applyDocumentChange,
          this._documentBeforeUnconfirmedChanges ?? FirebaseUserModel.createEmptyRecord(),
        ),
      );
      change.getFields = () => fields;
      await this._ensureProfileUploadedThenWrite(fields);
    } catch (error) {
      await throwOrWaitForReconnect(error);
      this._startReadDelayingChanges();
      return this._sendChange(change, session);
    }
  }

  /**
   * Sends waiting changes when the page closes, based on the last known document. If the page stays open after all,
   * they are sent again based on the cloud's document.
   */
  private _sendPendingChangesOnLeave() {
    let user = this._documentBeforeUnconfirmedChanges;
    if (!(this.#documentReadDelayingChanges || this.#runningProfileUpload) || !user) return;
    for (const change of this._unconfirmedChanges) {
      const fields = change.getFields(user);
      if (this._hasCloudUserWithAllAlerts)
        unawaited(platform().cloud.writeDocument(playersCollectionName, this.#uid, fields, "update"), "alerts");
      user = applyDocumentChange(user, change);
    }
    if (!this._hasCloudUserWithAllAlerts) this._saveLocalCopy(user);
  }

  private async _ensureProfileUploadedThenWrite(fields: CloudFields) {
    const session = this.#playerSessionMarker;
    // Uploads the user's profile and push token first if the alert server lacks them. Without them, an alert that is
    // switched on would never arrive.
    if (this.#runningProfileUpload || !the("ProfileUpload").isDone) await this._startOrJoinProfileUpload();
    if (session !== this.#playerSessionMarker) throw new Error("Another player has signed in");
    try {
      await this._writeFieldsToDocument(fields);
    } catch (error) {
      if (!hasErrorKind(error, "missing") || session !== this.#playerSessionMarker) throw error;
      the("ProfileUpload").require();
      await this._startOrJoinProfileUpload();
      if (session !== this.#playerSessionMarker) throw error;
      await this._writeFieldsToDocument(fields);
    }
  }

  private async _writeFieldsToDocument(fields: CloudFields) {
    await platform().cloud.writeDocument(
      playersCollectionName,
      this.#uid || (await this.getCloudUserIdOrThrow()),
      fields,
      "update",
    );
  }

  private _startOrJoinProfileUpload(): Promise<unknown> {
    if (this.#runningProfileUpload) return this.#runningProfileUpload;
    const playerUpload = this._uploadProfileOrThrow().finally(() => {
      if (this.#runningProfileUpload === playerUpload) this.#runningProfileUpload = undefined;
    });
    this.#runningProfileUpload = playerUpload;
    return playerUpload;
  }
  private async _uploadProfileOrThrow() {
    await the("AuthRecovery").ensureCloudUserIfReachable();
    await the("ProfileUpload").runIfDue();
    if (!the("ProfileUpload").isDone) throw new Error("The alert server doesn't know yet who plays");
  }

  /**
   * Uploads the vibration setting, which is also stored on this device. A failure is therefore not shown to the user.
   */
  async setVibrationPattern(name: string) {
    await this._writeFieldsToDocument({ vibration: name });
    runInAction(() => {
      if (this._documentBeforeUnconfirmedChanges)
        this._documentBeforeUnconfirmedChanges = { ...this._documentBeforeUnconfirmedChanges, vibration: name };
    });
  }
}

const showChangeRefusedToast = () =>
  showToast({
    text: "This can't be changed now, please try again later!",
    color: toastPalette.orange,
    subject: "alerts",
  });
