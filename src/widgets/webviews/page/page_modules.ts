import { profileCheckModule } from "../../profile_check/profile_check_module.tsx";
import { seriesModule } from "../chaining/series_module.tsx";
import { factionCrimesModule } from "../faction_crimes/faction_crimes.tsx";
import { bountiesFilterModule, bountiesModule } from "../panels/bounties_modules.tsx";
import { cityModule } from "../panels/city/city_module.tsx";
import { crimesModule } from "../panels/crimes/crimes_module.tsx";
import { gymModule } from "../panels/gym_module.tsx";
import { jailFilterModule, jailModule, quickJailModule } from "../panels/jail/jail_modules.tsx";
import { armouryItemsModule, quickItemsModule } from "../panels/quick_items/quick_items_module.tsx";
import { tradeModule } from "../panels/trades/trade_module.tsx";
import { vaultModule } from "../panels/vault/vault_module.tsx";
import { bazaarFillModule } from "../shops/bazaar_fill.tsx";
import { bazaarMaxModule } from "../shops/bazaar_max.ts";
import { cityShopsModule } from "../shops/city_shops.ts";
import { terminalModule } from "../terminal/terminal_module.tsx";
import { basketKeyboardModule, foreignDetailsModule, foreignMaxModule } from "../travel/foreign_shop.ts";
import { gymWarningsModule } from "../travel/gym_warnings.ts";
import { stockUploadModule } from "../travel/stock_upload.ts";
import { travelHomeModule } from "../travel/travel_home.tsx";
import { travelPlaneModule } from "../travel/travel_plane.ts";
import { travelWarningsModule } from "../travel/travel_warnings.tsx";
import { ageInWordsModule } from "./age_in_words.ts";
import { backToTradeModule } from "./back_to_trade.ts";
import { barsRedirectModule } from "./bars_redirect.ts";
import { bugReportWarningModule } from "./bug_report_warning.ts";
import { chatModule } from "./chat.tsx";
import { chatHighlightModule } from "./chat_highlight.ts";
import { downloadsModule } from "./downloads.ts";
import { fileChooserModule } from "./file_chooser.ts";
import { headerTapModule } from "./header_tap.ts";
import { loginModule } from "./login_recovery.ts";
import { miniProfileModule } from "./mini_profile.ts";
import type { CreatePageModule } from "./page_module.ts";
import { retiredAddressModule } from "./retired_address.ts";
import { sessionModule, themeModule } from "./session.ts";
import { centerFieldsModule, roomForKeyboardModule } from "./text_fields.ts";
import { vaultsMenuModule } from "./vaults_menu.tsx";

export const pageModules: readonly CreatePageModule[] = [
  profileCheckModule,
  seriesModule,
  crimesModule,
  factionCrimesModule,
  quickItemsModule,
  armouryItemsModule,
  travelHomeModule,
  vaultsMenuModule,
  gymModule,
  tradeModule,
  vaultModule,
  bazaarFillModule,
  cityModule,
  jailModule,
  jailFilterModule,
  quickJailModule,
  bountiesModule,
  bountiesFilterModule,
  chatModule,
  chatHighlightModule,
  sessionModule,
  themeModule,
  loginModule,
  miniProfileModule,
  centerFieldsModule,
  roomForKeyboardModule,
  headerTapModule,
  downloadsModule,
  fileChooserModule,
  retiredAddressModule,
  backToTradeModule,
  barsRedirectModule,
  ageInWordsModule,
  bugReportWarningModule,
  cityShopsModule,
  bazaarMaxModule,
  gymWarningsModule,
  travelWarningsModule,
  travelPlaneModule,
  foreignDetailsModule,
  basketKeyboardModule,
  foreignMaxModule,
  stockUploadModule,
  terminalModule,
];
