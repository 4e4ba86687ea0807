import { seriesModule } from "../chaining/series_module.tsx";
import { tradeModule } from "../panels/trades/trade_module.tsx";
import { vaultModule } from "../panels/vault/vault_module.tsx";
import { chatModule } from "./chat.tsx";
import { chatHighlightModule } from "./chat_highlight.ts";
import { downloadsModule } from "./downloads.ts";
import { fileChooserModule } from "./file_chooser.ts";
import { headerTapModule } from "./header_tap.ts";
import { loginModule } from "./login_errors.ts";
import { miniProfileModule } from "./mini_profile.ts";
import type { MakePageModule } from "./page_module.ts";
import { sessionModule, themeModule } from "./session.ts";
import { centerFieldsModule, roomForKeyboardModule } from "./text_fields.ts";

export const pageModules: readonly MakePageModule[] = [
  seriesModule,
  tradeModule,
  vaultModule,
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
];
