import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { ChainStatusController } from "../../providers/chain/chain_status_controller.ts";
import { OwnStatusController } from "../../providers/chain/own_status_controller.ts";

declare module "../../config/registry.ts" {
  interface Known {
    ChainStatusController: ChainStatusController;
    OwnStatusController: OwnStatusController;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    ChainWidgetOptions: object;
    AddChainTargetDialog: object;
  }
}

/** The chaining section: the chain under watch and whom to attack next. */
export const chaining: Feature = {
  pages: {
    "section:chaining": () => import("./chaining_page.tsx"),
    AddChainTargetDialog: () => import("./add_chain_target_dialog.tsx"),
    ChainWidgetOptions: () => import("./chain_widget_options.tsx"),
  },
  controllers: {
    ChainStatusController: () => new ChainStatusController(),
    OwnStatusController: () => new OwnStatusController(),
  },
  paused: () => the("OwnStatusController").pause(true),
  resumed: () => the("OwnStatusController").pause(false),
  playerChanged() {
    the("OwnStatusController").forget();
    the("ChainStatusController").deactivateWatcher();
    the("ChainStatusController").forgetChain();
  },
  anotherFaction: () => the("ChainStatusController").forgetChain(),
};
