import { reaction } from "mobx";
import { observer } from "mobx-react-lite";
import { ChainWidget } from "../../chaining/chain_widget.tsx";
import type { PageModule, ToolPage } from "../page/page_module.ts";
import { keptSeries } from "./kept_series.ts";

/** The chain's clock above a page in which the player walks a series of attacks. */
export function seriesModule(page: ToolPage): PageModule {
  const { walk } = page;
  // Behind the app, or behind another tab, nobody reads the clock.
  const View = observer(() => walk.series && walk.isChainShown && page.isSeen && <ChainWidget />);
  reaction(() => walk.restOverReload, keptSeries.set, { fireImmediately: walk.series !== null });
  const stop = reaction(
    () => page.isSeen,
    (isSeen) => isSeen && walk.comeBack(),
  );
  const dispose = () => {
    stop();
    walk.end();
  };
  return { panel: { at: "top", View }, onBrowserClosed: walk.closeBrowser, dispose };
}
