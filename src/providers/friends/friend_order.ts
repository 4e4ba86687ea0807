/*
 * Sorts friends by level, name or faction: `sortFriends` hands `inOrder` the chosen order together
 * with the value to compare for each of the three.
 */
import type { FriendModel } from "../../models/friends/friend_model.ts";
import { inOrder } from "../player_order.ts";

/** The orders of the friends list, by the names that they are stored under. */
export const friendSorts = [
  ["levelDes", "Sort by level (des)"],
  ["levelAsc", "Sort by level (asc)"],
  ["factionDes", "Sort by faction (des)"],
  ["factionAsc", "Sort by faction (asc)"],
  ["nameDes", "Sort by name (des)"],
  ["nameAsc", "Sort by name (asc)"],
] as const;

export type FriendSortType = (typeof friendSorts)[number][0];

const factionOf = ({ hasFaction, faction }: FriendModel) => (hasFaction && faction?.factionName) || "";

/**
 * A friend whose faction name comes out empty gets group 1 and the others get 0, which separates
 * the two kinds independently of the names compared.
 */
export const sortFriends = (friends: readonly FriendModel[], sort: FriendSortType): FriendModel[] =>
  inOrder(friends, sort, {
    name: ({ name }) => name,
    by: {
      level: { value: ({ level }) => level ?? 0 },
      name: { value: ({ name }) => (name ?? "").toLowerCase() },
      faction: { value: factionOf, group: (friend) => (factionOf(friend) === "" ? 1 : 0) },
    },
  });
