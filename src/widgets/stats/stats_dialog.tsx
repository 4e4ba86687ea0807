/*
 * Shows a dialog with a row of tabs and a panel for each tab that has been opened. The list of
 * tabs is built anew at each render from the settings and the configured services, while the
 * selected tab is kept as state. The visible tab is derived from both, so the dialog still has a
 * panel to show when the selected tab drops out of the list. A spy report decides which tab opens
 * first and whether "Spied" can be selected.
 */
import "./stats.css";
import { mdiChartBoxOutline, mdiClose, mdiIncognito } from "@mdi/js";
import Dialog from "@mui/material/Dialog";
import { observer } from "mobx-react-lite";
import { type ReactNode, useState } from "react";
import type { Pages } from "../../config/pages.ts";
import { find, the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { isOvikEnabledWithAddress } from "../../providers/strength/ovik_estimate.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { Icon } from "../common/icon.tsx";
import { IconButton } from "../common/icon_button.tsx";
import { usePageHandle } from "../common/page_handle.ts";
import { FFScouterStatsDialog } from "../ffscouter/ffscouter_stats_dialog.tsx";
import { SpiesSourceIcon } from "../spies/spies_source.tsx";
import { TrainingComparisonAndEstimate } from "./estimated_stats.tsx";
import { OvikStats } from "./ovik_stats.tsx";
import { SpiedStats } from "./spied_stats.tsx";

type StatsTab = "spied" | "estimated" | "battleScore" | "ovik";

/**
 * Returns whether there is a tab for the battle score service. Users who haven't yet decided whether to use the service
 * can do so in the tab.
 */
function hasBattleScoreTab(): boolean {
  const { ffScouterEnabledStatus, ffScouterEnabledStatusRemoteConfig } = the("SettingsProvider");
  const { ffscouter } = platform().config.serviceUrls;
  // Only a status of 0 hides the tab by the user's choice. With another status, it still needs the
  // remote config to allow it and an address for the service.
  return ffScouterEnabledStatus !== 0 && ffScouterEnabledStatusRemoteConfig && ffscouter !== undefined;
}

/** The service's logo, which consists of letters. */
const battleScoreLogoElement = <b aria-hidden="true">F F S</b>;

/** Shows everything that the app knows about a player's strength, with a tab for each source. */
const StatsDialog = observer(({ playerId, playerName, profileSummary }: Pages["StatsDialog"]) => {
  const { close } = usePageHandle();
  // `find` and `?.` let the dialog work without a registered controller. There is no spy then, and
  // "Estimated" opens first.
  const spy = find("SpiesController")?.findSpy(String(playerId), playerName);
  // The initial value counts only at the first render. If a spy report turns up later, "Spied"
  // becomes selectable, but the dialog doesn't switch to it.
  const [selectedTab, setSelectedTab] = useState<StatsTab>(spy ? "spied" : "estimated");
  /** Opened tabs stay mounted, so that they keep their data. */
  const [openedTabs, setOpenedTabs] = useState<readonly StatsTab[]>([selectedTab]);
  // The order here is the order on the screen. These two tabs have no condition, which is why
  // "estimated" can serve as the fallback below.
  const tabs: [tab: StatsTab, name: string, icon: ReactNode][] = [
    ["spied", "Spied", <Icon key="icon" path={mdiIncognito} />],
    ["estimated", "Estimated", <Icon key="icon" path={mdiChartBoxOutline} />],
  ];
  if (hasBattleScoreTab()) tabs.push(["battleScore", "FFScouter", battleScoreLogoElement]);
  if (isOvikEnabledWithAddress()) tabs.push(["ovik", "Ovik", <SpiesSourceIcon key="icon" source="ovik" />]);
  // Falls back to the "Estimated" tab if the open tab's service is disabled meanwhile.
  const visibleTab = tabs.some(([tab]) => tab === selectedTab) ? selectedTab : "estimated";

  const selectTab = (tab: StatsTab) => {
    // The button is only marked with `aria-disabled`, so taps still arrive here. Returning before
    // the state changes keeps the current tab open instead of an empty panel.
    if (tab === "spied" && !spy) {
      showToast({ text: "No spy record available!", color: toastPalette.red, seconds: 2 });
      return;
    }
    setSelectedTab(tab);
    // A tab that is opened again is added again, as in "estimated", "ovik", "estimated". This
    // doesn't duplicate panels, because they are made from `tabs` and this list is only searched.
    setOpenedTabs([...openedTabs, tab]);
  };
  // A panel is mounted when its tab is first opened and is merely hidden afterwards, so "Ovik"
  // sends its request at the first tap and not again on return. `visibleTab` is checked besides
  // `openedTabs` because the fallback can show "estimated" without a tap on it. A panel whose tab
  // leaves `tabs` is unmounted and loses its data.
  return (
    <Dialog
      open
      onClose={() => close()}
      slotProps={{
        paper: {
          "aria-label": playerName || "Stats",
          className: "st-dialog",
          sx: { m: 0, width: "calc(100% - 32px)", maxWidth: 400, height: 550 },
        },
      }}
    >
      <header data-theme="extraDark">
        <p className="k-line">
          <IconButton icon={mdiClose} label="Close" onTap={() => close()} />
          <b className="k-cut">{playerName || "Stats"}</b>
        </p>
        <div role="tablist">
          {tabs.map(([tab, name, icon]) => (
            <button
              key={tab}
              type="button"
              role="tab"
              className="k-tap"
              aria-selected={tab === visibleTab}
              aria-disabled={tab === "spied" && !spy}
              onClick={() => selectTab(tab)}
            >
              {icon}
              {name}
            </button>
          ))}
        </div>
      </header>
      {tabs.map(
        ([tab]) =>
          (tab === visibleTab || openedTabs.includes(tab)) && (
            <div key={tab} role="tabpanel" hidden={tab !== visibleTab}>
              {tab === "spied" && spy && <SpiedStats spy={spy} />}
              {tab === "estimated" && (
                <TrainingComparisonAndEstimate playerId={playerId} loadedSummary={profileSummary} />
              )}
              {tab === "battleScore" && (
                <FFScouterStatsDialog payload={{ playerId }} onDisable={() => setSelectedTab("estimated")} />
              )}
              {tab === "ovik" && <OvikStats playerId={playerId} />}
            </div>
          ),
      )}
    </Dialog>
  );
});
export default StatsDialog;
