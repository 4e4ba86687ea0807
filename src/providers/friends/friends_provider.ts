import { makeAutoObservable, runInAction } from "mobx";
import { FriendModel } from "../../models/friends/friend_model.ts";
import { createCachedSerializer } from "../../models/record.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import {
  type AddPlayerResult,
  type CreateFromPreviousRecord,
  type ImportedPlayer,
  StoredPlayerList,
} from "../kept_players/stored_player_list.ts";
import type { RefreshRun } from "../refresh/player_refresher.ts";
import { type AddFriendsFromFactionResult, FactionImporter } from "./faction_import.ts";
import { type FriendSortType, friendSortOptions, sortFriends } from "./sort_friends.ts";

const defaultSort: FriendSortType = "levelDes";

/** The user's list of friends. New friends are added at the end; only sorting changes the order. */
export class FriendsProvider {
  /** The sort order that the user chose last. */
  currentSort: FriendSortType | null = null;
  /** The search text, which matches any part of a name. Not stored. */
  filterText = "";
  /** The running import of a faction's members. */
  runningFactionImporter: FactionImporter | null = null;
  readonly friendList = new StoredPlayerList<FriendModel>({
    name: "friends",
    alreadyAddedError: "Friend already exists!",
    getId: ({ playerId }) => playerId,
    parseRecord: (text) => FriendModel.fromJson(readJsonObject(text)),
    writeRecord: createCachedSerializer(FriendModel),
    loadRecordTexts: prefs.getFriendsList,
    saveRecordTexts: prefs.setFriendsList,
    createPlayerFetcher: () => fetchFriendAndGetRecordFactory,
    maxPlayersWithoutPacing: 90,
    prepareLoadedPlayers: async (friends) => {
      const sort = (await prefs.getFriendsSort()) || defaultSort;
      runInAction(() => {
        this.currentSort = friendSortOptions.find(([name]) => name === sort)?.[0] ?? null;
      });
      return friends;
    },
  });

  constructor() {
    makeAutoObservable(this, { friendList: false }, { autoBind: true });
  }

  /** The friends whose names match the search text. */
  get filteredFriends(): readonly FriendModel[] {
    const text = this.filterText.trim().toUpperCase();
    return this.friendList.players.filter(({ name }) => (name ?? "").toUpperCase().includes(text));
  }
  setFilterText(text: string) {
    this.filterText = text;
  }

  addFriend(playerId: string): Promise<AddPlayerResult> {
    return this.friendList.addPlayer(playerId, fetchFriendAndGetRecordFactory);
  }

  /** Imports friends from a backup. Existing friends stay unchanged, unless the backup replaces the whole list. */
  importFriends(
    importedFriends: readonly ImportedPlayer[],
    replacesWholeList: boolean,
  ): Promise<RefreshRun | ApiError> {
    return this.friendList.importOrJoinRunningImport(importedFriends, async () => fetchFriendAndGetRecordFactory, {
      replacesWholeList,
      skipsExistingPlayers: !replacesWholeList,
    });
  }

  /**
   * Adds all members of a faction. `id` is the faction's id, or the id of one of its members if `isPlayerId` is true.
   */
  async addFriendsFromFaction(isPlayerId: boolean, id: string): Promise<AddFriendsFromFactionResult> {
    const factionImport = new FactionImporter(this.friendList, fetchFriendAndGetRecordFactory);
    this._setRunningFactionImporter(factionImport);
    try {
      return await factionImport.runImport(isPlayerId, id);
    } finally {
      this._setRunningFactionImporter(null);
    }
  }

  /** Sorts the friends and stores the sort order. */
  async sortTargets(sort: FriendSortType) {
    await this.friendList.whenLoaded;
    runInAction(() => {
      this.currentSort = sort;
    });
    await Promise.all([
      prefs.setFriendsSort(sort),
      this.friendList.changeList((friends) => sortFriends(friends, sort)),
    ]);
  }

  /** Stops a running import or refresh. */
  stopRefreshAndImport() {
    this.runningFactionImporter?.cancelImport();
    this.friendList.stopRefreshAndImport();
  }

  private _setRunningFactionImporter(factionImport: FactionImporter | null) {
    this.runningFactionImporter = factionImport;
  }
}

async function fetchFriendAndGetRecordFactory(
  playerId: number,
): Promise<CreateFromPreviousRecord<FriendModel> | ApiError> {
  const response = await ApiCallsV1.getFriends(String(playerId));
  if (response instanceof ApiError) return response;
  // Rejects a response without this field, which the game sends for every player, even for those without a faction.
  if (!response.faction) return new ApiError({ errorId: 101, kuvoErrorDetails: "A friend came without a faction" });
  const friend = { ...response, hasFaction: response.faction.factionId !== 0, lastUpdated: clock.date() };
  return () => friend;
}
