/*
 * Supplies `sortPlayers` with the values that friends can be ordered by, and derives the permitted
 * order names from the option table, in which `FriendsProvider` also looks up a stored order.
 */
import type { FriendModel } from "../../models/friends/friend_model.ts";
import { sortPlayers } from "../sort_players.ts";

/** Sort orders of the friends list, each with its stored name and its label. */
export const friendSortOptions = [
  ["levelDes", "Sort by level (des)"],
  ["levelAsc", "Sort by level (asc)"],
  ["factionDes", "Sort by faction (des)"],
  ["factionAsc", "Sort by faction (asc)"],
  ["nameDes", "Sort by name (des)"],
  ["nameAsc", "Sort by name (asc)"],
] as const;

export type FriendSortType = (typeof friendSortOptions)[number][0];

/**
 * Yields an empty string if `hasFaction` is false or the name is missing; `sortFriends` then puts
 * the friend in group 1 instead of 0.
 */
const getFactionName = ({ hasFaction, faction }: FriendModel) => (hasFaction && faction?.factionName) || "";

export const sortFriends = (friends: readonly FriendModel[], sort: FriendSortType): FriendModel[] =>
  sortPlayers(friends, sort, {
    getPlayerName: ({ name }) => name,
    criterionBySortField: {
      level: { getValue: ({ level }) => level ?? 0 },
      name: { getValue: ({ name }) => (name ?? "").toLowerCase() },
      faction: { getValue: getFactionName, getGroup: (friend) => (getFactionName(friend) === "" ? 1 : 0) },
    },
  });
