import { mdiRefresh } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { Guard } from "../../common/guard.tsx";
import { IconButton } from "../../common/icon_button.tsx";
import { SeriesTools } from "../chaining/series_tools.tsx";
import type { PagePanel } from "./page_module.ts";
import type { WebViewFullState } from "./web_view_full_state.ts";

/** What the player can do with the page at hand. */
export const PageTools = observer(({ page }: { page: WebViewFullState }) => (
  <>
    {page.tools.map(
      ({ place, Icon }) =>
        Icon && (
          <Guard key={place} name="page tool" fallback={() => null}>
            <Icon />
          </Guard>
        ),
    )}
    {the("SettingsProvider").browserRefreshMethod !== "pull" && (
      <IconButton path={mdiRefresh} label="Reload" onTap={() => unawaited(page.reloadFromOutside(), "reload")} />
    )}
    {page.walk.series && <SeriesTools walk={page.walk} onEnd={the("WebViewProvider").cancelChainingBrowser} />}
  </>
));

/** The app's tools above or below a page; they are dark in every theme. In full screen the player may not want them. */
export const PagePanels = observer(({ page, at }: { page: WebViewFullState; at: readonly PagePanel["at"][] }) => {
  const isFull = the("WebViewProvider").currentUiMode === "fullScreen";
  if (isFull && the("SettingsProvider").fullScreenRemovesWidgets) return null;
  const panels = page.tools.filter(({ panel }) => panel && at.includes(panel.at));
  if (panels.length === 0) return null;
  return (
    <div className="k-panels" data-theme="extraDark">
      {panels.map(({ place, panel }) => {
        const View = panel!.View;
        return (
          <Guard key={place} name="panel" fallback={() => null}>
            <View />
          </Guard>
        );
      })}
    </div>
  );
});
