import { observable, reaction, runInAction } from "mobx";
import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import { ApiCallsV1 } from "../../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../../providers/api/api_error.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import type { PageModule, ToolPage } from "../page/page_module.ts";

/** The battle stats in the order in which they are shown: short name, and name in the game's texts. */
const stats = [
  ["STR", "strength"],
  ["DEF", "defense"],
  ["SPD", "speed"],
  ["DEX", "dexterity"],
] as const;

/**
 * Returns the gym gains from perks as text, e.g. "STR 10%, DEF 0%, SPD 5%, DEX 0%". Empty if there are none or if a
 * text can't be parsed.
 */
export function gymGains(perks: readonly string[]): string {
  const gains = stats.map(([short, stat]) => {
    const perk = perks.findLast((text) => text.includes(`${stat} gym gains`));
    return { short, gain: perk === undefined ? 0 : Number(/(\d+)%/.exec(perk)?.[1] ?? Number.NaN) };
  });
  if (gains.some(({ gain }) => Number.isNaN(gain)) || gains.every(({ gain }) => gain === 0)) return "";
  return gains.map(({ short, gain }) => `${short} ${gain}%`).join(", ");
}

/** Shows in the gym by how much the user's faction increases their training. */
export function gymModule(page: ToolPage): PageModule {
  /** The last known gains, which are shown at once on the next visit. */
  const known = observable.box({ player: 0, gains: "" });
  /** Returns the id of the user while the gym is open; 0 on other pages. */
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
    // Repeats a failed request when the user reloads the page.
    onLoadStop: () => (hasFailed && visitor() !== 0 ? learn() : undefined),
    dispose: stop,
  };
}
