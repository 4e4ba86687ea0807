import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { ChainStatusController } from "../../providers/chain/chain_status_controller.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    ChainStatusController: ChainStatusController;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    /** Settings of the chain watcher: alarms, panic mode and alert levels. */
    ChainWidgetOptions: object;
    /** Lets the user add, remove and sort the players that panic mode attacks. */
    AddChainTargetDialog: object;
  }
}

function stopWatcherAndDiscardChain() {
  the("ChainStatusController").deactivateWatcher();
  the("ChainStatusController").discardPreviousFactionChain();
}

/** The chaining page, with the chain watcher and lists of possible targets. */
export const chainingFeature = {
  pages: {
    "section:chaining": () => import("./chaining_page.tsx"),
    AddChainTargetDialog: () => import("./add_chain_target_dialog.tsx"),
    ChainWidgetOptions: () => import("./chain_widget_options.tsx"),
  },
  controllerFactories: {
    ChainStatusController: () => new ChainStatusController(),
  },
  onSignInOrOut(id: number) {
    // Keeps the chain watcher on after the game has rejected the API key: it warns the user like after any other failure
    // of the API, and continues with a new key.
    if (id === 0 && !the("UserController").isApiKeyRejected) stopWatcherAndDiscardChain();
  },
  onDifferentPlayerSignedIn: stopWatcherAndDiscardChain,
  onFactionChanged: () => the("ChainStatusController").discardPreviousFactionChain(),
} satisfies Feature;
