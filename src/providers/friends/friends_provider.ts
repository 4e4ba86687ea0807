import { makeAutoObservable, runInAction } from "mobx";
import { FriendModel } from "../../models/friends/friend_model.ts";
import { writtenOnce } from "../../models/record.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { type Added, type Fresh, KeptPlayers, type Newcomer } from "../kept_players/kept_players.ts";
import type { RefreshRun } from "../refresh/paced_refresh.ts";
import { type AddFriendsFromFactionResult, FactionImport } from "./faction_import.ts";
import { type FriendSortType, friendSorts, sortFriends } from "./friend_order.ts";

const standardSort: FriendSortType = "levelDes";

/** Whom the player trades and flies with. Who comes stands last; only sorting changes the order. */
export class FriendsProvider {
  /** The last chosen one. */
  currentSort: FriendSortType | null = null;
  /** Part of a name. It isn't stored. */
  filterText = "";
  /** While the members of a faction are added. */
  factionImport: FactionImport | null = null;
  readonly list = new KeptPlayers<FriendModel>({
    name: "friends",
    twice: "Friend already exists!",
    idOf: ({ playerId }) => playerId,
    read: (text) => FriendModel.fromJson(readJsonObject(text)),
    write: writtenOnce(FriendModel),
    stored: prefs.getFriendsList,
    store: prefs.setFriendsList,
    refreshing: () => askAbout,
    mostUnpaced: 90,
    first: async (friends) => {
      const sort = (await prefs.getFriendsSort()) || standardSort;
      runInAction(() => {
        this.currentSort = friendSorts.find(([name]) => name === sort)?.[0] ?? null;
      });
      return friends;
    },
  });

  constructor() {
    makeAutoObservable(this, { list: false }, { autoBind: true });
  }

  /** Whom the search leaves in the list. */
  get shown(): readonly FriendModel[] {
    const text = this.filterText.trim().toUpperCase();
    return this.list.players.filter(({ name }) => (name ?? "").toUpperCase().includes(text));
  }
  setFilterText(text: string) {
    this.filterText = text;
  }

  addFriend(playerId: string): Promise<Added> {
    return this.list.add(playerId, askAbout);
  }

  /** Whoever is a friend already stays as they are, unless the newcomers take everybody's place. */
  importFriends(newcomers: readonly Newcomer[], replacesAll: boolean): Promise<RefreshRun | ApiError> {
    return this.list.importAll(newcomers, async () => askAbout, { replacesAll, keepsKnown: !replacesAll });
  }

  /** Adds everybody of a faction, which is given by its own id or by that of a member. */
  async addFriendsFromFaction(isPlayerId: boolean, id: string): Promise<AddFriendsFromFactionResult> {
    const run = new FactionImport(this.list, askAbout);
    this._setImport(run);
    try {
      return await run.start(isPlayerId, id);
    } finally {
      this._setImport(null);
    }
  }

  async sortTargets(sort: FriendSortType) {
    await this.list.loaded;
    runInAction(() => {
      this.currentSort = sort;
    });
    await Promise.all([prefs.setFriendsSort(sort), this.list.change((friends) => sortFriends(friends, sort))]);
  }

  /** Ends what runs. */
  stop() {
    this.factionImport?.cancel();
    this.list.stop();
  }

  private _setImport(run: FactionImport | null) {
    this.factionImport = run;
  }
}

async function askAbout(playerId: number): Promise<Fresh<FriendModel> | ApiError> {
  const fresh = await ApiCallsV1.getFriends(String(playerId));
  if (fresh instanceof ApiError) return fresh;
  // The game has this block for everybody, also for those who are in none.
  if (!fresh.faction) return new ApiError({ errorId: 101, kuvoErrorDetails: "A friend came without a faction" });
  const friend = { ...fresh, hasFaction: fresh.faction.factionId !== 0, lastUpdated: clock.date() };
  return () => friend;
}
