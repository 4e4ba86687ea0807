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
  /** The signed-in user's id; null without one. */
  uid: string | null;
}

const getTextField = (fields: WireFields | undefined, name: string) => String(fields?.[name]?.stringValue ?? "");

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

const getPlayerDocument = async ({ documents }: CloudState, uid: string | null) =>
  (await documents.readValues()).get(`players/${uid}`)?.fields;

/** Returns all players' documents, in the cloud's format and as plain values. */
export async function getPlayerDocuments({ documents }: CloudState) {
  const playerDocuments = [...(await documents.readValues())].filter(([path]) => path.startsWith("players/"));
  return playerDocuments.map(([path, { fields: wireFields }]) => ({
    path,
    wireFields,
    fields: toPlainFields(wireFields) as Record<string, unknown>,
  }));
}

/** Sends an alert to the device in the player's document. Returns false if there is none. */
export async function sendAlert(
  state: CloudState,
  player: WireFields | undefined,
  subject: ChannelSubject,
  title: string,
  body: string,
  data: Record<string, string> = {},
): Promise<boolean> {
  const vibration = await getNotificationChannelsModifiers(getTextField(player, "vibration") || "medium");
  const { id } = getChannel(subject, vibration);
  return state.sendPush(getTextField(player, "token"), {
    notification: { title, body },
    data: { channelId: id, title, body, ...data },
  });
}

/**
 * Creates a function of the online backup, with JSON text as argument and result. The API key identifies the player; if
 * an id is sent, too, it must match.
 */
function createBackupFunction(
  answer: (
    player: string,
    backup: Backup | undefined,
    sentData: BackupRequest,
    caller: FunctionContext,
  ) => Promise<object>,
) {
  return async (data: unknown, caller: FunctionContext) => {
    const sentData: BackupRequest = JSON.parse(String(data));
    const player = caller.state.options.findKeyOwner(String(sentData.key))?.id;
    if (player === undefined) return JSON.stringify({ success: false, message: "Your API key isn't known" });
    if (sentData.id && sentData.id !== player) {
      return JSON.stringify({ success: false, message: "Your API key belongs to another player" });
    }
    const backup = (await caller.state.backups.readValues()).get(String(player));
    return JSON.stringify(await answer(String(player), backup, sentData, caller));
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

/** Returns the facts about the opponent that the caller has chosen to share. */
function describeOpponent(attack: AssistRequest): string[] {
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
export const cloudFunctions: Record<string, (data: unknown, caller: FunctionContext) => Promise<unknown>> = {
  /**
   * Returns the newest other user with this API key, so that a player who has lost their cloud user gets their alerts
   * back.
   */
  async lookupPlayerByApiKey(data, { state, uid }) {
    const { apiKey, currentUid } = data as { apiKey?: string; currentUid?: string };
    if (!uid) throw new CloudError(401, "UNAUTHENTICATED");
    if (!apiKey) throw new CloudError(400, "INVALID_ARGUMENT");
    const newestDocument = [...(await state.documents.readValues())]
      .filter(([path, { fields }]) => path.startsWith("players/") && getTextField(fields, "apiKey") === apiKey)
      .map(([path, document]) => ({ ...document, uid: path.slice("players/".length) }))
      .filter((other) => other.uid !== currentUid)
      .sort((a, b) => b.updateTime.localeCompare(a.updateTime))[0];
    return newestDocument ? { uid: newestDocument.uid, data: toPlainFields(newestDocument.fields) } : null;
  },

  async "troubleshooting-sendTroubleshootingAutoNotification"(_, { state, uid }) {
    const player = await getPlayerDocument(state, uid);
    return sendAlert(state, player, "Alerts test", "Test notification", "Your alerts reach this device!");
  },

  /**
   * Alerts all members of the caller's faction who want to help in attacks. Returns how many were alerted. API keys
   * identify the members, because anybody can write a wrong name or faction into their own document.
   */
  async "factionAssist-sendAssistMessage"(data, { state, uid }) {
    const getKeyOwner = (fields: WireFields | undefined) => state.options.findKeyOwner(getTextField(fields, "apiKey"));
    const caller = getKeyOwner(await getPlayerDocument(state, uid));
    if (!caller?.faction) return -2;
    const attack = data as AssistRequest;
    const opponentName = attack.attackName || `ID ${attack.attackId}`;
    const body = `${caller.name} needs help with ${[opponentName, ...describeOpponent(attack)].join(", ")}`;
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

  "prefsBackup-saveUserPrefs": createBackupFunction(async (player, backup, { prefs }, { state }) => {
    const newPrefs = { ...backup?.prefs, ...(prefs as Backup["prefs"]) };
    await state.backups.updateValues(
      (all) => void all.set(player, { prefs: newPrefs, share: backup?.share ?? disabledSharingSettings }),
    );
    return { success: true, message: "Your settings were saved" };
  }),
  "prefsBackup-getUserPrefs": createBackupFunction(async (_player, backup) => ({
    success: true,
    message: backup ? "Your settings were restored" : "You have no settings online yet",
    prefs: backup?.prefs ?? {},
    configuration: backup?.share ?? disabledSharingSettings,
  })),
  "prefsBackup-deleteUserPrefs": createBackupFunction(async (player, _backup, _sent, { state }) => {
    await state.backups.updateValues((all) => void all.delete(player));
    return { success: true, message: "Your online settings were deleted" };
  }),
  "prefsBackup-setOwnSharePrefs": createBackupFunction(async (player, backup, sentData, { state }) => {
    const share = {
      ownShareEnabled: sentData.ownShareEnabled === true,
      ownSharePassword: String(sentData.ownSharePassword),
      ownSharePrefs: sentData.ownSharePrefs as string[],
    };
    await state.backups.updateValues((all) => void all.set(player, { prefs: backup?.prefs ?? {}, share }));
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
