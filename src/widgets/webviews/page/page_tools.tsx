import { mdiRefresh } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import { getLayoutPartAttribute } from "../../../utils/layout_parts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { ErrorBoundary } from "../../common/error_boundary.tsx";
import { IconButton } from "../../common/icon_button.tsx";
import { AttackSeriesTools } from "../chaining/series_tools.tsx";
import type { PagePanel } from "./page_module.ts";
import type { WebViewFullState } from "./web_view_full_state.ts";

/** The buttons in a tab's bar: those of the page's tools, "Reload" and the buttons for a series of attacks. */
export const PageBarButtons = observer(({ page }: { page: WebViewFullState }) => (
  <>
    {page.visibleButtonsAndPanels.map(
      ({ moduleIndex, BarButton }) =>
        BarButton && (
          <ErrorBoundary key={moduleIndex} nameInLog="page tool" renderFallback={() => null}>
            <BarButton />
          </ErrorBoundary>
        ),
    )}
    {the("SettingsProvider").browserRefreshMethod !== "pull" && (
      <IconButton icon={mdiRefresh} label="Reload" onTap={() => unawaited(page.reloadFromOutside(), "reload")} />
    )}
    {page.attackNavigator.series && (
      <AttackSeriesTools
        attackNavigator={page.attackNavigator}
        onEndSeries={the("WebViewProvider").cancelChainingBrowser}
      />
    )}
  </>
));

/**
 * The panels of the app's tools above or below a web page. They are dark in every theme, and a setting hides them in
 * full screen.
 */
export const PagePanels = observer(
  ({ page, at: positions }: { page: WebViewFullState; at: readonly PagePanel["position"][] }) => {
    const isFullScreen = the("WebViewProvider").currentUiMode === "fullScreen";
    if (isFullScreen && the("SettingsProvider").fullScreenRemovesWidgets) return null;
    const panels = page.visibleButtonsAndPanels.filter(({ panel }) => panel && positions.includes(panel.position));
    if (panels.length === 0) return null;
    // Marks the panels as new at first: a second tap on the link to the page could hit a button that uses an item.
    return (
      <div className="k-panels" data-theme="extraDark" {...getLayoutPartAttribute("movingItems")}>
        {panels.map(({ moduleIndex, panel }) => {
          const View = panel!.View;
          return (
            <ErrorBoundary key={moduleIndex} nameInLog="panel" renderFallback={() => null}>
              <View />
            </ErrorBoundary>
          );
        })}
      </div>
    );
  },
);
