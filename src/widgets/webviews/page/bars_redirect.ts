import { whileOn } from "./while_on.ts";

/** Runs in the game's pages: a double tap on the energy bar leads to the gym, one on the nerve bar to the crimes. */
export function followBars(signal: AbortSignal) {
  const leadsTo = { energy___: "/gym.php", nerve___: "/crimes.php" };
  const go = ({ target }: Event) => {
    const bar = (target as Element).closest("[class*='bar___']:is([class*='energy___'], [class*='nerve___'])");
    const page = Object.entries(leadsTo).find(([name]) => bar?.className.includes(name))?.[1];
    if (page) location.assign(page);
  };
  document.addEventListener("dblclick", go, { signal });
}

export const barsRedirectModule = whileOn({
  name: "barsRedirect",
  given: () => [],
  run: followBars,
  snippet: { id: "bars_double_click", version: "1.0.0" },
});
