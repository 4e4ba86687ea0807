import { defineScriptModule } from "../../page/script_module.ts";

/** Runs in the game's web pages. A double tap on the energy bar opens the gym, one on the nerve bar the crimes page. */
export function openGymOrCrimesOnBarDoubleTap(signal: AbortSignal) {
  const pathsByBar = { energy___: "/gym.php", nerve___: "/crimes.php" };
  const openBarPage = ({ target }: Event) => {
    const bar = (target as Element).closest("[class*='bar___']:is([class*='energy___'], [class*='nerve___'])");
    const pagePath = Object.entries(pathsByBar).find(([name]) => bar?.className.includes(name))?.[1];
    if (pagePath) location.assign(pagePath);
  };
  document.addEventListener("dblclick", openBarPage, { signal });
}

export const openGymOrCrimesOnBarDoubleTapModule = defineScriptModule({
  uniqueScriptName: "barsRedirect",
  getArgumentsIfEnabled: () => [],
  pageScript: openGymOrCrimesOnBarDoubleTap,
  idAndVersionForRemoteUpdate: { id: "bars_double_click", version: "1.0.0" },
});
