import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { RemoteSnippets } from "../../providers/userscripts/remote_snippets.ts";
import { ScriptUpdateNotifier } from "../../providers/userscripts/script_update_notifier.ts";
import type { UserScriptModel } from "../../providers/userscripts/user_script_model.ts";
import { UserScriptsProvider } from "../../providers/userscripts/user_scripts_provider.ts";
import { getStartScripts } from "../../widgets/webviews/page_scripts/start_scripts.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    ScriptUpdateNotifier: ScriptUpdateNotifier;
    UserScriptsProvider: UserScriptsProvider;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    /** Adds a userscript or edits the given one. With `url`, the source is loaded from there first. */
    UserScriptsAddDialog: { script?: UserScriptModel; url?: string };
    /** `openedFromBrowser`: leaving the page returns to the in-app browser. */
    UserScriptsPage: { openedFromBrowser?: boolean };
    /** Warns that the userscripts couldn't be loaded, or that changes aren't saved because of that. */
    UserScriptsLoadErrorDialog: { problemKind: "load" | "locked" };
  }
  interface DialogResults {
    /** Result when the user chooses to reset the userscripts. */
    UserScriptsLoadErrorDialog: "reset";
  }
}

export const userscriptsFeature = {
  pages: {
    UserScriptsAddDialog: () => import("../../widgets/userscripts/user_scripts_add_dialog.tsx"),
    UserScriptsPage: () => import("./user_scripts_page.tsx"),
    UserScriptsLoadErrorDialog: () => import("../../widgets/userscripts/user_scripts_load_error_dialog.tsx"),
  },
  onRemoteConfigLoaded: RemoteSnippets.applyRemoteConfig,
  lazyProviderFactories: {
    ScriptUpdateNotifier: () => new ScriptUpdateNotifier(),
    UserScriptsProvider: () => new UserScriptsProvider(getStartScripts),
  },
  onAppStarted: () => the("ScriptUpdateNotifier").checkForUpdates(),
  onAppResumed: () => the("ScriptUpdateNotifier").checkForUpdates(),
  onDifferentPlayerSignedIn: () => the("UserScriptsProvider").clearCustomApiKeys(),
} satisfies Feature;
