import type { Subject } from "../subject.ts";
import { hour } from "../times.ts";
import { typed } from "./items.ts";

declare module "../state.ts" {
  interface Player {
    /** The one that the player programs. */
    virus: { item: number; until: number } | null;
  }
}

export const viruses: Subject = {
  player: {
    virus: ({ name }, world) =>
      name === "MaraQuill" ? { item: typed(world, "Tool", 6), until: world.now() + 30 * hour } : null,
  },
  v2: [
    [
      /^\/user\/virus$/,
      ({ world, me: { virus } }) => ({
        virus:
          virus && virus.until > world.now()
            ? { item: { id: virus.item, name: world.item(virus.item)?.name ?? "" }, until: virus.until }
            : null,
      }),
    ],
  ],
};
