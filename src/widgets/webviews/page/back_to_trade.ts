import { reaction } from "mobx";
import type { GamePageName } from "../../../services/game_page.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import type { PageModule, ToolPage } from "./page_module.ts";

/** Where money and items for a trade come from. */
const sources: readonly GamePageName[] = ["properties", "companies", "armoury", "factionCrimes", "faction", "items"];

/** The player who fetches something for a trade gets back to it by the bar's first button. */
export function backToTradeModule(page: ToolPage): PageModule {
  const follow = async (url: string) => {
    if (page.game && sources.includes(page.game.name)) {
      const { entries, index } = (await page.controller?.view.history()) ?? { entries: [], index: 0 };
      if (entries[index - 1]?.url.includes("trade.php") && page.currentUrl === url) page.setBackButton(false);
    } else if (!page.walk.series) {
      // In a series the button leads back to the attack.
      page.setBackButton(true);
    }
  };
  return {
    dispose: reaction(
      () => page.currentUrl,
      (url) => unawaited(follow(url), "way back"),
    ),
  };
}
