import { profileCheckModule } from "../../profile_check/profile_check_module.tsx";
import { attackSeriesModule } from "../chaining/series_module.tsx";
import { naturalNerveColumnModule } from "../faction_crimes/faction_crimes.tsx";
import { bountiesFilterModule, bountiesPanelModule } from "../panels/bounties_modules.tsx";
import { cityFinderModule } from "../panels/city/city_module.tsx";
import { quickCrimesModule } from "../panels/crimes/crimes_module.tsx";
import { gymGainsModule } from "../panels/gym_module.tsx";
import { jailFilterModule, jailPanelModule, quickBailAndBustModule } from "../panels/jail/jail_modules.tsx";
import { armouryQuickItemsModule, quickItemsModule } from "../panels/quick_items/quick_items_module.tsx";
import { tradeCalculatorModule } from "../panels/trades/trade_module.tsx";
import { vaultShareModule } from "../panels/vault/vault_module.tsx";
import { bazaarFillButtonModule } from "../shops/bazaar_fill.tsx";
import { bazaarMaxButtonModule } from "../shops/bazaar_max.ts";
import { cityShopMaxButtonModule } from "../shops/city_shops.ts";
import { terminalModule } from "../terminal/terminal_module.tsx";
import {
  foreignShopMaxButtonModule,
  hideForeignItemDetailsModule,
  preventAmountAutofocusModule,
} from "../travel/foreign_shop.ts";
import { gymAndHuntingWarningsModule } from "../travel/gym_warnings.ts";
import { stockUploadModule } from "../travel/stock_upload.ts";
import { travelHomeModule } from "../travel/travel_home.tsx";
import { hideTravelPlaneModule } from "../travel/travel_plane.ts";
import { travelWarningsModule } from "../travel/travel_warnings.tsx";
import { ageInWordsModule } from "./age_in_words.ts";
import { backButtonToTradeModule } from "./back_to_trade.ts";
import { barDoubleTapModule } from "./bar_double_tap.ts";
import { bugReportWarningModule } from "./bug_report_warning.ts";
import { chatVisibilityModule } from "./chat.tsx";
import { chatHighlightModule } from "./chat_highlight.ts";
import { downloadsModule } from "./downloads.ts";
import { fileChooserModule } from "./file_chooser.ts";
import { exitFullScreenOnDoubleTapModule } from "./header_tap.ts";
import { loginRecoveryModule } from "./login_recovery.ts";
import { miniProfileNewTabModule } from "./mini_profile.ts";
import type { CreatePageModule } from "./page_module.ts";
import { retiredAddressRedirectModule } from "./retired_address.ts";
import { sessionSavingModule, websiteThemeModule } from "./session.ts";
import { centerFocusedFieldModule, roomForKeyboardModule } from "./text_fields.ts";
import { vaultsMenuModule } from "./vaults_menu.tsx";

export const pageModuleCreators: readonly CreatePageModule[] = [
  profileCheckModule,
  attackSeriesModule,
  quickCrimesModule,
  naturalNerveColumnModule,
  quickItemsModule,
  armouryQuickItemsModule,
  travelHomeModule,
  vaultsMenuModule,
  gymGainsModule,
  tradeCalculatorModule,
  vaultShareModule,
  bazaarFillButtonModule,
  cityFinderModule,
  jailPanelModule,
  jailFilterModule,
  quickBailAndBustModule,
  bountiesPanelModule,
  bountiesFilterModule,
  chatVisibilityModule,
  chatHighlightModule,
  sessionSavingModule,
  websiteThemeModule,
  loginRecoveryModule,
  miniProfileNewTabModule,
  centerFocusedFieldModule,
  roomForKeyboardModule,
  exitFullScreenOnDoubleTapModule,
  downloadsModule,
  fileChooserModule,
  retiredAddressRedirectModule,
  backButtonToTradeModule,
  barDoubleTapModule,
  ageInWordsModule,
  bugReportWarningModule,
  cityShopMaxButtonModule,
  bazaarMaxButtonModule,
  gymAndHuntingWarningsModule,
  travelWarningsModule,
  hideTravelPlaneModule,
  hideForeignItemDetailsModule,
  preventAmountAutofocusModule,
  foreignShopMaxButtonModule,
  stockUploadModule,
  terminalModule,
];
