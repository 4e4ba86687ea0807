import { chatModule } from "./chat.tsx";
import { downloadsModule } from "./downloads.ts";
import { fileChooserModule } from "./file_chooser.ts";
import { loginModule } from "./login_errors.ts";
import { miniProfileModule } from "./mini_profile.ts";
import type { MakePageModule } from "./page_module.ts";
import { sessionModule, themeModule } from "./session.ts";

export const pageModules: readonly MakePageModule[] = [
  chatModule,
  sessionModule,
  themeModule,
  loginModule,
  miniProfileModule,
  downloadsModule,
  fileChooserModule,
];
