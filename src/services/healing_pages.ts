import type { HealingPages } from "../models/browser/healing_pages.ts";
import { getGameUrl } from "./open_link.ts";

/** The choices of the browser's medical menu during a chain: the user's own and the faction's medical items. */
export const chainingAidPopupChoices: readonly HealingPages[] = [
  {
    description: "Personal",
    get url() {
      return getGameUrl("item.php#medical-items");
    },
  },
  {
    description: "Faction",
    get url() {
      return getGameUrl("factions.php?step=your#/tab=armoury&start=0&sub=medical");
    },
  },
];
