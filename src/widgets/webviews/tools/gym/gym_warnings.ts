import { the } from "../../../../config/registry.ts";
import type { BarsStatusCooldownsModel } from "../../../../models/chaining/bars_status_cooldowns_model.ts";
import type { TabPage } from "../../page/page_module.ts";
import { createPageVisitModule } from "../../page/page_visit_module.ts";

/** Returns a warning if the user may need their energy elsewhere, for a chain or because they are saving it up. */
export function getChainOrHighEnergyWarning({ chain, energy }: BarsStatusCooldownsModel): string | undefined {
  const { warnAboutChains, warnAboutExcessEnergy, warnAboutExcessEnergyThreshold } = the("SettingsProvider");
  const isChaining = (chain?.current ?? 0) > 10 && chain?.cooldown === 0;
  if (warnAboutChains && isChaining) return "Caution: your faction is chaining!";
  if (warnAboutExcessEnergy && (energy?.current ?? 0) >= warnAboutExcessEnergyThreshold) {
    return "Caution: high energy detected, you might be stacking!";
  }
  return undefined;
}

/** Shows a warning in the gym and on the hunting page before the user spends energy. */
export function chainOrHighEnergyWarningModule(page: TabPage) {
  const settings = the("SettingsProvider");
  return createPageVisitModule(page, {
    logName: "gym warning",
    canRunActionOnOpenPage: () =>
      (page.currentGamePage?.kind === "gym" || page.currentGamePage?.kind === "hunting") &&
      (settings.warnAboutChains || settings.warnAboutExcessEnergy),
    minIntervalMs: 2000,
    runAction(status) {
      const warningText = getChainOrHighEnergyWarning(status);
      if (warningText) the("WebViewProvider").showEnergyWarningMessage(warningText, page.properties.key);
    },
  });
}
