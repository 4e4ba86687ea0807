import {
  type ChannelSubject,
  getChannel,
  getNotificationChannelsModifiers,
} from "../../src/services/notification_channels.ts";
import { CloudError } from "./cloud_error.ts";
import type { Backup, CloudState } from "./cloud_state.ts";
import type { WireFields } from "./documents.ts";

interface FunctionContext {
  state: CloudState;
  /** Cloud user id of the app that calls the function; null if it isn't signed in to the cloud. */
  callerUid: string | null;
}

/** Returns a text field of a document, or "" if it has none. */
const getDocumentTextField = (fields: WireFields | undefined, name: string) =>
  String(fields?.[name]?.stringValue ?? "");

/** Converts a value from the cloud's format to plain JSON. */
function toPlainValue(value: WireFields[string]): unknown {
  const [kind, content] = Object.entries(value)[0] ?? [];
  if (kind === "nullValue") return null;
  if (kind === "integerValue" || kind === "doubleValue") return Number(content);
  if (kind === "mapValue") return toPlainFields(value.mapValue?.fields ?? {});
  if (kind === "arrayValue") return ((content as { values?: WireFields[string][] }).values ?? []).map(toPlainValue);
  return content;
}
const toPlainFields = (fields: WireFields) =>
  Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, toPlainValue(value)]));

/** Returns the document with a cloud user's alert settings, in the cloud's format. */
const getUserWireFields = async ({ documents }: CloudState, uid: string | null) =>
  (await documents.readValues()).get(`players/${uid}`)?.fields;

/** Returns the documents of all cloud users, with their fields in the cloud's format and as plain values. */
export async function getAllUserDocuments({ documents }: CloudState) {
  const userDocuments = [...(await documents.readValues())].filter(([path]) => path.startsWith("players/"));
  return userDocuments.map(([path, { fields: wireFields }]) => ({
    path,
    wireFields,
    fields: toPlainFields(wireFields) as Record<string, unknown>,
  }));
}

/** Sends a push to the device that a user's document names. Returns false if that device isn't registered. */
export async function sendAlert(
  state: CloudState,
  userDocument: WireFields | undefined,
  subject: ChannelSubject,
  title: string,
  body: string,
  data: Record<string, string> = {},
): Promise<boolean> {
  const vibration = await getNotificationChannelsModifiers(getDocumentTextField(userDocument, "vibration") || "medium");
  const { id } = getChannel(subject, vibration);
  return state.sendPush(getDocumentTextField(userDocument, "token"), {
    notification: { title, body },
    data: { channelId: id, title, body, ...data },
  });
}

/**
 * Creates a function of the online backup, with JSON text as argument and result. The API key identifies the player; if
 * an id is sent, too, it must match.
 */
function createKeyCheckedBackupFunction(
  handle: (
    playerId: string,
    backup: Backup | undefined,
    sentData: BackupRequest,
    context: FunctionContext,
  ) => Promise<object>,
) {
  return async (data: unknown, context: FunctionContext) => {
    const sentData: BackupRequest = JSON.parse(String(data));
    const playerId = context.state.options.findKeyOwner(String(sentData.key))?.id;
    if (playerId === undefined) return JSON.stringify({ success: false, message: "Your API key isn't known" });
    if (sentData.id && sentData.id !== playerId) {
      return JSON.stringify({ success: false, message: "Your API key belongs to another player" });
    }
    const backup = (await context.state.backups.readValues()).get(String(playerId));
    return JSON.stringify(await handle(String(playerId), backup, sentData, context));
  };
}
type BackupRequest = Record<string, unknown>;

const disabledSharingSettings: Backup["share"] = { ownShareEnabled: false, ownSharePassword: "", ownSharePrefs: [] };

/** Setting keys by the name of a group that players can share. */
const shareableSettingGroups: Record<string, string[]> = {
  shortcuts: ["kuvo_activeShortcutsList", "kuvo_shortcutMenu", "kuvo_shortcutTile"],
  userscripts: ["kuvo_userScriptsList"],
  targets: ["kuvo_targetsList"],
};

type AssistRequest = Record<string, string | undefined>;

/** Returns texts such as "level 38", one for each fact about the opponent that the request contains. */
function formatOpponentFactsFromRequest(attack: AssistRequest): string[] {
  const { attackLevel, attackLife, attackAge, exactStats, ffsStats, fairFight, estimatedStats } = attack;
  const { xanax, refills, drinks } = attack;
  const [estimatedTotal] = (estimatedStats ?? "").split("\n");
  return [
    attackLevel && `level ${attackLevel}`,
    attackLife && `life ${attackLife}`,
    attackAge && `${attackAge} days old`,
    exactStats && `spied stats ${exactStats}`,
    ffsStats && `battle score ${ffsStats}`,
    fairFight && `fair fight ${fairFight}`,
    estimatedTotal && `estimated stats ${estimatedTotal}`,
    xanax !== "unk" && `xanax ${xanax}, refills ${refills}, drinks ${drinks}`,
  ].filter((fact) => typeof fact === "string" && fact !== "") as string[];
}

