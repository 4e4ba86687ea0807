import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { TerminalProvider } from "../../providers/web_view/terminal_provider.ts";
import type { ToolPage } from "../../widgets/webviews/page/page_module.ts";

declare module "../../config/registry.ts" {
  interface Known {
    TerminalProvider: TerminalProvider;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    /** A look into a tab's page, beginning at one of its tools. */
    DevToolsMainPage: { tabUid: string; initialTab: number };
    TerminalDialog: { page: ToolPage };
  }
  interface Answers {
    /** The player wants to see the page for so long, and then the same tool again. */
    DevToolsMainPage: { seconds: number; tab: number };
  }
}

export const devTools: Feature = {
  pages: {
    DevToolsMainPage: () => import("./dev_tools_main_page.tsx"),
    TerminalDialog: () => import("../../widgets/webviews/terminal/terminal_dialog.tsx"),
  },
  providers: { TerminalProvider: () => new TerminalProvider() },
  anotherPlayer: () => the("TerminalProvider").forgetAll(),
};
