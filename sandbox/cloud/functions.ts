import {
  type ChannelSubject,
  channelOf,
  getNotificationChannelsModifiers,
} from "../../src/services/notification_channels.ts";
import type { Backup, CloudState } from "./cloud_state.ts";
import type { WireFields } from "./documents.ts";
import { CloudRefusal } from "./refusal.ts";

interface Caller {
  state: CloudState;
  /** Null: not signed in. */
  uid: string | null;
}

const textOf = (fields: WireFields | undefined, name: string) => String(fields?.[name]?.stringValue ?? "");

/** What a document holds, as plain JSON. */
function plain(value: WireFields[string]): unknown {
  const [kind, held] = Object.entries(value)[0] ?? [];
  if (kind === "nullValue") return null;
  if (kind === "integerValue" || kind === "doubleValue") return Number(held);
  if (kind === "mapValue") return plainFields(value.mapValue?.fields ?? {});
  if (kind === "arrayValue") return ((held as { values?: WireFields[string][] }).values ?? []).map(plain);
  return held;
}
const plainFields = (fields: WireFields) =>
  Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, plain(value)]));

const playerDocument = async ({ documents }: CloudState, uid: string | null) =>
  (await documents.read()).get(`players/${uid}`)?.fields;

/** Everybody's document, as it travels and as plain values. */
export async function playerDocuments({ documents }: CloudState) {
  const all = [...(await documents.read())].filter(([path]) => path.startsWith("players/"));
  return all.map(([uid, { fields: wire }]) => ({ uid, wire, wants: plainFields(wire) as Record<string, unknown> }));
}

/** Sends an alert to the device that the player's document names. False: there is none. */
export async function sendAlert(
  state: CloudState,
  player: WireFields | undefined,
  subject: ChannelSubject,
  title: string,
  body: string,
  data: Record<string, string> = {},
): Promise<boolean> {
  const vibration = await getNotificationChannelsModifiers(textOf(player, "vibration") || "medium");
  const { id } = channelOf(subject, vibration);
  return state.push(textOf(player, "token"), {
    notification: { title, body },
    data: { channelId: id, title, body, ...data },
  });
}

/** A backup function: one JSON text in, one out. The key says who the player is; a known id has to be the same one's. */
function forPlayer(
  answer: (player: string, backup: Backup | undefined, sent: Sent, caller: Caller) => Promise<object>,
) {
  return async (data: unknown, caller: Caller) => {
    const sent: Sent = JSON.parse(String(data));
    const player = caller.state.options.playerOf(String(sent.key))?.id;
    if (player === undefined) return JSON.stringify({ success: false, message: "Your API key isn't known" });
    if (sent.id && sent.id !== player) {
      return JSON.stringify({ success: false, message: "Your API key belongs to another player" });
    }
    const backup = (await caller.state.backups.read()).get(String(player));
    return JSON.stringify(await answer(String(player), backup, sent, caller));
  };
}
type Sent = Record<string, unknown>;

const notShared: Backup["share"] = { ownShareEnabled: false, ownSharePassword: "", ownSharePrefs: [] };

/** Setting keys by the name of the group that players share. */
const groups: Record<string, string[]> = {
  shortcuts: ["kuvo_activeShortcutsList", "kuvo_shortcutMenu", "kuvo_shortcutTile"],
  userscripts: ["kuvo_userScriptsList"],
  targets: ["kuvo_targetsList"],
};

type Attack = Record<string, string | undefined>;

/** What the caller chose to tell of the opponent. */
function factsOf(attack: Attack): string[] {
  const { attackLevel, attackLife, attackAge, exactStats, ffsStats, fairFight, estimatedStats } = attack;
  const { xanax, refills, drinks } = attack;
  const [estimate] = (estimatedStats ?? "").split("\n");
  return [
    attackLevel && `level ${attackLevel}`,
    attackLife && `life ${attackLife}`,
    attackAge && `${attackAge} days old`,
    exactStats && `spied stats ${exactStats}`,
    ffsStats && `battle score ${ffsStats}`,
    fairFight && `fair fight ${fairFight}`,
    estimate && `estimated stats ${estimate}`,
    xanax !== "unk" && `xanax ${xanax}, refills ${refills}, drinks ${drinks}`,
  ].filter((fact) => typeof fact === "string" && fact !== "") as string[];
}

