import { observable, reaction, runInAction } from "mobx";
import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import { ApiCallsV1 } from "../../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../../providers/api/api_error.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import type { PageModule, ToolPage } from "../page/page_module.ts";

/** In the order in which they are shown, each with the game's word for it. */
const stats = [
  ["STR", "strength"],
  ["DEF", "defense"],
  ["SPD", "speed"],
  ["DEX", "dexterity"],
] as const;

/** "STR 10%, DEF 0%, SPD 5%, DEX 0%"; empty: there is nothing to tell, or the game says it in a way that isn't known. */
export function gymGains(perks: readonly string[]): string {
  const gains = stats.map(([short, stat]) => {
    const perk = perks.findLast((text) => text.includes(`${stat} gym gains`));
    return { short, gain: perk === undefined ? 0 : Number(/(\d+)%/.exec(perk)?.[1] ?? Number.NaN) };
  });
  if (gains.some(({ gain }) => Number.isNaN(gain)) || gains.every(({ gain }) => gain === 0)) return "";
  return gains.map(({ short, gain }) => `${short} ${gain}%`).join(", ");
}

/** What the player's faction adds to their training. */
export function gymModule(page: ToolPage): PageModule {
  /** They show at once on the same player's next visit. */
  const known = observable.box({ player: 0, gains: "" });
  /** Whose gym it is; 0: another page. */
  const visitor = () => (page.game?.name === "gym" ? the("UserController").playerId : 0);
  let hasFailed = false;
  const learn = async () => {
    const player = visitor();
    const perks = await ApiCallsV1.getUserPerks();
    if (player !== visitor()) return;
    hasFailed = perks instanceof ApiError;
    if (!(perks instanceof ApiError))
      runInAction(() => known.set({ player, gains: gymGains(perks.factionPerks ?? []) }));
  };
  const stop = reaction(visitor, (player) => {
    if (player !== 0) unawaited(learn, "gym gains");
  });
  return {
    gamePages: ["gym"],
    panel: {
      at: "top",
      View: observer(() => {
        const { player, gains } = known.get();
        if (gains === "" || player !== the("UserController").playerId) return null;
        return (
          <section className="pp-line" aria-label="Gym gains">
            <span className="k-orange">Steadfast:</span> {gains}
          </section>
        );
      }),
    },
    // The player's next try.
    onLoadStop: () => (hasFailed && visitor() !== 0 ? learn() : undefined),
    dispose: stop,
  };
}
