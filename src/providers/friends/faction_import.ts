import { makeAutoObservable } from "mobx";
import { find } from "../../config/registry.ts";
import type { FriendModel } from "../../models/friends/friend_model.ts";
import { errorText } from "../../utils/log.ts";
import { pause } from "../../utils/pause.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import type { AskAbout, KeptPlayers } from "../kept_players/kept_players.ts";
import { tooManyRequests } from "../refresh/paced_refresh.ts";

export interface AddFriendsFromFactionResult {
  success: boolean;
  /** Why nobody came. */
  message: string;
  factionId: string;
  factionName: string;
  addedCount: number;
  existingCount: number;
  errorCount: number;
}

/** Of each question, while the game has had enough. */
const mostRetries = 5;
const retrySeconds = 5;
/** Members of a larger faction come one a second. */
const mostUnpaced = 90;

const isRefused = (answer: unknown) =>
  answer instanceof ApiError &&
  (answer.errorId === tooManyRequests || answer.zendraErrorDetails.toLowerCase().includes("too many requests"));

/** Makes everybody of a faction a friend, one after the other. */
export class FactionImport {
  message = "Fetching...";
  /** 0 until the faction is known. */
  total = 0;
  addedCount = 0;
  existingCount = 0;
  errorCount = 0;
  /** It ends at the next step. */
  isCancelled = false;
  private readonly _friends: KeptPlayers<FriendModel>;
  private readonly _askAbout: AskAbout<FriendModel>;
  private _wasRefused = false;
  /** What the game has said to one question and would say to all. */
  private _answerForAll: ApiError | null = null;

  constructor(friends: KeptPlayers<FriendModel>, askAbout: AskAbout<FriendModel>) {
    this._friends = friends;
    this._askAbout = askAbout;
    makeAutoObservable<this, "_friends" | "_askAbout" | "_wasRefused" | "_answerForAll">(
      this,
      { _friends: false, _askAbout: false, _wasRefused: false, _answerForAll: false },
      { autoBind: true },
    );
  }

  get current() {
    return this.addedCount + this.existingCount + this.errorCount;
  }

  cancel() {
    this.isCancelled = true;
  }

  /** It never fails: the result says what went wrong. */
  async start(isPlayerId: boolean, id: string): Promise<AddFriendsFromFactionResult> {
    try {
      const factionId = isPlayerId ? await factionOf(id) : { id };
      return "id" in factionId ? await this._addAll(factionId.id) : this._result(factionId.problem);
    } catch (error) {
      return this._result(`Unexpected error while importing: ${errorText(error)}`);
    }
  }

  private async _addAll(id: string): Promise<AddFriendsFromFactionResult> {
    const faction = await this._patiently(() => ApiCallsV1.getFaction(id));
    const none = "No members could be added.";
    if (this.isCancelled) return this._result(none, id);
    if (faction instanceof ApiError) return this._result(faction.zendraErrorDetails, id);
    if (!faction.ID) return this._result("Can't locate the given faction!", id);
    const name = faction.name ?? "";
    const members = [...(faction.members?.keys() ?? [])];
    if (members.length === 0) return this._result("No members found for this faction!", id, name);
    await this._friends.loaded;
    this._tell({ total: members.length });
    for (const member of members) {
      if (this.isCancelled) break;
      await this._add(member);
    }
    await this._friends.save();
    return this._result(this.addedCount + this.existingCount > 0 ? "" : none, id, name);
  }

  private async _add(member: string) {
    if (this._friends.get(Number(member))) {
      this._tell({ message: "Skipping existing...", existingCount: this.existingCount + 1 });
      return;
    }
    this._wasRefused = false;
    const ask: AskAbout<FriendModel> = async (playerId) => {
      const answer = this._answerForAll ?? (await this._patiently(() => this._askAbout(playerId)));
      if (answer instanceof ApiError && answer.isForAll) this._answerForAll = answer;
      return this.isCancelled ? new ApiError({ zendraErrorDetails: "The import was cancelled" }) : answer;
    };
    const added = await this._friends.add(member, ask, { isOneOfMany: true });
    if (added.success) this._tell({ message: `Imported: ${added.name || "Unknown"}`, addedCount: this.addedCount + 1 });
    else if (this.isCancelled) return;
    else this._tell({ message: "Error fetching...", errorCount: this.errorCount + 1 });
    if (!this._answerForAll && (this._wasRefused || this.total > mostUnpaced)) await pause(1);
  }

  /** Asks again after a while when the game has had enough, and leaves its answers to what the player looks at meanwhile. */
  private async _patiently<T>(ask: () => Promise<T | ApiError>): Promise<T | ApiError> {
    while (!this.isCancelled && find("ApiCallerController")?.hasRoom === false) {
      this._tell({ message: "API Limit: Waiting..." });
      await pause(1);
    }
    let answer = await ask();
    for (let retry = 1; retry <= mostRetries && isRefused(answer) && !this.isCancelled; retry++) {
      this._wasRefused = true;
      this._tell({ message: `API Limit: Waiting... (Retry ${retry})`, total: this.total || 1 });
      await pause(retry * retrySeconds);
      if (!this.isCancelled) answer = await ask();
    }
    return answer;
  }

  private _tell(news: Partial<Pick<this, "message" | "total" | "addedCount" | "existingCount" | "errorCount">>) {
    Object.assign(this, news);
  }

  private _result(message: string, factionId = "", factionName = ""): AddFriendsFromFactionResult {
    const { addedCount, existingCount, errorCount } = this;
    return { success: message === "", message, factionId, factionName, addedCount, existingCount, errorCount };
  }
}

async function factionOf(playerId: string): Promise<{ id: string } | { problem: string }> {
  const player = await ApiCallsV1.getTarget(playerId);
  if (player instanceof ApiError) return { problem: player.zendraErrorDetails };
  const id = player.faction?.factionId;
  return id ? { id: String(id) } : { problem: `${player.name} does not belong to a faction!` };
}
