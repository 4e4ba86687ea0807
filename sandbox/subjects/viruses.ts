import type { Subject } from "../subject.ts";
import { hourSeconds } from "../times.ts";
import { getItemIdOfType } from "./items.ts";

declare module "../state.ts" {
  interface Player {
    /** The computer virus that the player is programming: its item id, and when it is finished in epoch seconds. */
    virus: { item: number; until: number } | null;
  }
}

export const virusesSubject: Subject = {
  initialPlayerValueGetters: {
    virus: ({ name }, world) =>
      name === "MaraQuill"
        ? { item: getItemIdOfType(world, "Tool", 6), until: world.nowSeconds() + 30 * hourSeconds }
        : null,
  },
  v2Routes: [
    [
      /^\/user\/virus$/,
      ({ world, caller: { virus } }) => ({
        virus:
          virus && virus.until > world.nowSeconds()
            ? { item: { id: virus.item, name: world.getItem(virus.item)?.name ?? "" }, until: virus.until }
            : null,
      }),
    ],
  ],
};
