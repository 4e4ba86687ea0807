import { GameError, limitOf, pageOf } from "../call.ts";
import { castOf } from "../cast.ts";
import { number } from "../control_fields.ts";
import type { Subject } from "../subject.ts";
import { lastActionOf, statusV2 } from "./status.ts";

declare module "../state.ts" {
  interface Player {
    /** The list of targets that the game itself keeps. */
    targets: number[];
  }
}

export const targets: Subject = {
  player: {
    targets: (player, world) => {
      const { mara } = castOf(world);
      const others = world.state.players.filter(({ faction }) => faction !== mara.faction);
      return player === mara ? others.slice(0, 56).map(({ id }) => id) : [];
    },
  },
  v2: [
    [
      /^\/user\/list$/,
      (call) => {
        const { world, me, query } = call;
        if (query.get("cat") !== "Targets") throw new GameError(4);
        const list = me.targets.flatMap((id) => world.player(id) ?? []);
        if (query.get("sort") === "DESC") list.reverse();
        const { rows, _metadata } = pageOf(call, "/user/list", list, Math.min(50, limitOf(call, 20)));
        return {
          list: rows.map((player) => ({
            id: player.id,
            name: player.name,
            level: player.level,
            faction_id: player.faction || null,
            last_action: lastActionOf(world, player),
            status: statusV2(world, player),
          })),
          _metadata,
        };
      },
    ],
  ],
  changes: {
    /** So many others on the player's list; for a long one, more players move in. */
    targets(world, player, value) {
      const count = number(value, "targets");
      world.settle(count + 1);
      const others = world.state.players.filter((other) => other !== player);
      player.targets = others.slice(-count).map(({ id }) => id);
    },
  },
};
