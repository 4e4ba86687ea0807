import { observable, reaction, runInAction } from "mobx";
import { observer } from "mobx-react-lite";
import { the } from "../../../../config/registry.ts";
import { ApiCallsV1 } from "../../../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../../../providers/api/api_error.ts";
import { clock } from "../../../../utils/clock.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import type { PageModule, TabPage } from "../../page/page_module.ts";

/** Time for which the gains aren't requested again. The user may open the gym every few seconds. */
const minRequestIntervalMs = 60_000;
/** The battle stats in the order in which they are shown: short name, and name in the game's texts. */
const battleStatNames = [
  ["STR", "strength"],
  ["DEF", "defense"],
  ["SPD", "speed"],
  ["DEX", "dexterity"],
] as const;

/**
 * Returns the gym gains from perks as text, e.g. "STR 10%, DEF 0%, SPD 5%, DEX 0%". Empty if there are none or if a
 * text can't be parsed.
 */
export function formatGymGainsFromPerks(perks: readonly string[]): string {
  const gainsByStat = battleStatNames.map(([short, stat]) => {
    const perk = perks.findLast((text) => text.includes(`${stat} gym gains`));
    return { short, gain: perk === undefined ? 0 : Number(/(\d+)%/.exec(perk)?.[1] ?? Number.NaN) };
  });
  if (gainsByStat.some(({ gain }) => Number.isNaN(gain)) || gainsByStat.every(({ gain }) => gain === 0)) return "";
  return gainsByStat.map(({ short, gain }) => `${short} ${gain}%`).join(", ");
}

/** Shows in the gym by how much the user's faction increases their training. */
export function factionGymPerksModule(page: TabPage): PageModule {
  /** The faction's last known gym perks as text, shown at once on the next visit. */
  const knownGains = observable.box({ player: 0, gains: "" });
  /** When the known gains were requested. 0 if the user or their faction has changed since. */
  let knownGainsRequestedAt = 0;
  /** Returns the id of the user while the gym is open; 0 on other pages. */
  const getGymUserId = () => (page.currentGamePage?.kind === "gym" ? the("UserController").playerId : 0);
  const fetchGainsIfGymIsOpen = async () => {
    const requestedPlayerId = getGymUserId();
    if (requestedPlayerId === 0 || clock.getMsSince(knownGainsRequestedAt) < minRequestIntervalMs) return;
    const requestedAt = clock.now();
    const perks = await ApiCallsV1.getUserPerks();
    if (requestedPlayerId !== getGymUserId() || perks instanceof ApiError) return;
    knownGainsRequestedAt = requestedAt;
    runInAction(() =>
      knownGains.set({ player: requestedPlayerId, gains: formatGymGainsFromPerks(perks.factionPerks ?? []) }),
    );
  };
  const stopReaction = reaction(
    () => [the("UserController").playerId, the("UserController").factionId].join(),
    () => {
      knownGainsRequestedAt = 0;
      unawaited(fetchGainsIfGymIsOpen, "gym gains");
    },
  );
  return {
    gamePagesWithPanelAndButton: ["gym"],
    panel: {
      position: "top",
      View: observer(() => {
        const { player, gains } = knownGains.get();
        if (gains === "" || player !== the("UserController").playerId) return null;
        return (
          <section className="pp-line" aria-label="Gym gains">
            <span className="k-orange">Steadfast:</span> {gains}
          </section>
        );
      }),
    },
    onLoadStart: fetchGainsIfGymIsOpen,
    onAppReloaded: fetchGainsIfGymIsOpen,
    dispose: stopReaction,
  };
}
