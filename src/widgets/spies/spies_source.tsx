import { mdiAlphaOCircleOutline, mdiAlphaZCircleOutline, mdiIncognito } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { SpiesSource } from "../../models/spies_source.ts";
import { showDialog } from "../../providers/navigation.ts";
import { isOlderThanMonth, statsOld } from "../../providers/spies/spies_controller.ts";
import { Icon } from "../common/icon.tsx";
import type { MenuAction } from "../common/menu_button.tsx";

export const spiesSourceNames: Record<SpiesSource, string> = { ovik: "Ovik", zendraStats: "Zendra Stats" };
export const getOtherSpiesSource = (source: SpiesSource): SpiesSource => (source === "ovik" ? "zendraStats" : "ovik");

export const SpiesSourceIcon = ({ source, size }: { source: SpiesSource; size?: "s" | "l" }) => (
  <Icon path={source === "ovik" ? mdiAlphaOCircleOutline : mdiAlphaZCircleOutline} size={size} />
);

/** Shows when the spy reports of the selected source were last loaded. */
export const TimeSinceSpiesUpdate = observer(() => {
  const { fetchedAt } = the("SpiesController").spyListFromChosenSource;
  if (fetchedAt < 1) return <span className="k-blue">Never updated</span>;
  const seconds = Math.round(fetchedAt / 1000);
  return <span className={isOlderThanMonth(seconds) ? "k-red" : ""}>{statsOld(seconds)}</span>;
});

const SpiesSourceWithUpdateTime = observer(() => (
  <>
    <SpiesSourceIcon source={the("SettingsProvider").spiesSource} size="s" />
    <TimeSinceSpiesUpdate />
  </>
));

const manageSpiesMenuAction: MenuAction = {
  icon: mdiIncognito,
  label: "Manage Spies",
  details: <SpiesSourceWithUpdateTime />,
  run: () => showDialog("SpiesManagementDialog", {}),
};

/**
 * Returns the menu action that opens the dialog for spy reports, for lists that show spied stats. Empty if there are no
 * spies to manage.
 */
export const getManageSpiesActions = (): MenuAction[] =>
  the("SpiesController").hasConfiguredSiteOrSpies ? [manageSpiesMenuAction] : [];
