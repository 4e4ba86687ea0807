import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import { ChainWidget } from "../../chaining/chain_widget.tsx";
import type { PageModule, ToolPage } from "../page/page_module.ts";

/** The chain's clock above a page in which the player walks a series of attacks. */
export function seriesModule({ walk, widget }: ToolPage): PageModule {
  const browser = the("WebViewProvider");
  // Behind the app, or behind another tab, nobody reads the clock.
  const View = observer(
    () =>
      walk.series &&
      walk.isChainShown &&
      browser.isOnScreen &&
      browser.isTabUidActive(widget.tabUid) && <ChainWidget />,
  );
  return { panel: { at: "top", View }, onBrowserClosed: () => walk.report(), dispose: walk.end };
}
