/*
 * Shows a calculator above an open trade while the user's setting allows it. `readTrade` reads the
 * page, its answer passes through `texts` into an `OpenTrade`, and the panel draws that.
 */
import { mdiSwapHorizontal } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../../../config/registry.ts";
import { OpenTrade } from "../../../../providers/trades/open_trade.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import { IconButton } from "../../../common/icon_button.tsx";
import { KeptPlace } from "../../../common/kept_place.tsx";
import { useRetries } from "../../../common/use_retries.ts";
import type { PageModule, ToolPage } from "../../page/page_module.ts";
import { TradePanel } from "./trade_panel.tsx";
import { readTrade } from "./trade_texts.ts";

/** What both sides of an open trade are worth. */
export function tradeModule(page: ToolPage): PageModule {
  const on = ["trade"] as const;
  const isWanted = () => the("SettingsProvider").tradeCalculatorEnabled;
  const texts = page.ask({ on, read: readTrade, isWanted });
  // Takes functions, so the trade can read the present answer at any time. With the setting off it
  // gets null, even if an earlier answer is still there.
  const trade = new OpenTrade(
    () => (isWanted() ? texts.answer : null),
    () => page.game?.id ?? null,
  );
  return {
    on,
    panel: {
      at: "top",
      View: observer(() => {
        // Both hooks must stay above the early return, because React needs the same hooks in each
        // render.
        useRetries(page.isSeen && trade.lacksValues, trade.readValues);
        useRetries(page.isSeen && trade.isSiteAway, trade.askSiteAgain);
        const isComing = isWanted() && !texts.isTold;
        // Until the first answer is there, an empty `KeptPlace` is drawn instead of nothing.
        if (!trade.isOpen && !isComing) return null;
        return <KeptPlace>{trade.isOpen && <TradePanel trade={trade} />}</KeptPlace>;
      }),
    },
    Icon: OptionsIcon,
    onLoadStart: trade.renew,
    dispose: trade.dispose,
  };
}

const OptionsIcon = () => (
  <span data-tour="trades">
    <IconButton
      path={mdiSwapHorizontal}
      label="Trading options"
      onTap={() => unawaited(the("Navigation").ask("TradesOptions", {}), "trading options")}
    />
  </span>
);
