import "./stats.css";
import { mdiChartBoxOutline, mdiClose, mdiIncognito } from "@mdi/js";
import Dialog from "@mui/material/Dialog";
import { observer } from "mobx-react-lite";
import { type ReactNode, useState } from "react";
import type { Pages } from "../../config/pages.ts";
import { find, the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { mayAskOvik } from "../../providers/strength/ovik_estimate.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { Icon } from "../common/icon.tsx";
import { IconButton } from "../common/icon_button.tsx";
import { useOpenPage } from "../common/open_page.ts";
import { FFScouterStatsDialog } from "../ffscouter/ffscouter_stats_dialog.tsx";
import { SourceIcon } from "../spies/spies_source.tsx";
import { EstimatedStats } from "./estimated_stats.tsx";
import { OvikStats } from "./ovik_stats.tsx";
import { SpiedStats } from "./spied_stats.tsx";

type Tab = "spied" | "estimated" | "battleScore" | "ovik";

/** Whoever hasn't decided on the battle-score service yet is asked in its tab. */
function offersBattleScore(): boolean {
  const { ffScouterEnabledStatus, ffScouterEnabledStatusRemoteConfig } = the("SettingsProvider");
  const { ffscouter } = platform().config.services;
  return ffScouterEnabledStatus !== 0 && ffScouterEnabledStatusRemoteConfig && ffscouter !== undefined;
}

/** The service's sign, in place of an icon. */
const letters = <b aria-hidden="true">F F S</b>;

/** Everything that the app knows of how strong somebody is, a tab for each source. */
const StatsDialog = observer(({ playerId, playerName, figures }: Pages["StatsDialog"]) => {
  const { close } = useOpenPage();
  const spy = find("SpiesController")?.find(String(playerId), playerName);
  const [chosen, setChosen] = useState<Tab>(spy ? "spied" : "estimated");
  /** They keep their answers. */
  const [opened, setOpened] = useState<readonly Tab[]>([chosen]);
  const tabs: [tab: Tab, name: string, icon: ReactNode][] = [
    ["spied", "Spied", <Icon key="icon" path={mdiIncognito} />],
    ["estimated", "Estimated", <Icon key="icon" path={mdiChartBoxOutline} />],
  ];
  if (offersBattleScore()) tabs.push(["battleScore", "FFScouter", letters]);
  if (mayAskOvik()) tabs.push(["ovik", "Ovik", <SourceIcon key="icon" source="ovik" />]);
  // One that is switched off while it is open gives way.
  const shown = tabs.some(([tab]) => tab === chosen) ? chosen : "estimated";

  const choose = (tab: Tab) => {
    if (tab === "spied" && !spy) {
      showToast({ text: "No spy record available!", color: toastColors.red, seconds: 2 });
      return;
    }
    setChosen(tab);
    setOpened([...opened, tab]);
  };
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
          <IconButton path={mdiClose} label="Close" onTap={() => close()} />
          <b className="k-cut">{playerName || "Stats"}</b>
        </p>
        <div role="tablist">
          {tabs.map(([tab, name, icon]) => (
            <button
              key={tab}
              type="button"
              role="tab"
              className="k-tap"
              aria-selected={tab === shown}
              aria-disabled={tab === "spied" && !spy}
              onClick={() => choose(tab)}
            >
              {icon}
              {name}
            </button>
          ))}
        </div>
      </header>
      {tabs.map(
        ([tab]) =>
          (tab === shown || opened.includes(tab)) && (
            <div key={tab} role="tabpanel" hidden={tab !== shown}>
              {tab === "spied" && spy && <SpiedStats spy={spy} />}
              {tab === "estimated" && <EstimatedStats playerId={playerId} given={figures} />}
              {tab === "battleScore" && (
                <FFScouterStatsDialog payload={{ playerId }} onDisable={() => setChosen("estimated")} />
              )}
              {tab === "ovik" && <OvikStats playerId={playerId} />}
            </div>
          ),
      )}
    </Dialog>
  );
});
export default StatsDialog;
