/*
 * Gathers the creators of the features of a tab's page into one ordered list. An entry is a
 * function that takes a `TabPage` and returns a `PageModule`, so loading the list creates no
 * module yet, and what belongs to one tab can live in the module made for it. The features come
 * from many folders and meet only here. They share the page they are given, and their methods,
 * panels and buttons follow the order of the array, not that of the imports.
 */
import { profileCheckModule } from "../../profile_check/profile_check_module.tsx";
import { attackSeriesPanelAndSavingModule } from "../chaining/series_module.tsx";
import { naturalNerveColumnModule } from "../faction_crimes/faction_crimes.tsx";
import { bountiesFilterModule, bountiesPanelModule } from "../panels/bounties_modules.tsx";
import { cityFinderModule } from "../panels/city/city_module.tsx";
import { quickCrimesModule } from "../panels/crimes/crimes_module.tsx";
import { factionGymPerksModule } from "../panels/gym_module.tsx";
import { jailFilterModule, jailPanelModule, quickBailAndBustModule } from "../panels/jail/jail_modules.tsx";
import { armouryQuickItemsModule, quickItemsModule } from "../panels/quick_items/quick_items_module.tsx";
import { tradeCalculatorModule } from "../panels/trades/trade_module.tsx";
import { vaultShareModule } from "../panels/vault/vault_module.tsx";
import { bazaarFillAmountButtonsModule } from "../shops/bazaar_fill.tsx";
import { bazaarMaxButtonModule } from "../shops/bazaar_max.ts";
import { cityShopMaxButtonModule } from "../shops/city_shops.ts";
import { terminalModule } from "../terminal/terminal_module.tsx";
import {
  foreignShopMaxButtonModule,
  hideForeignItemDetailsModule,
  preventAmountAutofocusModule,
} from "../travel/foreign_shop.ts";
import { chainOrHighEnergyWarningModule } from "../travel/gym_warnings.ts";
import { stockUploadModule } from "../travel/stock_upload.ts";
import { flyHomeButtonModule } from "../travel/travel_home.tsx";
import { hideTravelPlaneModule } from "../travel/travel_plane.ts";
import { travelWarningsModule } from "../travel/travel_warnings.tsx";
import { playerAgeInYearsAndMonthsModule } from "./age_in_words.ts";
import { returnToTradeOnBackModule } from "./back_to_trade.ts";
import { openGymOrCrimesOnBarDoubleTapModule } from "./bar_double_tap.ts";
import { bugForumWarningModule } from "./bug_report_warning.ts";
import { chatVisibilityModule } from "./chat.tsx";
import { chatHighlightModule } from "./chat_highlight.ts";
import { downloadsModule } from "./downloads.ts";
import { fileChooserModule } from "./file_chooser.ts";
import { exitFullScreenOnDoubleTapModule } from "./header_tap.ts";
import { loginRecoveryModule } from "./login_recovery.ts";
import { miniProfileNewTabModule } from "./mini_profile.ts";
import type { CreatePageModule } from "./page_module.ts";
import { retiredAddressRedirectModule } from "./retired_address.ts";
import { applyAppThemeToWebsiteModule, gameSessionSavingModule } from "./session.ts";
import { addSpaceForKeyboardModule, centerFocusedFieldModule } from "./text_fields.ts";
import { tradePageVaultsMenuModule } from "./vaults_menu.tsx";

/**
 * Moving an entry changes behaviour, because the position decides who comes first when several
 * modules have the same method or show something in the same place. For example, if both the first
 * and the last entry had `onLoadStop`, `profileCheckModule` would be called before
 * `terminalModule`. Modules for the same page, such as `jailPanelModule` and `jailFilterModule`,
 * therefore stand in the order in which their parts should appear. A new feature needs an import
 * and an entry here, and the type rejects a function that doesn't fit `CreatePageModule`.
 */
export const pageModuleCreators: readonly CreatePageModule[] = [
  profileCheckModule,
  attackSeriesPanelAndSavingModule,
  quickCrimesModule,
  naturalNerveColumnModule,
  quickItemsModule,
  armouryQuickItemsModule,
  flyHomeButtonModule,
  tradePageVaultsMenuModule,
  factionGymPerksModule,
  tradeCalculatorModule,
  vaultShareModule,
  bazaarFillAmountButtonsModule,
  cityFinderModule,
  jailPanelModule,
  jailFilterModule,
  quickBailAndBustModule,
  bountiesPanelModule,
  bountiesFilterModule,
  chatVisibilityModule,
  chatHighlightModule,
  gameSessionSavingModule,
  applyAppThemeToWebsiteModule,
  loginRecoveryModule,
  miniProfileNewTabModule,
  centerFocusedFieldModule,
  addSpaceForKeyboardModule,
  exitFullScreenOnDoubleTapModule,
  downloadsModule,
  fileChooserModule,
  retiredAddressRedirectModule,
  returnToTradeOnBackModule,
  openGymOrCrimesOnBarDoubleTapModule,
  playerAgeInYearsAndMonthsModule,
  bugForumWarningModule,
  cityShopMaxButtonModule,
  bazaarMaxButtonModule,
  chainOrHighEnergyWarningModule,
  travelWarningsModule,
  hideTravelPlaneModule,
  hideForeignItemDetailsModule,
  preventAmountAutofocusModule,
  foreignShopMaxButtonModule,
  stockUploadModule,
  terminalModule,
];
