import { makeAutoObservable } from "mobx";
import { find } from "../../config/registry.ts";
import type { FriendModel } from "../../models/friends/friend_model.ts";
import { errorText } from "../../utils/log.ts";
import { pauseForSeconds } from "../../utils/pause.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError, tooManyRequestsErrorId } from "../api/api_error.ts";
import { storeIdsUntilImported } from "../kept_players/interrupted_import.ts";
import type { PlayerFetcher, StoredPlayerList } from "../kept_players/stored_player_list.ts";

export interface AddFriendsFromFactionResult {
  success: boolean;
  /** Error text if nobody was added; otherwise empty. */
  message: string;
  factionId: string;
  factionName: string;
  addedCount: number;
  existingCount: number;
  errorCount: number;
}

/** Maximum number of retries for a request that the game refuses as one too many. */
const maxRateLimitRetries = 5;
/** Pause before the first retry. The second pause is twice as long, the third three times, and so on. */
const firstRetryPauseSeconds = 5;
/** An import of more members than this sends one request per second. */
const maxMembersWithoutPacing = 90;

const isTooManyRequests = (response: unknown) =>
  response instanceof ApiError &&
  (response.errorId === tooManyRequestsErrorId ||
    response.zendraErrorDetails.toLowerCase().includes("too many requests"));

/** Adds all members of a faction to the friends, one after the other. */
export class FactionImporter {
  progressMessage = "Fetching...";
  /** Number of members; 0 until the faction is known. */
  memberCount = 0;
  addedCount = 0;
  existingCount = 0;
  errorCount = 0;
  /** Whether the import stops at its next step. */
  isCancelled = false;
  readonly #friendList: StoredPlayerList<FriendModel>;
  readonly #fetchFriendAndGetRecordFactory: PlayerFetcher<FriendModel>;
  /** Whether the game has refused a request for the current member because of its request limit. */
  #wasMemberRequestRateLimited = false;
  /** An API error that every other request would get too, for example for a paused API key. */
  #errorForAllRequests: ApiError | null = null;

  constructor(friends: StoredPlayerList<FriendModel>, fetchFriend: PlayerFetcher<FriendModel>) {
    this.#friendList = friends;
    this.#fetchFriendAndGetRecordFactory = fetchFriend;
    makeAutoObservable(this, {}, { autoBind: true });
  }

  get processedCount() {
    return this.addedCount + this.existingCount + this.errorCount;
  }

  cancelImport() {
    this.isCancelled = true;
  }

  /** Runs the import. Never throws; the result contains any error. */
  async runImport(isPlayerId: boolean, id: string): Promise<AddFriendsFromFactionResult> {
    try {
      const factionId = isPlayerId ? await fetchPlayerFactionIdOrProblem(id) : { id };
      return "id" in factionId ? await this._addAllMembers(factionId.id) : this._createResult(factionId.problem);
    } catch (error) {
      return this._createResult(`Unexpected error while importing: ${errorText(error)}`);
    }
  }

  private async _addAllMembers(id: string): Promise<AddFriendsFromFactionResult> {
    const faction = await this._requestWithinApiLimit(() => ApiCallsV1.getFaction(id));
    const noMembersMessage = "No members could be added.";
    if (this.isCancelled) return this._createResult(noMembersMessage, id);
    if (faction instanceof ApiError) return this._createResult(faction.zendraErrorDetails, id);
    if (!faction.ID) return this._createResult("Can't locate the given faction!", id);
    const name = faction.name ?? "";
    const members = [...(faction.members?.keys() ?? [])];
    if (members.length === 0) return this._createResult("No members found for this faction!", id, name);
    await this.#friendList.whenLoaded;
    this._setProgress({ memberCount: members.length });
    await storeIdsUntilImported(this.#friendList.name, members, this._addMembers(members));
    return this._createResult(this.addedCount + this.existingCount > 0 ? "" : noMembersMessage, id, name);
  }

  private async _addMembers(memberIds: readonly string[]) {
    for (const memberId of memberIds) {
      if (this.isCancelled) break;
      await this._addMember(memberId);
    }
    await this.#friendList.saveList();
  }

  private async _addMember(memberId: string) {
    if (this.#friendList.getPlayer(Number(memberId))) {
      this._setProgress({ progressMessage: "Skipping existing...", existingCount: this.existingCount + 1 });
      return;
    }
    this.#wasMemberRequestRateLimited = false;
    const fetchMember: PlayerFetcher<FriendModel> = async (playerId) => {
      const response =
        this.#errorForAllRequests ??
        (await this._requestWithinApiLimit(() => this.#fetchFriendAndGetRecordFactory(playerId)));
      if (response instanceof ApiError && response.affectsAllRequests) this.#errorForAllRequests = response;
      return this.isCancelled ? new ApiError({ zendraErrorDetails: "The import was cancelled" }) : response;
    };
    const addResult = await this.#friendList.addPlayer(memberId, fetchMember, { hasMorePlayersToAdd: true });
    if (addResult.success)
      this._setProgress({
        progressMessage: `Imported: ${addResult.name || "Unknown"}`,
        addedCount: this.addedCount + 1,
      });
    else if (this.isCancelled) return;
    else this._setProgress({ progressMessage: "Error fetching...", errorCount: this.errorCount + 1 });
    if (!this.#errorForAllRequests && (this.#wasMemberRequestRateLimited || this.memberCount > maxMembersWithoutPacing))
      await pauseForSeconds(1);
  }

  /**
   * Sends a request and repeats it after a pause if the game refuses it as one too many. Waits first if the remaining
   * calls are needed for what the user is looking at.
   */
  private async _requestWithinApiLimit<T>(sendRequest: () => Promise<T | ApiError>): Promise<T | ApiError> {
    while (!this.isCancelled && find("ApiCallerController")?.canSendBulkCall === false) {
      this._setProgress({ progressMessage: "API Limit: Waiting..." });
      await pauseForSeconds(1);
    }
    let response = await sendRequest();
    for (let retry = 1; retry <= maxRateLimitRetries && isTooManyRequests(response) && !this.isCancelled; retry++) {
      this.#wasMemberRequestRateLimited = true;
      this._setProgress({
        progressMessage: `API Limit: Waiting... (Retry ${retry})`,
        memberCount: this.memberCount || 1,
      });
      await pauseForSeconds(retry * firstRetryPauseSeconds);
      if (!this.isCancelled) response = await sendRequest();
    }
    return response;
  }

  private _setProgress(
    changes: Partial<Pick<this, "progressMessage" | "memberCount" | "addedCount" | "existingCount" | "errorCount">>,
  ) {
    Object.assign(this, changes);
  }

  private _createResult(message: string, factionId = "", factionName = ""): AddFriendsFromFactionResult {
    const { addedCount, existingCount, errorCount } = this;
    return { success: message === "", message, factionId, factionName, addedCount, existingCount, errorCount };
  }
}

async function fetchPlayerFactionIdOrProblem(playerId: string): Promise<{ id: string } | { problem: string }> {
  const player = await ApiCallsV1.getTarget(playerId);
  if (player instanceof ApiError) return { problem: player.zendraErrorDetails };
  const id = player.faction?.factionId;
  return id ? { id: String(id) } : { problem: `${player.name} does not belong to a faction!` };
}
