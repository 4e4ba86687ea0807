import { mdiSwapHorizontal } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../../../config/registry.ts";
import { showDialog } from "../../../../providers/navigation.ts";
import { OpenTrade } from "../../../../providers/trades/open_trade.ts";
import { IconButton } from "../../../common/icon_button.tsx";
import { KeepHeightWhileLoading } from "../../../common/keep_height_while_loading.tsx";
import { useRetryEvery30Seconds } from "../../../common/use_retries.ts";
import type { PageModule, TabPage } from "../../page/page_module.ts";
import { TradePanel } from "./trade_panel.tsx";
import { readTradeTexts } from "./trade_texts.ts";

/** Shows the value of both sides of the open trade. */
export function tradeCalculatorModule(page: TabPage): PageModule {
  const gamePages = ["trade"] as const;
  const isCalculatorEnabled = () => the("SettingsProvider").tradeCalculatorEnabled;
  const tradeTextsQuery = page.watchPageValueAsObservable({
    gamePages,
    readValue: readTradeTexts,
    isEnabled: isCalculatorEnabled,
  });
  const trade = new OpenTrade(
    () => (isCalculatorEnabled() ? tradeTextsQuery.value : null),
    () => page.currentGamePage?.idInUrl ?? null,
  );
  return {
    gamePagesWithPanelAndButton: gamePages,
    panel: {
      position: "top",
      View: observer(() => {
        useRetryEvery30Seconds(page.isVisible && trade.hasFailedToLoadMarketValues, trade.refreshMarketValues);
        useRetryEvery30Seconds(page.isVisible && trade.isSiteUnavailable, trade.retrySiteRequest);
        const isTradeLoading = isCalculatorEnabled() && !tradeTextsQuery.isValueKnown;
        if (!trade.isTradeOpen && !isTradeLoading) return null;
        return <KeepHeightWhileLoading>{trade.isTradeOpen && <TradePanel trade={trade} />}</KeepHeightWhileLoading>;
      }),
    },
    BarButton: TradeOptionsButton,
    onLoadStart: trade.refetchPricesAfterPageReload,
    dispose: trade.dispose,
  };
}

const TradeOptionsButton = () => (
  <span data-tour="trades">
    <IconButton icon={mdiSwapHorizontal} label="Trading options" onTap={() => showDialog("TradesOptions", {})} />
  </span>
);
