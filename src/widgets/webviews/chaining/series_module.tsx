import { reaction } from "mobx";
import { observer } from "mobx-react-lite";
import { prefs } from "../../../services/prefs.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { ChainWidget } from "../../chaining/chain_widget.tsx";
import type { PageModule, TabPage } from "../page/page_module.ts";
import { toSavedSeries } from "./saved_series.ts";

/**
 * Shows the panel with the chain's timer above a web page during a series of attacks. Saves the series, so that it can
 * continue after a reload of the app or on another device.
 */
export function attackSeriesPanelAndSavingModule(page: TabPage): PageModule {
  const { attackNavigator } = page;
  // Renders the panel only while the tab is visible, which saves updating the timer.
  const View = observer(
    () => attackNavigator.series && attackNavigator.isChainPanelShown && page.isVisible && <ChainWidget />,
  );
  reaction(
    () => toSavedSeries(attackNavigator.seriesToContinueAfterReload),
    (savedSeries) => unawaited(prefs.setAttackSeries(savedSeries), "attack series"),
    { fireImmediately: attackNavigator.series !== null },
  );
  const stopReaction = reaction(
    () => page.isVisible,
    (isVisible) => isVisible && attackNavigator.markVisibleTargetForRefresh(),
  );
  const dispose = () => {
    stopReaction();
    attackNavigator.endSeriesAndRefreshTargets();
  };
  return { panel: { position: "top", View }, onBrowserHidden: attackNavigator.stopSearchAndRefreshTargets, dispose };
}
