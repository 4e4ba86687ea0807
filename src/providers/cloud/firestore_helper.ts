import { the } from "../../config/registry.ts";
import type { OwnProfileBasic } from "../../models/profile/own_profile_basic.ts";
import type { CloudFields } from "../../platform/cloud.ts";
import { platform } from "../../platform/platform.ts";
import { errorText, log } from "../../utils/log.ts";

const players = "players";

async function ownId(): Promise<string> {
  const user = await platform().cloud.currentUser();
  if (!user) throw new Error("Nobody is signed in to the cloud");
  return user.uid;
}
/** Whoever hasn't chosen wants to hear when the faction needs help. */
const wantsAssists = (known: CloudFields | null) => known?.factionAssistMessage !== false;
const change = async (fields: CloudFields) => platform().cloud.writeDocument(players, await ownId(), fields, "update");

/** The player's document in the cloud: whoever sends alerts knows the player and this device by it. */
export class FirestoreHelper {
  /** Who the player is. What else stands in the document stays. */
  async uploadUsersProfileDetail({ name, level, life, playerId, faction, userApiKey: apiKey }: OwnProfileBasic) {
    const uid = await ownId();
    const token = await platform()
      .push.token()
      .catch(() => null);
    const known = await platform().cloud.readDocument(players, uid);
    const fields = {
      uid,
      name,
      level,
      apiKey,
      life: life?.current ?? null,
      playerId,
      platform: "android",
      version: platform().config.version,
      faction: faction?.factionId ?? 0,
      factionAssistMessage: wantsAssists(known),
      token: token ?? "error",
      tokenErrors: 0,
    };
    // Removed meanwhile, the key and its document would come back and stay.
    if (the("UserController").apiKey !== apiKey) return;
    await platform().cloud.writeDocument(players, uid, fields, "merge");
  }

  /** False: the alert server doesn't know that the player is still there. */
  async uploadLastActiveTimeAndTokensToFirebase(ms: number): Promise<boolean> {
    const { apiKey } = the("UserController");
    try {
      await change({ lastActive: ms, active: true, ...(apiKey && { apiKey }) });
      return true;
    } catch (error) {
      log(`Error in uploadLastActiveTime: ${errorText(error)}`);
      return false;
    }
  }

  setVibrationPattern(name: string) {
    return change({ vibration: name });
  }

  async getFactionAssistMessage(): Promise<boolean> {
    return wantsAssists(await platform().cloud.readDocument(players, await ownId()));
  }
  async toggleFactionAssistMessage(factionAssistMessage: boolean) {
    await platform().cloud.writeDocument(players, await ownId(), { factionAssistMessage }, "merge");
  }

  async deleteUserProfile() {
    await platform().cloud.deleteDocument(players, await ownId());
  }
}
