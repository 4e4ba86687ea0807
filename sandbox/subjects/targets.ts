/*
 * Keeps a list of target ids for each player and serves it, page by page, through the `/user/list`
 * route. Only ids are stored; level, last action and status are looked up for each request, so
 * they follow the current state of the world. A property setter replaces the list to try out other
 * lengths.
 */
import { GameApiError, getRequestedLimitOrDefault, paginate } from "../api_call.ts";
import { requireNumber } from "../control_fields.ts";
import { getNamedPlayersAndRivals } from "../population.ts";
import type { Subject } from "../subject.ts";
import { getLastAction, getStatusV2 } from "./status.ts";

declare module "../state.ts" {
  interface Player {
    /** Ids in the target list that the game itself keeps. */
    targets: number[];
  }
}

export const targetsSubject: Subject = {
  initialPlayerValueGetters: {
    targets: (player, world) => {
      const { mara } = getNamedPlayersAndRivals(world);
      // Leaves out Mara too, since she is in her own faction.
      const possibleTargets = world.state.players.filter(({ faction }) => faction !== mara.faction);
      return player === mara ? possibleTargets.slice(0, 56).map(({ id }) => id) : [];
    },
  },
  v2Routes: [
    [
      /^\/user\/list$/,
      (call) => {
        const { world, caller, query } = call;
        if (query.get("cat") !== "Targets") throw new GameApiError(4);
        // Skips ids that no longer belong to a player. `flatMap` also creates a new array, so
        // reversing it below doesn't change the stored order.
        const targetPlayers = caller.targets.flatMap((id) => world.getPlayer(id) ?? []);
        if (query.get("sort") === "DESC") targetPlayers.reverse();
        // Sorting has to come first, so that the pages divide the sorted list. A page has 20
        // players by default and at most 50, fewer than the 56 that Mara's list can have.
        const { rows, _metadata } = paginate(
          call,
          "/user/list",
          targetPlayers,
          Math.min(50, getRequestedLimitOrDefault(call, 20)),
        );
        return {
          list: rows.map((player) => ({
            id: player.id,
            name: player.name,
            level: player.level,
            faction_id: player.faction || null,
            last_action: getLastAction(world, player),
            status: getStatusV2(world, player),
          })),
          _metadata,
        };
      },
    ],
  ],
  playerPropertySetters: {
    /** Sets the length of the player's target list. Players are added to the world if necessary. */
    targets(world, player, value) {
      const targetCount = requireNumber(value, "targets");
      // One more than requested, because the player can't be their own target.
      world.ensurePlayerCount(targetCount + 1);
      const possibleTargets = world.state.players.filter((other) => other !== player);
      player.targets = possibleTargets.slice(-targetCount).map(({ id }) => id);
    },
  },
};
