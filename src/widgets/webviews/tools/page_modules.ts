import { profileCheckModule } from "../../profile_check/profile_check_module.tsx";
import { attackSeriesPanelAndSavingModule } from "../chaining/series_module.tsx";
import { downloadsModule } from "../page/downloads.ts";
import { fileChooserModule } from "../page/file_chooser.ts";
import { loginRecoveryModule } from "../page/login_recovery.ts";
import type { CreatePageModule } from "../page/page_module.ts";
import { applyAppThemeToWebsiteModule, gameSessionSavingModule } from "../page/session.ts";
import { addSpaceForKeyboardModule, centerFocusedFieldModule } from "../page/text_fields.ts";
import { terminalModule } from "../terminal/terminal_module.tsx";
import { bountiesFilterModule, bountiesPanelModule } from "./bounties/bounties_modules.tsx";
import { cityFinderModule } from "./city/city_module.tsx";
import { quickCrimesModule } from "./crimes/crimes_module.tsx";
import { openGymOrCrimesOnBarDoubleTapModule } from "./every_page/bar_double_tap.ts";
import { chatVisibilityModule } from "./every_page/chat.tsx";
import { chatHighlightModule } from "./every_page/chat_highlight.ts";
import { foreignContentModule } from "./every_page/foreign_content.ts";
import { exitFullScreenOnDoubleTapModule } from "./every_page/header_tap.ts";
import { miniProfileNewTabModule } from "./every_page/mini_profile.ts";
import { retiredAddressRedirectModule } from "./every_page/retired_address.ts";
import { naturalNerveColumnModule } from "./faction_crimes/faction_crimes.tsx";
import { bugForumWarningModule } from "./forum/bug_report_warning.ts";
import { factionGymPerksModule } from "./gym/gym_module.tsx";
import { chainOrHighEnergyWarningModule } from "./gym/gym_warnings.ts";
import { jailFilterModule, jailPanelModule, quickBailAndBustModule } from "./jail/jail_modules.tsx";
import { playerAgeInYearsAndMonthsModule } from "./profile/age_in_words.ts";
import { armouryQuickItemsModule, quickItemsModule } from "./quick_items/quick_items_module.tsx";
import { bazaarFillAmountButtonsModule } from "./shops/bazaar_fill.tsx";
import { bazaarMaxButtonModule } from "./shops/bazaar_max.ts";
import { cityShopMaxButtonModule } from "./shops/city_shops.ts";
import { returnToTradeOnBackModule } from "./trades/back_to_trade.ts";
import { reloadOnLinkToOpenTradeModule } from "./trades/open_trade_link.ts";
import { tradeCalculatorModule } from "./trades/trade_module.tsx";
import { tradePageVaultsMenuModule } from "./trades/vaults_menu.tsx";
import {
  foreignShopMaxButtonModule,
  hideForeignItemDetailsModule,
  preventAmountAutofocusModule,
} from "./travel/foreign_shop.ts";
import { stockUploadModule } from "./travel/stock_upload.ts";
import { flyHomeButtonModule } from "./travel/travel_home.tsx";
import { hideTravelPlaneModule } from "./travel/travel_plane.ts";
import { travelWarningsModule } from "./travel/travel_warnings.tsx";
import { vaultShareModule } from "./vault/vault_module.tsx";

/**
 * Everything that the app adds to the pages of a tab: the tools of this folder, and what the browser itself needs, such
 * as downloads. Panels and buttons are shown in this order.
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
  reloadOnLinkToOpenTradeModule,
  openGymOrCrimesOnBarDoubleTapModule,
  playerAgeInYearsAndMonthsModule,
  bugForumWarningModule,
  cityShopMaxButtonModule,
  bazaarMaxButtonModule,
  chainOrHighEnergyWarningModule,
  foreignContentModule,
  travelWarningsModule,
  hideTravelPlaneModule,
  hideForeignItemDetailsModule,
  preventAmountAutofocusModule,
  foreignShopMaxButtonModule,
  stockUploadModule,
  terminalModule,
];
