import { reaction } from "mobx";
import { observer } from "mobx-react-lite";
import type { ChainingPayload } from "../../../models/browser/chaining_payload.ts";
import { overReload } from "../../../utils/over_reload.ts";
import { ChainWidget } from "../../chaining/chain_widget.tsx";
import type { PageModule, ToolPage } from "../page/page_module.ts";

const kept = overReload<ChainingPayload>("kuvo_series");
/** What was left of the series when the app's page was loaded anew. */
export const takeSeries = kept.take;

/** The chain's clock above a page in which the player walks a series of attacks. */
export function seriesModule(page: ToolPage): PageModule {
  const { walk } = page;
  // Behind the app, or behind another tab, nobody reads the clock.
  const View = observer(() => walk.series && walk.isChainShown && page.isSeen && <ChainWidget />);
  reaction(() => walk.restOverReload, kept.set, { fireImmediately: walk.series !== null });
  return { panel: { at: "top", View }, onBrowserClosed: () => walk.report(), dispose: walk.end };
}
