import type { Subject } from "../subject.ts";
import { hour } from "../times.ts";
import { getItemIdOfType } from "./items.ts";

declare module "../state.ts" {
  interface Player {
    /** The computer virus that the player is programming. */
    virus: { item: number; until: number } | null;
  }
}

export const viruses: Subject = {
  player: {
    virus: ({ name }, world) =>
      name === "MaraQuill" ? { item: getItemIdOfType(world, "Tool", 6), until: world.now() + 30 * hour } : null,
  },
  v2: [
    [
      /^\/user\/virus$/,
      ({ world, caller: { virus } }) => ({
        virus:
          virus && virus.until > world.now()
            ? { item: { id: virus.item, name: world.item(virus.item)?.name ?? "" }, until: virus.until }
            : null,
      }),
    ],
  ],
};
