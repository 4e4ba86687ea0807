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
    /** Still to come: attacks the panic targets one by one, without a tool that would slow it down. */
    WebViewPanic: {
      attackIdList: string[];
      attackNameList: (string | null)[];
      attackNotesList: string[];
      /** "z": none. */
      attackNotesColorList: string[];
      showNotes: boolean;
      showBlankNotes: boolean;
      showOnlineFactionWarning: boolean;
    };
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
};
