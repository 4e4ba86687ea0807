import { reaction } from "mobx";
import { observer } from "mobx-react-lite";
import { toSavedSeries } from "../../../providers/chain/saved_series.ts";
import { prefs } from "../../../services/prefs.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { ChainWidget } from "../../chaining/chain_widget.tsx";
import type { PageModule, TabPage } from "../page/page_module.ts";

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
  const reactionDisposers = [
    reaction(
      () => toSavedSeries(attackNavigator.seriesToContinueAfterReload),
      (savedSeries) => unawaited(prefs.setAttackSeries(savedSeries), "attack series"),
      { fireImmediately: attackNavigator.series !== null },
    ),
    reaction(
      () => page.isVisible,
      (isVisible) => isVisible && attackNavigator.markVisibleTargetAsAttacked(),
    ),
  ];
  const dispose = () => {
    // Stops saving first, as the series continues in the tab's next page.
    for (const stop of reactionDisposers) stop();
    attackNavigator.endSeriesAndRefreshTargets();
  };
  return { panel: { position: "top", View }, onBrowserHidden: attackNavigator.stopSearchAndRefreshTargets, dispose };
}
