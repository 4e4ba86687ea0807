import { observer } from "mobx-react-lite";
import { type CSSProperties, useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import { analytics } from "../../services/analytics.ts";
import { prefs } from "../../services/prefs.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { IsSelectedTabContext } from "../../widgets/chaining/chaining_tab.ts";
import { AnimatedIndexedStack } from "../../widgets/common/animated_indexed_stack.tsx";
import { BounceTabBar } from "../../widgets/common/bounce_tab_bar.tsx";
import { ErrorBoundary } from "../../widgets/common/error_boundary.tsx";
import { ViewErrorPage } from "../../widgets/common/error_views.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { LoadingMessage } from "../../widgets/common/status_messages.tsx";
import { type ChainingTab, chainingTabs } from "./chaining_tabs.ts";

interface PropsWithRequestedTab {
  /**
   * The tab that a notification opens, by its name in the usage statistics. Each notification creates a new object, so
   * that the same tab can be opened again.
   */
  requestedTab?: { analyticsName: string };
}

export default function ChainingPage({ requestedTab }: PropsWithRequestedTab) {
  return <ChainingTabs tabs={chainingTabs} requestedTab={requestedTab} />;
}

/**
 * Tabs of the chaining page, starting with the last used one. A tab is rendered when it is first opened, and then keeps
 * its state.
 */
export const ChainingTabs = observer(
  ({ tabs, requestedTab }: { tabs: readonly ChainingTab[] } & PropsWithRequestedTab) => {
    const { appBarTop } = the("SettingsProvider");
    const [chosenId, setChosenId] = useState<number | null>(null);
    const [openedIds, setOpenedIds] = useState<readonly number[]>([]);
    const availableTabs = tabs.filter(({ isAvailable }) => isAvailable?.() ?? true);
    // Selects the nearest tab to the left if the chosen tab is no longer available.
    const currentIndex = Math.max(
      0,
      availableTabs.findLastIndex(({ id }) => id <= (chosenId ?? 0)),
    );
    const currentTab = availableTabs[currentIndex];

    useEffect(() => {
      const restoreLastTab = (lastTabId: number) => setChosenId((now) => now ?? lastTabId);
      unawaited(prefs.getChainingCurrentPage().then(restoreLastTab), "last chaining tab");
    }, []);
    useEffect(() => {
      const tab = tabs.find(({ analyticsName }) => analyticsName === requestedTab?.analyticsName);
      if (tab) setChosenId(tab.id);
    }, [tabs, requestedTab]);
    useEffect(() => {
      if (chosenId === null || !currentTab) return;
      analytics.logScreenView(currentTab.analyticsName);
      setOpenedIds((before) => (before.includes(currentTab.id) ? before : [...before, currentTab.id]));
    }, [chosenId, currentTab]);

    if (chosenId === null) return <LoadingMessage />;
    const selectTab = (tabIndex: number) => {
      const { id } = availableTabs[tabIndex]!;
      setChosenId(id);
      unawaited(prefs.setChainingCurrentPage(id), "last chaining tab");
    };
    // Removes the safe-area inset on the tab bar's side, because the bar already keeps its distance from the screen's
    // edge.
    const insetStyle = { [appBarTop ? "--inset-bottom" : "--inset-top"]: "0px" } as CSSProperties;
    return (
      <div style={{ height: "100%", display: "flex", flexDirection: appBarTop ? "column" : "column-reverse" }}>
        <div style={{ flex: 1, minHeight: 0, position: "relative", ...insetStyle }}>
          <AnimatedIndexedStack index={currentIndex}>
            {availableTabs.map(({ id, analyticsName, View }) => ({
              key: String(id),
              view: openedIds.includes(id) && (
                <IsSelectedTabContext value={id === currentTab?.id}>
                  <ErrorBoundary
                    nameInLog={`${analyticsName} tab`}
                    renderFallback={(fault) => <ViewErrorPage viewError={fault} />}
                  >
                    <View />
                  </ErrorBoundary>
                </IsSelectedTabContext>
              ),
            }))}
          </AnimatedIndexedStack>
        </div>
        <BounceTabBar
          tabs={availableTabs.map(({ label, icon }) => ({ label, icon: <Icon path={icon} /> }))}
          selectedIndex={currentIndex}
          isAtTop={!appBarTop}
          onTabChanged={selectTab}
        />
      </div>
    );
  },
);
