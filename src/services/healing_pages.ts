import type { HealingPages } from "../models/browser/healing_pages.ts";
import { getGameUrl } from "./open_link.ts";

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