/** The cloud's functions by name. */
export const cloudFunctions: Record<string, (data: unknown, context: FunctionContext) => Promise<unknown>> = {
  /**
   * Returns the id and document of the newest other cloud user with this API key. From it, an app that had to create a
   * new cloud user restores its alert settings.
   */
  async lookupPlayerByApiKey(data, { state, callerUid }) {
    const { apiKey, currentUid } = data as { apiKey?: string; currentUid?: string };
    if (!callerUid) throw new CloudError(401, "UNAUTHENTICATED");
    if (!apiKey) throw new CloudError(400, "INVALID_ARGUMENT");
    const newestDocument = [...(await state.documents.readValues())]
      .filter(([path, { fields }]) => path.startsWith("players/") && getDocumentTextField(fields, "apiKey") === apiKey)
      .map(([path, document]) => ({ ...document, uid: path.slice("players/".length) }))
      .filter((other) => other.uid !== currentUid)
      .sort((a, b) => b.updateTime.localeCompare(a.updateTime))[0];
    return newestDocument ? { uid: newestDocument.uid, data: toPlainFields(newestDocument.fields) } : null;
  },

  async "troubleshooting-sendTroubleshootingAutoNotification"(_, { state, callerUid }) {
    const userDocument = await getUserWireFields(state, callerUid);
    return sendAlert(state, userDocument, "Alerts test", "Test notification", "Your alerts reach this device!");
  },

  /**
   * Asks all members of the caller's faction who have switched on such alerts for help in an attack. Returns how many
   * were alerted, or -2 if the caller has no faction. Factions are looked up by API key, because users could write a
   * wrong faction into their document.
   */
  async "factionAssist-sendAssistMessage"(data, { state, callerUid }) {
    const getKeyOwner = (fields: WireFields | undefined) =>
      state.options.findKeyOwner(getDocumentTextField(fields, "apiKey"));
    const caller = getKeyOwner(await getUserWireFields(state, callerUid));
    if (!caller?.faction) return -2;
    const attack = data as AssistRequest;
    const opponentName = attack.attackName || `ID ${attack.attackId}`;
    const body = `${caller.name} needs help with ${[opponentName, ...formatOpponentFactsFromRequest(attack)].join(", ")}`;
    const { attackLevel, attackAge } = attack;
    const discreetFacts = [attackLevel && `Level ${attackLevel}`, attackAge && `${attackAge} days old`].filter(Boolean);
    const details = { assistId: String(attack.attackId), bulkDetails: "" };
    let alertedCount = 0;
    for (const [path, { fields }] of await state.documents.readValues()) {
      if (!path.startsWith("players/") || fields.factionAssistMessage?.booleanValue !== true) continue;
      const member = getKeyOwner(fields);
      if (member?.faction !== caller.faction || member.id === caller.id) continue;
      const isDiscreet = fields.discrete?.booleanValue === true;
      const [title, text] = isDiscreet ? ["Assist", discreetFacts.join(" - ")] : ["Attack assist", body];
      if (await sendAlert(state, fields, "Alerts assists", title!, text!, details)) alertedCount++;
    }
    return alertedCount;
  },

  "prefsBackup-saveUserPrefs": createKeyCheckedBackupFunction(async (playerId, backup, { prefs }, { state }) => {
    const newPrefs = { ...backup?.prefs, ...(prefs as Backup["prefs"]) };
    await state.backups.updateValues(
      (all) => void all.set(playerId, { prefs: newPrefs, share: backup?.share ?? disabledSharingSettings }),
    );
    return { success: true, message: "Your settings were saved" };
  }),
  "prefsBackup-getUserPrefs": createKeyCheckedBackupFunction(async (_playerId, backup) => ({
    success: true,
    message: backup ? "Your settings were restored" : "You have no settings online yet",
    prefs: backup?.prefs ?? {},
    configuration: backup?.share ?? disabledSharingSettings,
  })),
  "prefsBackup-deleteUserPrefs": createKeyCheckedBackupFunction(async (playerId, _backup, _sent, { state }) => {
    await state.backups.updateValues((all) => void all.delete(playerId));
    return { success: true, message: "Your online settings were deleted" };
  }),
  "prefsBackup-setOwnSharePrefs": createKeyCheckedBackupFunction(async (playerId, backup, sentData, { state }) => {
    const share = {
      ownShareEnabled: sentData.ownShareEnabled === true,
      ownSharePassword: String(sentData.ownSharePassword),
      ownSharePrefs: sentData.ownSharePrefs as string[],
    };
    await state.backups.updateValues((all) => void all.set(playerId, { prefs: backup?.prefs ?? {}, share }));
    return { success: true, message: "Your share settings were saved" };
  }),
  async "prefsBackup-getImportShare"(data, { state }) {
    const { shareId, sharePassword } = JSON.parse(String(data));
    const { prefs = {}, share = disabledSharingSettings } =
      (await state.backups.readValues()).get(String(shareId)) ?? {};
    if (!share.ownShareEnabled || share.ownSharePassword !== sharePassword) {
      return JSON.stringify({ success: false, message: "No backup is shared under this id and password" });
    }
    const keys = share.ownSharePrefs.flatMap((group) => shareableSettingGroups[group] ?? []);
    const sharedPrefs = Object.fromEntries(Object.entries(prefs).filter(([key]) => keys.includes(key)));
    return JSON.stringify({ success: true, message: "", prefs: sharedPrefs });
  },
};
