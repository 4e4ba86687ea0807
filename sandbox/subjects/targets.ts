import { GameError, getLimit, paginate } from "../api_call.ts";
import { requireNumber } from "../control_fields.ts";
import { getMainPlayers } from "../population.ts";
import type { Subject } from "../subject.ts";
import { getLastAction, getStatusV2 } from "./status.ts";

declare module "../state.ts" {
  interface Player {
    /** Ids in the target list that the game itself keeps. */
    targets: number[];
  }
}

export const targets: Subject = {
  player: {
    targets: (player, world) => {
      const { mara } = getMainPlayers(world);
      const others = world.state.players.filter(({ faction }) => faction !== mara.faction);
      return player === mara ? others.slice(0, 56).map(({ id }) => id) : [];
    },
  },
  v2: [
    [
      /^\/user\/list$/,
      (call) => {
        const { world, caller, query } = call;
        if (query.get("cat") !== "Targets") throw new GameError(4);
        const list = caller.targets.flatMap((id) => world.player(id) ?? []);
        if (query.get("sort") === "DESC") list.reverse();
        const { rows, _metadata } = paginate(call, "/user/list", list, Math.min(50, getLimit(call, 20)));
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
  playerChanges: {
    /** Sets the length of the player's target list. Players are added to the world if necessary. */
    targets(world, player, value) {
      const count = requireNumber(value, "targets");
      world.addPlayersUntil(count + 1);
      const others = world.state.players.filter((other) => other !== player);
      player.targets = others.slice(-count).map(({ id }) => id);
    },
  },
};