/** The cloud's functions by name. */
export const functions: Record<string, (data: unknown, caller: Caller) => Promise<unknown>> = {
  /** The newest other user with that game key, so that a lost identity gets its alerts back. */
  async lookupPlayerByApiKey(data, { state, uid }) {
    const { apiKey, currentUid } = data as { apiKey?: string; currentUid?: string };
    if (!uid) throw new CloudRefusal(401, "UNAUTHENTICATED");
    if (!apiKey) throw new CloudRefusal(400, "INVALID_ARGUMENT");
    const found = [...(await state.documents.read())]
      .filter(([path, { fields }]) => path.startsWith("players/") && textOf(fields, "apiKey") === apiKey)
      .map(([path, document]) => ({ ...document, uid: path.slice("players/".length) }))
      .filter((other) => other.uid !== currentUid)
      .sort((a, b) => b.updateTime.localeCompare(a.updateTime))[0];
    return found ? { uid: found.uid, data: plainFields(found.fields) } : null;
  },

  async "troubleshooting-sendTroubleshootingAutoNotification"(_, { state, uid }) {
    const player = await playerDocument(state, uid);
    return sendAlert(state, player, "Alerts test", "Test notification", "Your alerts reach this device!");
  },

  /**
   * Tells the players of the same faction who want to hear of it; gives how many were told. Who they are is what their
   * keys say: anybody can write another name or faction into a document.
   */
  async "factionAssist-sendAssistMessage"(data, { state, uid }) {
    const ownerOf = (fields: WireFields | undefined) => state.options.playerOf(textOf(fields, "apiKey"));
    const caller = ownerOf(await playerDocument(state, uid));
    if (!caller?.faction) return -2;
    const attack = data as Attack;
    const who = attack.attackName || `ID ${attack.attackId}`;
    const body = `${caller.name} needs help with ${[who, ...factsOf(attack)].join(", ")}`;
    const { attackLevel, attackAge } = attack;
    const discreet = [attackLevel && `Level ${attackLevel}`, attackAge && `${attackAge} days old`].filter(Boolean);
    const details = { assistId: String(attack.attackId), bulkDetails: "" };
    let told = 0;
    for (const [path, { fields }] of await state.documents.read()) {
      if (!path.startsWith("players/") || fields.factionAssistMessage?.booleanValue !== true) continue;
      const member = ownerOf(fields);
      if (member?.faction !== caller.faction || member.id === caller.id) continue;
      const isDiscreet = fields.discrete?.booleanValue === true;
      const [title, text] = isDiscreet ? ["Assist", discreet.join(" - ")] : ["Attack assist", body];
      if (await sendAlert(state, fields, "Alerts assists", title!, text!, details)) told++;
    }
    return told;
  },

  "prefsBackup-saveUserPrefs": forPlayer(async (player, backup, { prefs }, { state }) => {
    const fresh = { ...backup?.prefs, ...(prefs as Backup["prefs"]) };
    await state.backups.change((all) => void all.set(player, { prefs: fresh, share: backup?.share ?? notShared }));
    return { success: true, message: "Your settings were saved" };
  }),
  "prefsBackup-getUserPrefs": forPlayer(async (_player, backup) => ({
    success: true,
    message: backup ? "Your settings were restored" : "You have no settings online yet",
    prefs: backup?.prefs ?? {},
    configuration: backup?.share ?? notShared,
  })),
  "prefsBackup-deleteUserPrefs": forPlayer(async (player, _backup, _sent, { state }) => {
    await state.backups.change((all) => void all.delete(player));
    return { success: true, message: "Your online settings were deleted" };
  }),
  "prefsBackup-setOwnSharePrefs": forPlayer(async (player, backup, sent, { state }) => {
    const share = {
      ownShareEnabled: sent.ownShareEnabled === true,
      ownSharePassword: String(sent.ownSharePassword),
      ownSharePrefs: sent.ownSharePrefs as string[],
    };
    await state.backups.change((all) => void all.set(player, { prefs: backup?.prefs ?? {}, share }));
    return { success: true, message: "Your share settings were saved" };
  }),
  async "prefsBackup-getImportShare"(data, { state }) {
    const { shareId, sharePassword } = JSON.parse(String(data));
    const { prefs = {}, share = notShared } = (await state.backups.read()).get(String(shareId)) ?? {};
    if (!share.ownShareEnabled || share.ownSharePassword !== sharePassword) {
      return JSON.stringify({ success: false, message: "No backup is shared under this id and password" });
    }
    const keys = share.ownSharePrefs.flatMap((group) => groups[group] ?? []);
    const shared = Object.fromEntries(Object.entries(prefs).filter(([key]) => keys.includes(key)));
    return JSON.stringify({ success: true, message: "", prefs: shared });
  },
};
