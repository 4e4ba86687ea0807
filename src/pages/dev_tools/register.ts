import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { TerminalProvider } from "../../providers/web_view/terminal_provider.ts";
import type { TabPage } from "../../widgets/webviews/page/page_module.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    TerminalProvider: TerminalProvider;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    /** Developer tools for a browser tab. `initialTabIndex`: index of the tool to open. */
    DevToolsMainPage: { tabUid: string; initialTabIndex: number };
    TerminalDialog: { page: TabPage };
  }
  interface DialogResults {
    /**
     * Result when the user hides the tools for some seconds to use the web page. `selectedTabIndex`: index of the tool
     * that was open.
     */
    DevToolsMainPage: { hideDurationSeconds: number; selectedTabIndex: number };
  }
}

export const devToolsFeature = {
  pages: {
    DevToolsMainPage: () => import("./dev_tools_main_page.tsx"),
    TerminalDialog: () => import("../../widgets/webviews/terminal/terminal_dialog.tsx"),
  },
  lazyProviderFactories: { TerminalProvider: () => new TerminalProvider() },
  onDifferentPlayerSignedIn: () => the("TerminalProvider").removeAllTerminals(),
} satisfies Feature;
