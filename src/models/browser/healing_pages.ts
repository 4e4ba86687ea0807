import { gameUrl } from "../../utils/open_link.ts";

/** Where a player in a chain gets medical items. */
export interface HealingPages {
  readonly description: string;
  readonly url: string;
}

export const chainingAidPopupChoices: readonly HealingPages[] = [
  {
    description: "Personal",
    get url() {
      return gameUrl("item.php#medical-items");
    },
  },
  {
    description: "Faction",
    get url() {
      return gameUrl("factions.php?step=your#/tab=armoury&start=0&sub=medical");
    },
  },
];
