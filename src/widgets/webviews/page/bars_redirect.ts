import { createScriptModule } from "./script_module.ts";

/** Runs in the game's web pages. A double tap on the energy bar opens the gym, one on the nerve bar the crimes page. */
export function openPageOnBarDoubleTap(signal: AbortSignal) {
  const leadsTo = { energy___: "/gym.php", nerve___: "/crimes.php" };
  const openBarPage = ({ target }: Event) => {
    const bar = (target as Element).closest("[class*='bar___']:is([class*='energy___'], [class*='nerve___'])");
    const page = Object.entries(leadsTo).find(([name]) => bar?.className.includes(name))?.[1];
    if (page) location.assign(page);
  };
  document.addEventListener("dblclick", openBarPage, { signal });
}

export const barsRedirectModule = createScriptModule({
  name: "barsRedirect",
  getArguments: () => [],
  run: openPageOnBarDoubleTap,
  snippet: { id: "bars_double_click", version: "1.0.0" },
});
