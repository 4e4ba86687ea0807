import { the } from "../../../../config/registry.ts";
import type { BarsStatusCooldownsModel } from "../../../../models/chaining/bars_status_cooldowns_model.ts";
import type { TabPage } from "../../page/page_module.ts";
import { createPageWarningModule } from "../../page/page_warning_module.ts";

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

/** Warns in the gym and on the hunting page before the user spends energy. */
export function chainOrHighEnergyWarningModule(page: TabPage) {
  const settings = the("SettingsProvider");
  return createPageWarningModule(page, {
    logName: "gym warning",
    isPageWithWarning: () =>
      (page.currentGamePage?.kind === "gym" || page.currentGamePage?.kind === "hunting") &&
      (settings.warnAboutChains || settings.warnAboutExcessEnergy),
    getWarning(status) {
      const text = getChainOrHighEnergyWarning(status) ?? "";
      const show = () => the("WebViewProvider").showEnergyWarningMessage(text, page.properties.key);
      return { subjects: text === "" ? [] : [text], show };
    },
    minRepeatMs: 2000,
  });
}
